import { expect, test } from "vitest";
import type { ClipRecord, ClipTemplate, RegionElement } from "../clip.ts";
import type { Rect } from "../geometry.ts";
import { drawnRegion, withoutStoredParts } from "./pinnedRegion.ts";

const region = (source: Rect, fields = {}) =>
  ({ kind: "region", source, frame: source, ...fields }) as RegionElement;
const close = (rect: Rect) =>
  Object.fromEntries(Object.entries(rect).map(([side, value]) => [side, expect.closeTo(value)]));

test("a region is never too small to be seen, and is not drawn where a shape cuts its part of the chart off", () => {
  const source = { x: 0.1, y: 0.5, width: 0.08, height: 0.02 };
  const pinned = region(source, { pickedIn: { template: "clean" } });
  const label = drawnRegion(pinned, { template: "clean", aspect: "9:16" }, 16 / 9)!;
  expect(label.source.height).toBe(0.01);
  expect(label.frame, "where it was picked, until it is moved").toEqual(label.source);
  expect(drawnRegion(pinned, { template: "story" }, 16 / 9)).toBeUndefined();
});

test.each<[ClipTemplate, Rect]>([
  ["clean", { x: 0.5, y: 0.25, width: 0.25, height: 0.5 }],
  ["square", { x: 1 / 9, y: 0.25, width: 4 / 9, height: 0.5 }],
])(
  "a part of the recording that was stored is found in the picture of the strategy %s",
  (template, source) => {
    const part = { x: 0.5, y: 0.25, width: 0.25, height: 0.5 };
    const stored = region({ x: 0, y: 0, width: 0.5, height: 0.5 }, { part });
    const clip = {
      template,
      recordedSize: { width: 1920, height: 1200 },
      region: { x: 0, y: 0, width: 1, height: 0.9 },
      userEdit: { elements: [stored] },
    } as unknown as ClipRecord;
    const [converted] = withoutStoredParts(clip).userEdit!.elements!;
    expect(converted).not.toHaveProperty("part");
    expect(converted).toMatchObject({ source: close(source) });
  },
);
