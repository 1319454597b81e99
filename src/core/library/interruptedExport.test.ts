import { expect, test } from "vitest";
import type { ClipRecord, ExportOutcome } from "#model/clip.ts";
import { settleInterruptedExport } from "./interruptedExport.ts";

test.each([
  ["through another", "of-the-file", "of-the-file"],
  ["without one", null, undefined],
  ["by a version that did not note it", undefined, "cut-off"],
])("the layout of a clip whose export was cut off, after one %s", async (_, made, layoutId) => {
  const clip = {
    status: "rendering",
    exportPath: import.meta.filename,
    verified: { width: 1, height: 1, durationSeconds: 1 },
    lastExport: { layoutId: made } as ExportOutcome,
    layoutId: "cut-off",
  } as ClipRecord;
  expect(await settleInterruptedExport(clip)).toMatchObject({ status: "ready" });
  expect((await settleInterruptedExport(clip)).layoutId).toBe(layoutId);
});
