import { expect, test, vi } from "vitest";
import { CaptureRig, SOURCE } from "./testing/captureRig.ts";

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

/** The same numbers in every run. */
function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

test("no event that a broken helper sends keeps the next trade from being recorded", async () => {
  const rig = new CaptureRig();
  const random = seededRandom(7);
  const pick = <T>(values: readonly T[]): T => values[Math.floor(random() * values.length)]!;
  const segment = { path: "/gone.m4s", initializationPath: "/gone.mp4", startedAt: 5, endedAt: 15 };
  const wellFormed: [string, Record<string, unknown>][] = [
    ["position", { symbol: "ES1!", position: 2, occurredAt: rig.now, price: 5, entryPriceTolerance: 1 }],
    ["position", { symbol: "ES1!", position: 0, occurredAt: rig.now }],
    ["chart-watcher-status", { phase: "watching", positionOpen: false, lastObservation: { detected: true } }],
    ["capture-status", { phase: "in-trade", stalled: true, message: "…", lastFrameAt: 5 }],
    ["trade-completed", { sessionId: "session-1", segments: [segment], occurredAt: 5, exitOccurredAt: 9 }],
    ["chart-watcher-error", { message: "…" }],
    ["capture-error", {}],
    ["nobody-knows-this", {}],
  ];
  try {
    await rig.controller.start(SOURCE);
    // Trades with broken times would last for decades.
    rig.helper.answers.endTrade = () => ({});
    for (let sent = 0; sent < EVENTS; sent++) {
      const [event, result] = pick(wellFormed);
      const spoilt = pick(Object.keys(result)) ?? "unknown";
      rig.helper.see(event, { ...result, [spoilt]: pick(JUNK) });
    }
    await rig.handled();
    await rig.controller.stop().catch(() => {});
    expect(rig.controller.getRecentErrors()).toHaveLength(50);

    rig.events.length = 0;
    delete rig.helper.answers.endTrade;
    await rig.controller.start(SOURCE);
    await rig.at(100).position(1);
    await rig.at(110).controller.stopTradeRecording();
    await vi.waitFor(() =>
      expect(rig.notices).toMatchObject([{ level: "success", title: "Trade recorded" }]),
    );
  } finally {
    await rig.dispose();
  }
});
