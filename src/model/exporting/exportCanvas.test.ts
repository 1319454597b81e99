import { describe, expect, test } from "vitest";
import type { ClipTemplate, ExportAspect } from "../clip.ts";
import {
  exportFramingFor,
  framedSourceGeometry,
  resolveExportCanvas,
  resolveExportResolution,
} from "./exportCanvas.ts";
import { estimateExportCost } from "./exportEstimate.ts";
import { buildExportFileName } from "./exportName.ts";
import { type ExportResolution, normalizeExportSettings } from "./exportSettings.ts";

describe("an export is as large as the footage fills", () => {
  test.each<
    [
      string,
      ClipTemplate,
      ExportAspect | undefined,
      [number, number],
      ExportResolution,
      boolean,
      string,
      RegExp?,
    ]
  >([
    [
      "a wide chart, one size down",
      "clean",
      "16:9",
      [3024, 1964],
      2160,
      false,
      "1440 2560x1440",
      /cannot fill 2160p/,
    ],
    [
      "a wide chart, scaled up by wish",
      "clean",
      "16:9",
      [3024, 1964],
      2160,
      true,
      "2160 3840x2160 up",
      /scale-up/,
    ],
    [
      "a full HD chart on a tall canvas",
      "story",
      undefined,
      [1920, 1080],
      1440,
      false,
      "1080 1080x1920 up",
      /is only/,
    ],
    ["a 4K chart on a square", "square", undefined, [3840, 2160], 2160, false, "2160 2160x2160"],
    ["a hair too small", "clean", undefined, [1919.9999, 1080], 1080, false, "1080 1920x1080"],
    [
      "its own size",
      "clean",
      "original",
      [1511.6, 982],
      1440,
      true,
      "source 1510x982",
      /1440p setting does not/,
    ],
  ])("%s", (_, template, aspect, [width, height], resolution, allowUpscale, expected, note) => {
    const outcome = resolveExportResolution({
      baseCanvas: resolveExportCanvas(template, aspect),
      framing: exportFramingFor(template),
      resolution,
      allowUpscale,
      source: { width, height },
    });
    const size = `${outcome.applied} ${outcome.width}x${outcome.height}`;
    expect(outcome.upscaled ? `${size} up` : size).toBe(expected);
    if (note) expect(outcome.note).toMatch(note);
    else expect(outcome.note).toBeUndefined();
  });

  test.each([
    ["inside the frame", { x: 0.8, y: 0, width: 0.5, height: 1 }, 200],
    ["that is all but the whole frame", { x: 0.0005, y: 0, width: 0.9995, height: 1 }, 1000],
    ["of nothing", { x: 1, y: 0, width: 0.5, height: 1 }, 1000],
  ])("a region %s", (_, region, width) => {
    expect(framedSourceGeometry({ width: 1000, height: 500 }, region).width).toBeCloseTo(width);
  });
});

describe("an export's name", () => {
  const name = (variant: string) =>
    buildExportFileName({
      symbol: "ES1!",
      closedAt: "2026-03-04T14:05:06.789Z",
      variant,
      resolution: { applied: 1080, width: 1080, height: 1920 },
    });

  test("tells the trade, the design and the size", () => {
    expect(name("story")).toBe("ES1-2026-03-04T14-05-06-789Z-story-1080p.mp4");
  });

  test("keeps its copy number however long the layout's name is", () => {
    const long = "x".repeat(64);
    const names = [long, `${long}-2`, `${long}-3`, `${long}-200`].map(name);
    expect(new Set(names).size).toBe(4);
    expect(names.every((each) => each.length === names[0]!.length)).toBe(true);
  });
});

test("settings that are missing or unknown take their defaults", () => {
  const stored = {
    resolution: "1440",
    frameRate: 24,
    quality: "high",
    exportMode: "auto",
    destinationDirectory: "/exports",
  };
  expect(normalizeExportSettings(stored)).toEqual({
    resolution: 1080,
    quality: "high",
    frameRate: "source",
    includeCameraAudio: true,
    allowUpscale: false,
    revealWhenDone: false,
    postToProfile: false,
  });
});

test("the estimate knows that pieces render side by side", () => {
  const input = {
    quality: "balanced",
    canvas: { width: 1080, height: 1920 },
    source: { width: 1920, height: 1080 },
    sourceDurationSeconds: 60,
    outputDurationSeconds: 30,
    frameRate: "source",
  } as const;
  expect(estimateExportCost({ ...input, pipeline: "legacy" })).toEqual({
    estimatedEncodeSeconds: 6.2,
    estimatedMegabytes: 2.3,
  });
  expect(estimateExportCost({ ...input, pipeline: "chunked" }).estimatedEncodeSeconds).toBe(5.8);
});
