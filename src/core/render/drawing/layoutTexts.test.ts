/*
 * Checks when each reading of a layout text starts and ends in the edited video. Clips and played
 * segments go through buildLayoutTexts, and each cue is flattened to "start–end text". Source
 * times become output times by segment, and a cue that reaches the end of the output lasts one
 * second longer.
 */
import { expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import type { LayoutElementKind } from "#model/layouts/layout.ts";
import { buildLayoutTexts } from "./layoutTexts.ts";

const gold = { symbol: "GC1!", side: "short", takeProfit: { value: 600, unit: "USD" } };
const parts = [
  { ...gold, clipId: "gold", offsetSeconds: 0, durationSeconds: 10, pnl: 250 },
  { clipId: "oil", symbol: "CL1!", side: "short", offsetSeconds: 10, durationSeconds: 10, pnl: -20 },
  { clipId: "es", symbol: "ES1!", side: "long", offsetSeconds: 20, durationSeconds: 10, pnl: 320 },
];
/**
 * The sample at 2 is not carried into the later trades, so nothing reads from output 4 until the
 * sample at 24, which plays at 4 + (24 - 12) / 4 = 7.
 */
const pnlTimeline = [
  { atSeconds: 2, pnl: 250, unit: "USD" },
  { atSeconds: 24, pnl: 300, unit: "USD" },
];
/** Its own ticker names the clip, and none of its trades. */
const merged = {
  ...gold,
  symbol: "TYPED",
  pnl: 550,
  pnlUnit: "USD",
  pnlTimeline,
  markers: [{ type: "exit", offsetSeconds: 26 }],
  merge: { parts },
} as ClipRecord;
/** The second trade begins in footage that is cut, the third in footage that is sped up. */
const segments = [
  { start: 0, end: 4, speed: 1, outputStart: 0 },
  { start: 12, end: 28, speed: 4, outputStart: 4 },
];

// Source 20 plays at 4 + (20 - 12) / 4 = 6, where the third trade takes over. Neighbours that read
// the same become one cue, as SHORT from 0 to 6. The exit at 26 plays at 7.5 and turns the running
// P&L into the trade's final 320.
test.each<[LayoutElementKind, string[]]>([
  ["symbol", ["0–4 GC1!", "4–6 CL1!", "6–9 ES1!"]],
  ["side", ["0–6 SHORT", "6–9 LONG"]],
  ["takeProfit", ["0–4 $600.00", "4–9 —"]],
  ["finalPnl", ["0–4 +$250.00", "4–6 -$20.00", "6–9 +$320.00"]],
  ["unrealizedPnl", ["2–4 +$250.00", "7–7.5 +$300.00", "7.5–9 +$320.00"]],
])("what the %s of a merged clip reads as its trades follow each other", (kind, expected) => {
  const { texts } = buildLayoutTexts([{ id: kind, kind, z: 1, rect: { x: 0, y: 0, width: 1, height: 1 } }], {
    clip: merged,
    canvas: { width: 160, height: 90 },
    segments,
    outputSeconds: 8,
  });
  expect(texts[0]!.cues.map((cue) => `${cue.startSeconds}–${cue.endSeconds} ${cue.text}`)).toEqual(expected);
});

// At speed 100 a clock step of 0.2 output seconds spans 20 source seconds, so the clock goes from
// 0:10 to 0:30.
test.each<[LayoutElementKind, string[]]>([
  // Read in footage that is cut, 200 still tells what is true after the cut.
  ["unrealizedPnl", ["1–4 +$100.00", "4–6 +$200.00", "6–8 +$300.00"]],
  ["elapsed", ["0–1 0:00", "1–2 0:01", "2–3 0:02", "3–4 0:03", "4–4.2 0:10", "4.2–4.4 0:30"]],
])("what the %s reads across a cut and in fast motion", (kind, expected) => {
  const clip = {
    ...merged,
    merge: undefined,
    durationSeconds: 310,
    markers: [{ type: "entry", offsetSeconds: 0 }],
    pnlTimeline: [1, 5, 210].map((atSeconds, index) => ({ atSeconds, pnl: 100 * (index + 1), unit: "USD" })),
  } as ClipRecord;
  const { texts } = buildLayoutTexts([{ id: kind, kind, z: 1, rect: { x: 0, y: 0, width: 1, height: 1 } }], {
    clip,
    canvas: { width: 160, height: 90 },
    segments: [
      { start: 0, end: 4, speed: 1, outputStart: 0 },
      { start: 10, end: 310, speed: 100, outputStart: 4 },
    ],
    outputSeconds: 7,
  });
  const cues = texts[0]!.cues.map(
    (cue) => `${+cue.startSeconds.toFixed(3)}–${+cue.endSeconds.toFixed(3)} ${cue.text}`,
  );
  // The clock runs on to the end of the clip; only its first cues are compared.
  expect(cues.slice(0, expected.length)).toEqual(expected);
});
