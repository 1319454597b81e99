import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { OpenTradeSnapshot } from "#model/clip.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";
import { OpenTradeSnapshots } from "./openTradeSnapshots.ts";

test("a library that takes long to write is written less often for what scans change, and at once for events", async () => {
  const setOpenTrade = vi.fn(() => pause(200));
  const library = { getOpenTrade() {}, setOpenTrade } as unknown as CaptureLibrary;
  const snapshots = new OpenTradeSnapshots(library, {} as Announcer);
  const write = async (second: number, cadence: "immediate" | "sampled") => {
    const updatedAt = new Date(Date.UTC(2026, 0, 5) + second * 1000).toISOString();
    snapshots.write({ updatedAt } as OpenTradeSnapshot, undefined, [], cadence);
    await Promise.all(setOpenTrade.mock.results.map(({ value }) => value));
  };
  await write(0, "sampled");
  await write(9, "sampled");
  expect(setOpenTrade).toHaveBeenCalledTimes(1);
  await write(9.5, "immediate");
  expect(setOpenTrade).toHaveBeenCalledTimes(2);
  await write(600, "sampled");
  expect(setOpenTrade).toHaveBeenCalledTimes(3);
});
