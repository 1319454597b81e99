import { expect, test } from "vitest";
import type { ExportPreview } from "#contract/desktopApi.ts";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exportSettings.ts";
import { devClip } from "../dev/clips.ts";
import { createLayout } from "../logic/layoutDocument.ts";
import { listResolutionOptions } from "./exportChoices.ts";
import { resolveExportShape } from "./exportSize.ts";
import {
  exportFileName,
  formatEstimatedMegabytes,
  formatEstimatedSeconds,
  summarizeExport,
} from "./exportSummary.ts";

const clip = devClip(0);
const through = (template: "clean" | "vertical" | "square") => ({ kind: "template", template }) as const;
const sizes = (template: "clean" | "vertical" | "square", width: number, height: number, upscale = false) =>
  listResolutionOptions(resolveExportShape(clip, through(template)), { width, height }, upscale).map(
    ({ size, fill, capped }) => `${size?.width}×${size?.height} ${fill}${capped ? " capped" : ""}`,
  );

test("no preset is larger than what the footage fills, unless scaling up is allowed", () => {
  expect(sizes("clean", 1920, 1080)).toEqual([
    "1920×1080 native",
    "1920×1080 native capped",
    "1920×1080 native capped",
  ]);
  expect(sizes("vertical", 1920, 1080)[0]).toBe("608×1080 downscale capped");
  expect(sizes("vertical", 1920, 1080, true)[0]).toBe("1080×1920 upscale");
  expect(sizes("square", 2560, 1440)).toEqual([
    "1080×1080 downscale",
    "1440×1440 downscale",
    "1440×1440 downscale capped",
  ]);
});

const preview = {
  fileName: "ES1-clean-1080p.mp4",
  destinationDirectory: " /clips ",
  estimatedEncodeSeconds: 100,
  estimatedMegabytes: 12,
  warnings: ["From the core."],
  resolution: { width: 1920, height: 1080, sourceWidth: 1920, sourceHeight: 1080 },
} as ExportPreview;

test("the core's figures are shown only for the picture that the page computed too", () => {
  const applies = summarizeExport(clip, through("clean"), { ...DEFAULT_EXPORT_SETTINGS }, preview);
  expect(applies).toMatchObject({
    previewApplies: true,
    fileName: "ES1-clean-1080p.mp4",
    directoryLabel: "/clips",
    estimatedSecondsLabel: "about 1.5 minutes",
    warnings: ["From the core."],
  });
  const other = summarizeExport(clip, through("vertical"), { ...DEFAULT_EXPORT_SETTINGS }, preview);
  expect(other).toMatchObject({
    previewApplies: false,
    estimatedSecondsLabel: "—",
    directoryLabel: "/clips",
  });
  expect(other.fileName).toMatch(/-vertical\.mp4$/);
});

test("a clip without media cannot be exported, one with a gap will jump", () => {
  const empty = devClip(0, { rawPath: undefined, hasGaps: true });
  const summary = summarizeExport(empty, through("clean"), { ...DEFAULT_EXPORT_SETTINGS });
  expect(summary.blockers).toHaveLength(1);
  expect(summary.sizeLabel).toBe("—");
  expect(summary.warnings).toEqual([
    expect.stringContaining("has not measured"),
    expect.stringContaining("has a gap"),
  ]);
});

test("file names hold no character a disk could refuse", () => {
  const named = { symbol: "ES1!", closedAt: "2025-01-02T03:04:05.678Z" };
  const layout = createLayout("mobile", "My Layout #1");
  expect(exportFileName(named, { kind: "layout", layout })).toBe(
    "ES1--2025-01-02T03-04-05-678Z-My-Layout--1.mp4",
  );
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
