import { expect, test } from "vitest";
import type { ClipUserEdit } from "../clip.ts";
import { layoutOfClip } from "./clipLayout.ts";
import type { ClipLayout } from "./layout.ts";

const edit = (selectedLayoutId?: string) => ({ selectedLayoutId }) as ClipUserEdit;

test.each([
  ["never edited, exported by itself in the default layout", { layoutId: "kept" }, "kept"],
  ["never edited, its export's layout deleted since", { layoutId: "deleted" }, undefined],
  ["edited back to the original composition after that", { layoutId: "kept", userEdit: edit() }, undefined],
  ["edited into a layout, exported through another", { layoutId: "other", userEdit: edit("kept") }, "kept"],
  ["edited into a layout that was deleted since", { userEdit: edit("deleted") }, "missing"],
])("the layout of a clip %s", (_, clip, expected) => {
  const found = layoutOfClip(clip, (id) => (id === "deleted" ? undefined : ({ id } as ClipLayout)));
  expect(typeof found === "object" ? found.id : found).toBe(expected);
});
