import { expect, test } from "vitest";
import type { ClipRecord, MergePart } from "./clip.ts";
import { tradeAt, tradesOf } from "./trades.ts";

const part = (clipId: string, offsetSeconds: number, facts: Partial<MergePart> = {}): MergePart => ({
  clipId,
  offsetSeconds,
  durationSeconds: 10,
  timeline: [],
  symbol: clipId,
  side: "long",
  quantity: 1,
  openedAt: "2026-01-02T10:00:00.000Z",
  closedAt: "2026-01-02T10:01:00.000Z",
  ...facts,
});

const clip: ClipRecord = {
  ...part("ES", 0),
  id: "merged",
  segments: [],
  hasGaps: false,
  template: "clean",
  markers: [],
  status: "raw",
};

test("a position that two parts of a merged clip show is one trade, with all that was made of it", () => {
  const parts = [
    part("misread", 0, { pnl: 50, pnlUnit: "USD", quantity: 3 }),
    part("NQ", 10, { side: "short", pnl: -20, pnlUnit: "USD" }),
    part("misread", 20, {
      symbol: "later",
      closedAt: "2026-01-02T11:00:00.000Z",
      pnl: 80,
      pnlUnit: "USD",
    }),
  ];
  const merged = { ...clip, pnl: 60, merge: { mergedAt: "", parts, join: "copy" as const } };
  expect(tradesOf(merged)).toMatchObject([
    {
      id: "misread",
      symbol: "misread",
      quantity: 3,
      pnl: 80,
      closedAt: "2026-01-02T11:00:00.000Z",
      shown: [
        { start: 0, end: 10 },
        { start: 20, end: 30 },
      ],
    },
    { id: "NQ", side: "short", pnl: -20, shown: [{ start: 10, end: 20 }] },
  ]);
  expect([-1, 9.9, 10, 99].map((at) => tradeAt(merged, at).id)).toEqual([
    "misread",
    "misread",
    "NQ",
    "misread",
  ]);
});
