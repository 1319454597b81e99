import { expect, test } from "vitest";
import type { RegionElement } from "../clip.ts";
import type { Rect } from "../geometry.ts";
import { drawnRegion } from "./pinnedRegion.ts";

const region = (source: Rect, fields = {}) =>
  ({ kind: "region", source, frame: source, ...fields }) as RegionElement;

test("a region is never too small to be seen, and is not drawn where a shape cuts its part of the chart off", () => {
  const source = { x: 0.1, y: 0.5, width: 0.08, height: 0.02 };
  const pinned = region(source, { pickedIn: { template: "clean" } });
  const label = drawnRegion(pinned, { template: "clean", aspect: "9:16" }, 16 / 9)!;
  expect(label.source.height).toBe(0.01);
  expect(label.frame, "where it was picked, until it is moved").toEqual(label.source);
  expect(drawnRegion(pinned, { template: "story" }, 16 / 9)).toBeUndefined();
});
