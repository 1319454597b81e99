import { expect, test } from "vitest";
import { type ClipRecord, type ClipTemplate, EXPORT_ASPECTS, type RegionElement } from "../clip.ts";
import type { Rect } from "../geometry.ts";
import { carriedRegion, withoutStoredParts } from "./pinnedRegion.ts";

const RECORDED = 16 / 10;
const RATIOS = { "9:16": 9 / 16, "4:5": 4 / 5, "1:1": 1, "16:9": 16 / 9, original: RECORDED };
const region = (source: Rect, fields = {}) =>
  ({ kind: "region", source, frame: source, ...fields }) as RegionElement;
const close = (rect: Rect) =>
  Object.fromEntries(Object.entries(rect).map(([side, value]) => [side, expect.closeTo(value)]));

test("a region shows the same part of the chart in every shape, undistorted", () => {
  const from = { template: "clean", aspect: "16:9", recordedRatio: RECORDED } as const;
  const pinned = region(
    { x: 0.6, y: 0.2, width: 0.3, height: 0.4 },
    { frame: { x: 0.1, y: 0.1, width: 0.6, height: 0.8 } },
  );
  for (const aspect of EXPORT_ASPECTS) {
    const to = { ...from, aspect };
    const carried = carriedRegion(pinned, from, to);
    const ratioOf = ({ width, height }: Rect) => (width / height) * RATIOS[aspect];
    expect(ratioOf(carried.source)).toBeCloseTo((0.3 / 0.4) * (16 / 9));
    expect(ratioOf(carried.frame)).toBeCloseTo(ratioOf(carried.source));
    const back = carriedRegion(carried, to, from);
    expect([back.source, back.frame]).toEqual([close(pinned.source), close(pinned.frame)]);
  }
});

test("what a shape cuts off is not looked for in it", () => {
  const left = region({ x: 0, y: 0, width: 0.1, height: 0.1 });
  const to = { template: "story", aspect: "9:16", recordedRatio: RECORDED } as const;
  expect(carriedRegion(left, { ...to, aspect: "original" }, to)).toEqual(left);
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
