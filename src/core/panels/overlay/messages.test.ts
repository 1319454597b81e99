/*
 * Pins down how JSON text from the pill's page becomes intents, rectangles and drag phases, with
 * undefined for a line that is refused.
 */
import { expect, test } from "vitest";
import { parseDragMessage, parseIntent, parseOverlayRects } from "./messages.ts";

// A bad required field refuses the whole intent, while a bad optional one is merely left out: the
// empty target price vanishes, but a missing entry price gives undefined. "0x10" is refused
// although `Number` would read it as 16.
test.each([
  [{ type: "stop", extra: 1 }, { type: "stop" }],
  [{ type: "quit" }, undefined],
  [
    { type: "set-levels", mode: "manual", entryPrice: "112.25", takeProfitPrice: "" },
    { type: "set-levels", mode: "manual", entryPrice: 112.25 },
  ],
  [{ type: "set-levels", mode: "manual", takeProfitPrice: "110" }, undefined],
  [{ type: "set-levels", mode: "manual", entryPrice: "0x10" }, undefined],
  [{ type: "set-levels", mode: "guess" }, undefined],
  [
    { type: "set-pre-roll", seconds: "7.5" },
    { type: "set-pre-roll", seconds: 8 },
  ],
  [{ type: "set-post-roll", seconds: "soon" }, undefined],
  [{ type: "open-clip", clipId: 5 }, { type: "open-clip" }],
  [
    { type: "collapse", collapsed: "true" },
    { type: "collapse", collapsed: false },
  ],
])("the intent %j", (sent, kept) => {
  // `toEqual` ignores keys that are undefined, so an intent without its optional fields still
  // matches.
  expect(parseIntent(JSON.stringify(sent))).toEqual(kept);
});

test("one bad rectangle spoils the list, and an empty list is a list, too", () => {
  const rect = { x: 1, y: 2, width: 3, height: 4 };
  // The extra `id` is stripped, not refused.
  expect(parseOverlayRects(JSON.stringify([{ ...rect, id: "pill" }]))).toEqual([rect]);
  expect(parseOverlayRects(JSON.stringify([rect, { ...rect, width: "3" }]))).toBeUndefined();
  expect(parseOverlayRects("[]")).toEqual([]);
  expect(parseOverlayRects("[")).toBeUndefined();
});

test("only the end of a drag needs no position", () => {
  expect(parseDragMessage('{"phase":"end"}')).toEqual({ phase: "end", x: 0, y: 0 });
  expect(parseDragMessage('{"phase":"move"}')).toBeUndefined();
  expect(parseDragMessage('{"phase":"move","x":1,"y":2}')).toEqual({ phase: "move", x: 1, y: 2 });
});
