import { expect, test } from "vitest";
import { BUILT_IN_LAYOUTS } from "./builtInLayouts.ts";
import { normaliseLayouts, sanitiseElement, sanitiseLayout } from "./sanitiseLayout.ts";

const NOW = "2026-03-04T05:06:07.890Z";
const layout = { id: "a", name: "A", aspect: "mobile", background: "#fff", elements: [], createdAt: NOW };
const rect = { x: 0, y: 0, width: 1, height: 1 };
const chart = { id: "c", kind: "chart", rect, z: 0 };

test("the starters need no repair", () => {
  expect(normaliseLayouts(BUILT_IN_LAYOUTS, NOW)).toEqual({
    layouts: BUILT_IN_LAYOUTS,
    rejected: [],
    repaired: 0,
  });
});

test("equal ids are told apart", () => {
  const { layouts, repaired } = normaliseLayouts([layout, layout, layout], NOW);
  expect(layouts.map(({ id }) => id)).toEqual(["a", "a-2", "a-3"]);
  expect(repaired).toBe(2);
  const elements = [chart, chart, { kind: "text", rect, z: 0 }, { kind: "sticker" }];
  const read = sanitiseLayout({ ...layout, elements }, NOW);
  expect(read?.layout.elements.map(({ id }) => id)).toEqual(["c", "c-2", "text-3"]);
});

test.each<[object, object, boolean]>([
  [
    { rect: { x: 1.2, y: -0.1, width: 0.5, height: 2 } },
    { rect: { x: 0.995, y: 0, width: 1 - 0.995, height: 1 } },
    true,
  ],
  [{ rect: "all" }, {}, true],
  [{ fontSize: "big" }, { fontSize: 0.03 }, true],
  [{ fontSize: 0.9, cornerRadius: 2 }, { fontSize: 0.5, cornerRadius: 0.5 }, true],
  [{ fit: "stretch", color: " ", z: null }, {}, true],
  [{ bold: false, hidden: false, label: " TP " }, { label: " TP " }, false],
])("an element with %j", (fields, expected, changed) => {
  const read = sanitiseElement({ ...chart, ...fields }, new Set());
  expect(read).toEqual({ element: { ...chart, ...expected }, changed });
});

test("a layout's dates and background are filled in", () => {
  const { background: _, ...bare } = { ...layout, createdAt: "2024-05-01", updatedAt: "soon" };
  const createdAt = "2024-05-01T00:00:00.000Z";
  expect(sanitiseLayout(bare, NOW)).toEqual({
    layout: { ...layout, background: "#0a0b0d", createdAt, updatedAt: createdAt },
    changed: true,
  });
});
