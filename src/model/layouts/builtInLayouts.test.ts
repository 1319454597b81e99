import { expect, test } from "vitest";
import { commonRect } from "../geometry.ts";
import { BUILT_IN_LAYOUTS } from "./builtInLayouts.ts";

test.each(BUILT_IN_LAYOUTS)("nothing in “$name” lies over the chart or the camera", ({ elements }) => {
  const overlaps = elements.flatMap((one, index) =>
    elements
      .slice(index + 1)
      .filter(({ rect }) => commonRect(one.rect, rect))
      .map(({ id }) => `${one.id}, ${id}`),
  );
  expect(overlaps).toEqual([]);
});
