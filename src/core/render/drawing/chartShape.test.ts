import { expect, test } from "vitest";
import type { ClipTemplate, ExportAspect } from "#model/clip.ts";
import { chartIn } from "#model/exporting/chartPlace.ts";
import { resolveExportCanvas } from "#model/exporting/exportCanvas.ts";
import type { Size } from "#model/geometry.ts";
import { chartShapeFilters } from "./chartShape.ts";

/** The part of the recording that the filters leave, and its size on the canvas. */
function drawn(filters: string[], recorded: Size): number[] {
  const sizeOf = (name: string) => {
    const [, width, height] = filters.join().match(`${name}=(\\d+):(\\d+)`) ?? [];
    return width ? [Number(width), Number(height)] : undefined;
  };
  return [...(sizeOf("crop") ?? [recorded.width, recorded.height]), ...sizeOf("scale")!];
}

test.each<[string, number, number, ClipTemplate, ExportAspect?]>([
  ["720p footage", 1280, 720, "story"],
  ["1080p footage", 1920, 1080, "story"],
  ["1080p footage, framed in the story's own shape", 606, 1080, "story"],
  ["a framed part narrower than the story, which shows all of it", 480, 1080, "story"],
  ["the same in a chosen shape, which it fills", 480, 1080, "story", "9:16"],
  ["a framed part as narrow as the canvas, all of which shows", 404, 720, "vertical"],
  ["wide footage", 1600, 1000, "clean"],
  ["a square of tall footage", 900, 1600, "square"],
])("the file has the chart where the stage has it: %s", (_, width, height, template, aspect) => {
  const recorded = { width, height };
  const canvas = resolveExportCanvas(template, aspect)!;
  const filters = chartShapeFilters(template, aspect, recorded, canvas);
  const { source, destination } = chartIn({ template, aspect }, width / height);
  const onStage = [
    source.width * width,
    source.height * height,
    destination.width * canvas.width,
    destination.height * canvas.height,
  ];
  for (const [index, pixels] of drawn(filters, recorded).entries())
    expect(Math.abs(pixels! - onStage[index]!)).toBeLessThan(6);
  const isPadded = filters.some((filter) => filter.startsWith("pad="));
  expect(isPadded).toBe(Math.min(destination.width, destination.height) < 0.99);
});
