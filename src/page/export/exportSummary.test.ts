import { expect, test } from "vitest";
import type { ExportPreview } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import { DEFAULT_EXPORT_SETTINGS, EXPORT_RESOLUTIONS } from "#model/exporting/exportSettings.ts";
import { createLayout } from "../logic/layoutDocument.ts";
import { devClip } from "../testing/clips.ts";
import {
  describeResolution,
  formatEstimatedMegabytes,
  formatEstimatedSeconds,
  summarizeExport,
} from "./exportSummary.ts";

const settings = { ...DEFAULT_EXPORT_SETTINGS, resolution: 1440 } as const;
const vertical = { kind: "template", template: "vertical" } as const;
const resolution = { sourceWidth: 1920, sourceHeight: 1080 } as NonNullable<
  ClipRecord["lastExport"]
>["resolution"];
const clip = devClip(0, { userEdit: undefined, lastExport: { resolution } as ClipRecord["lastExport"] });

test("before the core has answered, the size is the one that it will plan", () => {
  const told = (allowUpscale: boolean, measured = clip) => {
    const { sizeLabel, warnings } = summarizeExport(measured, vertical, { ...settings, allowUpscale });
    return [sizeLabel, warnings[0]];
  };
  expect(told(false)).toEqual(["1080 × 1920", expect.stringContaining("at this shape scales it up")]);
  expect(told(true)).toEqual(["1440 × 2560", expect.stringContaining("is a scale-up")]);
  expect(told(false, { ...clip, lastExport: undefined })).toEqual([
    "—",
    expect.stringContaining("has not measured"),
  ]);
});

test.each([
  [{ width: 1920, height: 1080 }, "16:9", ["1920 × 1080", "1920 × 1080!", "1920 × 1080!"]],
  [{ width: 1280, height: 720 }, "16:9", ["1920 × 1080!", "1920 × 1080!", "1920 × 1080!"]],
  [{ width: 2560, height: 1440 }, "1:1", ["1080 × 1080", "1440 × 1440", "1440 × 1440!"]],
  [undefined, "1:1", ["—!", "—!", "—!"]],
] as const)("what the resolutions give of %o at %s", (footage, aspect, figures) => {
  const { shape } = summarizeExport(
    devClip(0, { userEdit: { segments: [], aspect } as never }),
    vertical,
    settings,
  );
  const options = EXPORT_RESOLUTIONS.map((each) => describeResolution(shape, each, footage, false));
  expect(options.map(({ figure, warning }) => figure + (warning ? "!" : ""))).toEqual(figures);
});

test("the core's plan holds, but for what a layout costs", () => {
  const preview = {
    fileName: "second.mp4",
    destinationDirectory: " /clips ",
    estimatedEncodeSeconds: 100,
    warnings: ["From the core."],
    resolution: { ...resolution, width: 1440, height: 2560, note: "From the core." },
  } as ExportPreview;
  const layout = createLayout("mobile", "Mine");
  const told = {
    sizeLabel: "1440 × 2560",
    fileName: "second.mp4",
    directory: "/clips",
    warnings: ["From the core."],
  };
  expect(summarizeExport(clip, vertical, settings, preview)).toMatchObject({
    ...told,
    estimatedSecondsLabel: "about 1.5 minutes",
  });
  expect(summarizeExport(clip, { kind: "layout", layout }, settings, preview)).toMatchObject({
    ...told,
    estimatedSecondsLabel: "—",
  });
});

test("a clip without media cannot be exported, one with a gap will jump", () => {
  expect(
    summarizeExport(
      devClip(0, { rawPath: undefined, hasGaps: true, lastExport: undefined }),
      vertical,
      settings,
    ),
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
