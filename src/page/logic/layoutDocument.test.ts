import { expect, test } from "vitest";
import type { ClipLayout, LayoutElement } from "#model/layouts/layout.ts";
import {
  createElement,
  createLayout,
  layoutSummary,
  reorderElement,
  retargetAspect,
} from "./layoutDocument.ts";
import { clampRect, resizeRect, snapMovedRect } from "./layoutGeometry.ts";

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

test("a second and third readout land beside the first, on top of everything", () => {
  const elements: LayoutElement[] = [];
  for (let count = 0; count < 3; count++) elements.push(createElement("symbol", "desktop", elements));
  expect(elements.map((element) => [element.rect.x, element.rect.y, element.z])).toEqual([
    [0.04, 0.06, 1],
    [0.06, 0.09, 2],
    [0.08, 0.12, 3],
  ]);
});

test.each([
  [0.085, "desktop", "mobile", 0.0269],
  [0.085, "desktop", "square", 0.0478],
  [0.2, "mobile", "desktop", 0.4],
  [0.002, "desktop", "mobile", 0.008],
] as const)("a text of %f goes from %s to %s as %f", (fontSize, from, to, expected) => {
  const layout = createLayout(from, "");
  const text = { ...createElement("finalPnl", from, []), fontSize };
  expect(retargetAspect({ ...layout, elements: [text] }, to).elements[0]?.fontSize).toBe(expected);
  expect(retargetAspect(layout, from)).toBe(layout);
});

test("a small text is as large as before after a look at each shape", () => {
  const text = { ...createElement("text", "desktop", []), fontSize: 0.0111 };
  const past: ClipLayout[] = [{ ...createLayout("desktop", ""), elements: [text] }];
  for (const aspect of ["mobile", "square", "desktop"] as const)
    past.push(retargetAspect(past.at(-1)!, aspect, past));
  expect(past.map(({ elements }) => elements[0]!.fontSize)).toEqual([0.0111, 0.008, 0.008, 0.0111]);
});

test("a box pushed past an edge slides back at full size", () => {
  expect(clampRect(rect(0.9, 0.5, 0.2, 0.01))).toEqual(rect(0.8, 0.5, 0.2, 0.03));
});

test("a box shrunk to nothing keeps the corner that was not dragged", () => {
  expect(resizeRect(rect(0.2, 0.2, 0.5, 0.5), "se", -1, -1)).toEqual(rect(0.2, 0.2, 0.03, 0.03));
  expect(resizeRect(rect(0.2, 0.2, 0.5, 0.5), "nw", 1, 1)).toEqual(rect(0.67, 0.67, 0.03, 0.03));
});

test("a moved box snaps by the first of two equally near lines, and not beyond the tolerance", () => {
  const other = rect(0, 0, 0.296, 0.1);
  const snapped = snapMovedRect(rect(0.3, 0.31, 0.408, 0.2), [other], 0.005, 0.005);
  expect(snapped.guides).toEqual([{ orientation: "vertical", position: 0.296 }]);
  expect(snapMovedRect(rect(0.3, 0.31, 0.408, 0.2), [other], 0.0039, 0.005).guides).toEqual([]);
});

test("restacking renumbers from the bottom, and changes nothing when there is nowhere to go", () => {
  const elements = [0, 30, 40].map((z) => ({ ...createElement("text", "desktop", []), id: `z${z}`, z }));
  const order = (...move: ["z0" | "z40", Parameters<typeof reorderElement>[2]]) =>
    reorderElement(elements, ...move).map(({ id, z }) => [id, z]);
  expect(order("z40", "forward")).toEqual([
    ["z0", 0],
    ["z30", 30],
    ["z40", 40],
  ]);
  expect(order("z0", "front")).toEqual([
    ["z30", 1],
    ["z40", 2],
    ["z0", 3],
  ]);
});

test("the summary tells what is hidden", () => {
  const layout = createLayout("square", "");
  expect(layoutSummary(layout)).toBe("1 element");
  const [chart] = layout.elements;
  expect(layoutSummary({ ...layout, elements: [{ ...chart!, hidden: true }] })).toBe("0 elements · 1 hidden");
});
