import { expect, test } from "vitest";
import type { ExportPreview } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import { DEFAULT_EXPORT_SETTINGS, EXPORT_RESOLUTIONS } from "#model/exporting/exportSettings.ts";
import { FULL_SOURCE } from "#model/geometry.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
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

test.each([
  [
    "larger than the footage",
    { width: 1200, height: 1200 },
    false,
    "1080 × 1080",
    /^1440p is more than this .* at 1080 × 1080,/,
  ],
  [
    "enlarged on wish",
    { width: 1920, height: 1080 },
    true,
    "1440 × 1440",
    /^Upscaling is on, so 1920 × 1080 /,
  ],
  ["larger than needed", { width: 2560, height: 1440 }, false, "1440 × 1440", undefined],
  ["too large at any size", { width: 800, height: 600 }, false, "1080 × 1080", /even 1080p .* scales it up/],
  ["not measured", undefined, false, "—", /has not measured/],
] as const)("before the core has answered, a size that is %s", (_, source, allowUpscale, size, warning) => {
  const measured = source && { sourceWidth: source.width, sourceHeight: source.height };
  const { sizeLabel, warnings } = summarizeExport(
    { ...clip, lastExport: { resolution: measured } as ClipRecord["lastExport"] },
    { kind: "template", template: "square" },
    { ...settings, allowUpscale },
  );
  expect([sizeLabel, warnings]).toEqual([size, warning ? [expect.stringMatching(warning)] : []]);
});

test.each([
  [{ width: 1920, height: 1080 }, "16:9", ["1920 × 1080", "1920 × 1080!", "1920 × 1080!"]],
  [{ width: 1280, height: 720 }, "16:9", ["1920 × 1080!", "1920 × 1080!", "1920 × 1080!"]],
  [{ width: 2560, height: 1440 }, "1:1", ["1080 × 1080", "1440 × 1440", "1440 × 1440!"]],
  [undefined, "1:1", ["—!", "—!", "—!"]],
] as const)("what the resolutions give of %o at %s", (footage, aspect, figures) => {
  const edited = devClip(0, { userEdit: { segments: [], aspect } as never });
  const options = EXPORT_RESOLUTIONS.map((each) =>
    describeResolution(edited, vertical, { ...settings, resolution: each }, footage),
  );
  expect(options.map(({ figure, warning }) => figure + (warning ? "!" : ""))).toEqual(figures);
});

test("the warning that enlarged footage gets the label alone is only for a file of the chosen resolution", () => {
  const footage = { width: 1280, height: 720 };
  const told = EXPORT_RESOLUTIONS.map(
    (each) => describeResolution(clip, vertical, { ...settings, resolution: each }, footage).warning,
  );
  expect(told.map((warning) => warning?.includes("gets the label"))).toEqual([true, false, false]);
});

test("the core's plan is shown as it is, but without its estimates for an export through a layout", () => {
  const preview = {
    fileName: "second.mp4",
    destinationDirectory: " /clips ",
    estimatedEncodeSeconds: 100,
    warnings: ["From the core."],
    resolution: { ...resolution, applied: 1440, width: 1440, height: 2560, note: "From the core." },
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

test("another layout says beforehand that it shows no pinned region, unless the clip's own hides it already", () => {
  const layout = createLayout("mobile", "Mine");
  const warns = (kind: string, selectedLayoutId?: string) => {
    const userEdit = { segments: [], overlays: [], elements: [{ kind }], selectedLayoutId } as never;
    const { warnings } = summarizeExport({ ...clip, userEdit }, { kind: "layout", layout }, settings);
    return warnings.some((warning) => warning.includes("pinned region"));
  };
  expect([warns("region"), warns("text"), warns("region", "own")]).toEqual([true, false, false]);
});

test("another layout says beforehand that it may show what the clip's own leaves out", () => {
  const plain = createLayout("mobile", "Plain");
  const chart = { id: "chart", kind: "chart", rect: FULL_SOURCE, z: 0 } as const;
  const crop = { x: 0, y: 0.2, width: 1, height: 0.8 };
  const rect = { ...crop, y: 0, height: 0.1 };
  const box = { id: "box", kind: "text", rect, z: 1, background: "#000" } as const;
  const whole = { ...plain, elements: [chart, box, { ...chart, rect, crop, id: "part", z: 2 }] };
  const cropped = { ...plain, id: "cropped", name: "Mine", elements: [{ ...chart, crop }] };
  const covered = { ...whole, id: "covered", name: "Mine" };
  const warns = (own: ClipLayout, layout: ClipLayout) =>
    summarizeExport(clip, { kind: "layout", layout }, settings, undefined, own).warnings.some((warning) =>
      warning.includes("what “Mine” leaves out"),
    );
  expect(warns(cropped, whole)).toBe(true);
  expect([warns(cropped, { ...cropped, id: "too" }), warns(covered, whole)]).toEqual([false, false]);
  const starters = BUILT_IN_LAYOUTS.map((layout) => ({ ...layout, name: "Mine" }));
  expect(starters.filter((own) => BUILT_IN_LAYOUTS.some((other) => warns(own, other)))).toEqual([]);
});

test("a shape that cuts off what a pinned region shows is said beforehand to lack it", () => {
  const region = { kind: "region", source: { x: 0, y: 0, width: 0.1, height: 0.1 } };
  const placed = { ...region, frame: region.source, pickedIn: { template: "clean", aspect: "16:9" } };
  const warns = (aspect: string) => {
    const userEdit = { aspect, segments: [], overlays: [], elements: [placed] } as never;
    const recorded = { ...clip, recordedSize: { width: 1920, height: 1080 }, userEdit };
    const { warnings } = summarizeExport(recorded, { kind: "template", template: "story" }, settings);
    return warnings.some((warning) => warning.includes("lacks that region"));
  };
  expect([warns("9:16"), warns("16:9")]).toEqual([true, false]);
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
