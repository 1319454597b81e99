/*
 * Checks which entries of the helper's listing are kept, how their fields are read and in what
 * order the sources are shown. The tests vary one valid entry, so each names just the fields it is
 * about.
 */
import { expect, test } from "vitest";
import { parseNativeSources, sortSources } from "./nativeSources.ts";

const entry = { id: "window:7", name: "Chart", x: 1, y: 2, width: 3, height: Number.NaN, isCapturable: true };

test("a listed window is read with what the helper said of it", () => {
  expect(parseNativeSources([entry], "darwin")).toEqual([
    expect.objectContaining({
      kind: "window",
      nativeWindowId: 7,
      bounds: { x: 1, y: 2, width: 3, height: 0 },
      boundsCoordinateSpace: "points",
      discovery: "screencapturekit",
    }),
  ]);
});

// The last column is the number of entries kept. 9007199254740993 is 2^53 + 1, which a double
// cannot hold: rounded, it would name a different window.
test.each([
  ["a screen numbered 0 on Windows", { id: "screen:0" }, "win32", 1],
  ["a screen numbered 0 on macOS", { id: "screen:0" }, "darwin", 0],
  ["a window numbered 0", { id: "window:0" }, "win32", 0],
  ["an id with a second number", { id: "window:7:1" }, "darwin", 0],
  ["a number too large to be exact", { id: "window:9007199254740993" }, "darwin", 0],
])("%s", (_, change, platform, kept) => {
  // The `null` beside the entry must be skipped without an error and without adding to the count.
  expect(parseNativeSources([{ ...entry, ...change }, null], platform)).toHaveLength(kept);
});

test("a window without a name is called by its number", () => {
  expect(parseNativeSources([{ ...entry, name: "" }], "darwin")[0]?.name).toBe("window 7");
});

test("charts come first; a chart's title alone counts on Windows only", () => {
  const listed = parseNativeSources(
    [
      { ...entry, id: "screen:1", name: "Display" },
      { ...entry, id: "window:2", name: "Notes" },
      { ...entry, id: "window:3", name: "NQ1! ▲ +1.2%" },
      { ...entry, id: "window:4", name: "Mail", isCapturable: false },
    ],
    "win32",
  );
  const order = (platform: string) => sortSources(listed, platform).map(({ id }) => id);
  expect(order("win32")).toEqual(["window:3", "window:2", "window:4", "screen:1"]);
  // No bundle id is given, so macOS sees no chart and "Notes" precedes "NQ1!" by name.
  expect(order("darwin")).toEqual(["window:2", "window:3", "window:4", "screen:1"]);
});
