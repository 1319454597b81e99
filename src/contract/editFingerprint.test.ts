import { expect, test } from "vitest";
import { cloudEditFingerprint, type FingerprintedClip } from "./editFingerprint.ts";

const clip: FingerprintedClip = {
  template: "clean",
  markers: [],
  symbol: "ES",
  side: "long",
  quantity: 2,
  pnl: 12.5,
  pnlUnit: "USD",
  pnlTimeline: [{ atSeconds: 0.1, pnl: -0, unit: "USD" }],
  levels: { source: "chart" },
  levelTimeline: [],
  layoutId: "own",
};

test("the stored form never changes", () => {
  expect(cloudEditFingerprint(clip)).toBe(
    '{"layoutId":"own","levels":{"source":"chart"},"levelTimeline":[],"markers":[],"pnl":12.5,' +
      '"pnlTimeline":[{"atSeconds":0.1,"pnl":0,"unit":"USD"}],"pnlUnit":"USD","quantity":2,"side":"long",' +
      '"symbol":"ES","template":"clean"}',
  );
});

test("the edit's layout counts, its save time does not", () => {
  const userEdit = {
    selectedLayoutId: "chosen",
    sourceDurationSeconds: 1,
    estimatedDurationSeconds: 1,
    segments: [],
    overlays: [],
    updatedAt: "2026-09-04T10:00:00.000Z",
  };
  const saved = cloudEditFingerprint({ ...clip, userEdit });
  expect(saved).toContain('"layoutId":"chosen"');
  expect(cloudEditFingerprint({ ...clip, userEdit: { ...userEdit, updatedAt: "later" } })).toBe(saved);
});
