import type { StatsFs } from "node:fs";
import { statfs } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";

vi.mock("node:fs/promises", { spy: true });

const GIGABYTE = 1024 ** 3;

test.each([
  ["no word", 2 * GIGABYTE, []],
  ["a warning", 1.5 * GIGABYTE, ["Your disk is almost full"]],
])(
  "on a nearly full disk a session first has what can be made again deleted: %s when %d bytes are free then",
  async (_, freeThen, expected) => {
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    let free = GIGABYTE;
    vi.mocked(statfs).mockImplementation(async () => ({ bavail: free, bsize: 1 }) as StatsFs);
    const makeRoom = vi.fn(async () => {
      free = freeThen;
    });
    const rig = new CaptureRig({ makeRoom });
    try {
      await rig.at(0).controller.start(SOURCE);
      for (let second = 1; second <= 5; second++) {
        vi.advanceTimersByTime(1000);
        await new Promise(setImmediate);
      }
      expect(makeRoom.mock.calls[0]).toEqual([2 * GIGABYTE]);
      expect(rig.notices.map(({ title }) => title)).toEqual(expected);
    } finally {
      vi.useRealTimers();
      vi.mocked(statfs).mockReset();
      await rig.dispose();
    }
  },
);
