import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { CaptureController } from "../captureController.ts";
import { SOURCE } from "../testing/captureRig.ts";
import { MemoryLibrary } from "../testing/memoryLibrary.ts";
import { ScriptedHelper } from "../testing/scriptedHelper.ts";

const EVENTS = 5000;
const JUNK = [
  null,
  undefined,
  true,
  "",
  " ",
  "2",
  "\u0000",
  -1,
  0,
  1e308,
  -0.5,
  [],
  [null],
  {},
  { value: 1 },
];

test("no event that a broken helper sends keeps the next trade from being recorded", async () => {
  const random = seededRandom(7);
  const pick = <T>(values: readonly T[]): T => values[Math.floor(random() * values.length)]!;
  const folder = mkdtempSync(join(tmpdir(), "velmora-broken-"));
  const library = new MemoryLibrary();
  const helper = new ScriptedHelper(folder);
  const controller = new CaptureController(helper, library, undefined, { videosFolder: folder });
  const now = Date.now();
  const segment = { path: "/gone.m4s", initializationPath: "/gone.mp4", startedAt: 5, endedAt: 15 };
  const wellFormed: [string, Record<string, unknown>][] = [
    ["position", { symbol: "ES1!", position: 2, occurredAt: now, price: 5, entryPriceTolerance: 1 }],
    ["position", { symbol: "ES1!", position: 0, occurredAt: now }],
    ["chart-watcher-status", { phase: "watching", positionOpen: false, lastObservation: { detected: true } }],
    ["capture-status", { phase: "in-trade", stalled: true, message: "…", lastFrameAt: 5 }],
    ["trade-completed", { sessionId: "session-1", segments: [segment], occurredAt: 5, exitOccurredAt: 9 }],
    ["chart-watcher-error", { message: "…" }],
    ["capture-error", {}],
    ["nobody-knows-this", {}],
  ];
  try {
    await controller.start(SOURCE);
    // Trades with broken times would last for decades.
    helper.answers.endTrade = () => ({});
    for (let sent = 0; sent < EVENTS; sent++) {
      const [event, result] = pick(wellFormed);
      const spoilt = pick(Object.keys(result)) ?? "unknown";
      helper.see(event, { ...result, [spoilt]: pick(JUNK) });
      await nextTurn();
    }
    await controller.stop();
    expect(controller.getRecentErrors()).toHaveLength(50);

    delete helper.answers.endTrade;
    await controller.footageSettled();
    library.clips.clear();
    await controller.start(SOURCE);
    helper.see("position", { symbol: "NQ1!", position: 1, occurredAt: now });
    await controller.stop();
    await controller.footageSettled();
    expect(library.getClips()).toMatchObject([{ symbol: "NQ1!", status: "raw" }]);
    expect(library.getClips()[0]?.segments).not.toEqual([]);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});
