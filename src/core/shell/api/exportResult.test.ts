import { expect, test } from "vitest";
import type { ClipRecord, RegionElement } from "#model/clip.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { type ExportResult, exportedFields } from "./exportResult.ts";

/** A region at the chart's left edge, which a narrow picture cuts off. */
const region: Partial<RegionElement> = {
  kind: "region",
  source: { x: 0, y: 0, width: 0.1, height: 0.1 },
  frame: { x: 0.5, y: 0.5, width: 0.3, height: 0.3 },
  pickedIn: { template: "clean", aspect: "16:9" },
};

test.each([
  ["16:9", undefined, undefined],
  ["9:16", undefined, [expect.stringContaining("cuts off the part of the chart")]],
  ["9:16", BUILT_IN_LAYOUTS[0], undefined],
])("an export in %s through the layout %o tells of a region that it lacks", (aspect, layout, warnings) => {
  const userEdit = { aspect, segments: [], elements: [region] };
  const clip = { template: "story", recordedSize: { width: 1920, height: 1080 }, userEdit };
  const result = { settings: {} } as ExportResult;
  const times = { completedAt: "", encodeSeconds: 1 };
  const { lastExport } = exportedFields(clip as unknown as ClipRecord, result, { layout, ...times });
  expect(lastExport!.warnings).toEqual(warnings);
});
