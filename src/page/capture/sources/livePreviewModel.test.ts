/*
 * Pins down the liveness verdict, the written ages, the camera text and the placing of scanned
 * boxes. Time is passed in as a number, so exact limits can be tested without a fake clock.
 */
import { expect, test } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import { describeCameraMeta, previewLiveness, relativeAge, visionBoxToCss } from "./livePreviewModel.ts";

const NOW = 1_000_000;
/**
 * Takes an age, not a timestamp: `frame(4001)` was captured 4001 ms before `NOW`.
 */
const frame = (age: number) => ({
  sourceId: "window:1",
  width: 16,
  height: 9,
  capturedAt: NOW - age,
  frameIndex: 1,
  dataUrl: "data:,",
});
/**
 * The cast lets a test give just the facts that it is about; any other field reads as undefined at
 * run time.
 */
const status = (facts: Partial<CaptureStatus> = {}) => facts as CaptureStatus;

// The rows for 4000 and 4001 ms fix the limit as inclusive. The stalled row has a brand-new frame,
// which shows that the session's own report outweighs freshness.
test.each([
  ["no session", false, frame(0), 9, status(), "no-capture"],
  ["no frame yet", true, undefined, 0, status(), "waiting"],
  ["a session that says it stalled", true, frame(0), 9, status({ stalled: true }), "stalled"],
  ["a frame just fresh enough", true, frame(4000), 9, status(), "updating"],
  ["a frame a moment too old", true, frame(4001), 9, status(), "stalled"],
  ["one frame", true, frame(0), 1, status(), "single-frame"],
] as const)("%s", (_, active, latest, received, capture, liveness) => {
  expect(previewLiveness(active, latest, received, capture, NOW)).toBe(liveness);
});

// The last row guards the rounding: 119,600 ms is 119.6 s, rounded to 120 and so "2m 0s", where
// rounding the rest alone would give "1m 60s".
test.each([
  [undefined, "never"],
  [-5, "just now"],
  [250.7, "250ms ago"],
  [12_345, "12.3s ago"],
  [75_000, "1m 15s ago"],
  [119_600, "2m 0s ago"],
])("an age of %s ms reads %s", (age, text) => {
  expect(relativeAge(age === undefined ? undefined : NOW - age, NOW)).toBe(text);
});

test("a camera says whether it records, and that it has no sound", () => {
  // 5,242,880 bytes are exactly 5 × 1,048,576, hence "5.0 MB". The same bytes vanish from the text
  // once the camera waits for a trade.
  const webcam = { status: "recording", bytesWritten: 5_242_880, width: 1280, height: 720 } as const;
  expect(describeCameraMeta({ ...webcam, deviceLabel: "FaceTime" }, true).detail).toBe(
    "FaceTime · 1280×720 · 5.0 MB · no sound",
  );
  expect(describeCameraMeta(webcam, true, true)).toMatchObject({
    label: "Ready",
    detail: "camera · 1280×720 · waits for a trade · no sound",
  });
  expect(describeCameraMeta({ status: "denied" }, true)).toMatchObject({ label: "Blocked", tone: "warn" });
});

test("boxes read from the bottom up are placed from the top down", () => {
  // The lower edge is at 0.2 and the box is 0.1 high, so its top edge is at 0.3 from the bottom,
  // which is 70% from the top.
  const box = { text: "", confidence: 1, x: 0.1, y: 0.2, width: 0.3, height: 0.1 };
  expect(visionBoxToCss(box)).toEqual({
    left: "10.000%",
    top: "70.000%",
    width: "30.000%",
    height: "10.000%",
  });
});
