import { expect, test } from "vitest";
import type { ExportPreview } from "#contract/desktopApi.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { createLayout } from "../logic/layoutDocument.ts";
import { devClip } from "../testing/clips.ts";
import { formatEstimatedMegabytes, formatEstimatedSeconds, summarizeExport } from "./exportSummary.ts";

const settings = { ...DEFAULT_EXPORT_SETTINGS, resolution: 1440 } as const;
const vertical = { kind: "template", template: "vertical" } as const;
const clip = devClip(0, {
  symbol: "ES1!",
  closedAt: "2025-01-02T03:04:05.678Z",
  recordedSize: { width: 1920, height: 1080 },
});

test("before the core has answered, size and name follow its rules, with one word on scaling", () => {
  expect(summarizeExport(clip, vertical, settings)).toMatchObject({
    sizeLabel: "1080 × 1920",
    fileName: "ES1-2025-01-02T03-04-05-678Z-vertical-1080p.mp4",
    warnings: [expect.stringContaining("scales it up")],
  });
});

test("the core's plan holds, for a layout too", () => {
  const preview = {
    fileName: "second.mp4",
    destinationDirectory: " /clips ",
    estimatedEncodeSeconds: 100,
    warnings: ["From the core."],
    resolution: { width: 1440, height: 2560, note: "From the core." },
  } as ExportPreview;
  const layout = createLayout("mobile", "Mine");
  expect(summarizeExport(clip, { kind: "layout", layout }, settings, preview)).toMatchObject({
    sizeLabel: "1440 × 2560",
    fileName: "second.mp4",
    directory: "/clips",
    estimatedSecondsLabel: "about 1.5 minutes",
    warnings: ["From the core."],
  });
});

test("a clip without media cannot be exported, one with a gap will jump", () => {
  expect(
    summarizeExport(devClip(0, { rawPath: undefined, hasGaps: true }), vertical, settings),
  ).toMatchObject({
    blocker: expect.stringContaining("No media"),
    sizeLabel: "—",
    warnings: [expect.stringContaining("has not measured"), expect.stringContaining("has a gap")],
  });
});

test.each([
  [3, "about 5 seconds"],
  [44, "about 45 seconds"],
  [45, "about 1 minutes"],
  [599, "about 10 minutes"],
  [0, "—"],
])("%i s of work are told as %s", (seconds, label) => {
  expect(formatEstimatedSeconds(seconds)).toBe(label);
});

test.each([
  [9.96, "about 10 MB"],
  [512.4, "about 512 MB"],
  [1024, "about 1.0 GB"],
])("%f MB are told as %s", (megabytes, label) => {
  expect(formatEstimatedMegabytes(megabytes)).toBe(label);
});
