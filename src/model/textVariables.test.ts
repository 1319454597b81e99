import { expect, test } from "vitest";
import type { MergePart } from "./clip.ts";
import { type ClipFacts, resolveTextTemplate, textChangeInstants } from "./textVariables.ts";

const clip: ClipFacts = {
  symbol: " ES1! ",
  side: "long",
  quantity: 2,
  pnl: 125.5,
  pnlUnit: "USD",
  pnlTimeline: [
    { atSeconds: 20, pnl: -1, unit: "TICKS" },
    { atSeconds: 11, pnl: 12, unit: "TICKS" },
  ],
  markers: [{ id: "entry", type: "entry", offsetSeconds: 10, label: "" }],
};

test.each([
  ["{Symbol} {PnL}", 0, "ES1! +$125.50"],
  ["{upnl}", 10.9, "—"],
  ["{upnl}", 19, "+12 ticks"],
  ["{upnl}", 19.9999995, "-1 tick"],
  ["{elapsed} / {tp}", 75, "1:05 / —"],
  ["{elapsed}", 3, "0:00"],
  ["{{side}} {foo} { pnl } {p1}", 0, "{Long} {foo} { pnl } {p1}"],
  ["ربح {pnl} {foo}!\nES", 0, "\u2068ربح \u2068+$125.50\u2069 {foo}!\u2069\n\u2068ES\u2069"],
])("%s at %s s reads %s", (content, at, text) => {
  expect(resolveTextTemplate(content, clip, at)).toBe(text);
});

test("in a merged clip the texts tell of the trade that is shown", () => {
  const first = { offsetSeconds: 0, symbol: "MISREAD", side: "long", quantity: 2 };
  const second = { offsetSeconds: 40, symbol: "CL1!", side: "short", quantity: 4 };
  const parts = [first, second] as MergePart[];
  const markers = [...clip.markers!, { ...clip.markers![0]!, offsetSeconds: 45 }];
  const merged: ClipFacts = { ...clip, markers, merge: { mergedAt: "", parts, join: "copy" } };
  const readings = [39, 42, 52].map((at) => resolveTextTemplate("{elapsed} {upnl}", merged, at));
  expect(readings).toEqual(["0:29 -1 tick", "0:00 —", "0:07 —"]);
  expect(textChangeInstants("{upnl}", merged, 30, 52)).toEqual([30, 40]);
  const names = [39, 42].map((at) => resolveTextTemplate("{symbol} {side} {quantity}", merged, at));
  expect(names).toEqual(["ES1! Long 2", "CL1! Short 4"]);
});

test("a caption is drawn anew only where its text can change", () => {
  expect(textChangeInstants("{elapsed}", clip, 10.3, 13)).toEqual([10.3, 11, 12]);
  expect(textChangeInstants("{upnl}", clip, 11, 30)).toEqual([11, 20]);
  expect(textChangeInstants("{symbol}", clip, 0, 30)).toEqual([0]);
});
