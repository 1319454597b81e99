import { expect, test } from "vitest";
import { commonRect } from "../geometry.ts";
import { BUILT_IN_LAYOUTS } from "./builtInLayouts.ts";
import { type ClipLayout, isMediaKind } from "./layout.ts";

test.each(BUILT_IN_LAYOUTS)("nothing in “$name” lies over the chart or the camera", ({ elements }) => {
  const overlaps = elements.flatMap((one, index) =>
    elements
      .slice(index + 1)
      .filter(({ rect }) => commonRect(one.rect, rect))
      .map(({ id }) => `${one.id}, ${id}`),
  );
  expect(overlaps).toEqual([]);
});

test("a read-out that is too long for the panel beside the chart can be read over a light one", () => {
  const [{ elements }] = BUILT_IN_LAYOUTS as [ClipLayout];
  const bare = elements.filter(({ kind, background }) => !isMediaKind(kind) && !background);
  expect(bare.map(({ id }) => id)).toEqual([]);
});
