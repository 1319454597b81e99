import { expect, test } from "vitest";
import { type ClipRecord, type MergePart, TYPED_LEVEL } from "../clip.ts";
import { firstSecondPlayed } from "../editing/outputTime.ts";
import { layoutTextAt } from "../layouts/layoutText.ts";
import { NO_SYMBOL } from "../trade.ts";
import { formatAmount } from "../tradeFigures.ts";
import { heldSeconds } from "../trades.ts";
import { CAPTION_VARIABLES, captionChangesAt, readCaption } from "./variables.ts";

const trade = {
  symbol: " ES1! ",
  side: "long",
  quantity: 2,
  pnl: 125.5,
  pnlUnit: "USD",
  openedAt: "2026-01-02T10:00:00.000Z",
  closedAt: "2026-01-02T10:02:00.000Z",
  durationSeconds: 120,
} as const;
const entryAt = (offsetSeconds: number) => ({ id: "", type: "entry" as const, offsetSeconds, label: "" });
const clip: ClipRecord = {
  ...trade,
  id: "clip",
  segments: [],
  hasGaps: false,
  template: "clean",
  status: "ready",
  pnlTimeline: [
    { atSeconds: 20, pnl: -1, unit: "TICKS" },
    { atSeconds: 11, pnl: 12, unit: "TICKS" },
  ],
  markers: [entryAt(10)],
};
const parts: MergePart[] = [
  { ...trade, clipId: "first", symbol: "ES1!", offsetSeconds: 0, durationSeconds: 40, timeline: [] },
  {
    ...{ ...trade, clipId: "second", symbol: "CL1!", side: "short", quantity: 4, pnl: -320 },
    ...{ offsetSeconds: 40, durationSeconds: 80, timeline: [] },
  },
];
const stop = (atSeconds: number, value?: number, text?: string) => ({
  atSeconds,
  ...(value !== undefined && { stopLoss: { value, unit: "USD" as const, text } }),
});
const merged: ClipRecord = {
  ...clip,
  levelTimeline: [stop(11, -600), stop(30, 200), stop(70, -50), stop(90)],
  pnl: -194.5,
  markers: [entryAt(10), entryAt(45)],
  merge: { mergedAt: trade.closedAt, parts, join: "copy" },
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
  expect(readCaption(content, clip, at)).toBe(text);
});

test.each([
  [39, "ES1! Long 2 +$125.50, 0:29 -1 tick"],
  [42, "CL1! Short 4 -$320.00, 0:00 —"],
  [52, "CL1! Short 4 -$320.00, 0:07 —"],
])("in a merged clip every word tells of the trade that is shown: %i s", (at, text) => {
  expect(readCaption("{symbol} {side} {quantity} {pnl}, {elapsed} {upnl}", merged, at)).toBe(text);
});

test.each(Object.keys(CAPTION_VARIABLES))("{%s} reads the same until it says that it changes", (name) => {
  const content = `{${name}}`;
  const moments = Array.from({ length: 480 }, (_, quarter) => quarter / 4);
  let from = 0;
  const foretold = moments.map((at) => {
    if (at >= captionChangesAt(content, merged, from)) from = at;
    return readCaption(content, merged, from);
  });
  expect(foretold).toEqual(moments.map((at) => readCaption(content, merged, at)));
});

const last = { value: 200, unit: "USD" } as const;
test.each<[string, Partial<ClipRecord>, (string | number)[]]>([
  [
    "trailed, and then taken off",
    { levelTimeline: [stop(10.3, -600), stop(30, 200), stop(50)] },
    [-600, -600, 200, "—"],
  ],
  ["placed later than the entry", { levelTimeline: [stop(30, 200)] }, ["—", "—", 200, 200]],
  ["of a version that kept no other", {}, [200, 200, 200, 200]],
  [
    "typed where the chart was misread, and then moved",
    {
      levels: { source: "manual" },
      levelTimeline: [stop(10.3, -6), stop(28, -600, TYPED_LEVEL), stop(45, 200, TYPED_LEVEL)],
    },
    [-600, -600, -600, 200],
  ],
  [
    "of a merged trade of such a version, after one with a history",
    {
      ...merged,
      levelTimeline: [stop(10.3, -600)],
      merge: { ...merged.merge!, parts: [parts[0]!, { ...parts[1]!, stopLoss: last }] },
    },
    [-600, -600, -600, 200],
  ],
  [
    "of a merged trade that was entered without one, after one with a history",
    { ...merged, levelTimeline: [stop(10.3, -600), stop(70, 200)] },
    [-600, -600, -600, "—"],
  ],
])("a stop %s is told as it stood", (_, facts, expected) => {
  const stopped = { ...clip, stopLoss: last, ...facts };
  const element = { id: "", kind: "stopLoss", z: 1, rect: { x: 0, y: 0, width: 1, height: 1 } } as const;
  const amounts = expected.map((value) => (typeof value === "number" ? formatAmount(value) : value));
  const moments = [0, 29, 39, 59];
  expect(moments.map((at) => readCaption("{sl}", stopped, at))).toEqual(expected.map(String));
  expect(moments.map((at) => layoutTextAt(element, stopped, at))).toEqual(amounts);
});

test("no placeholder stands in a video for a ticker that was not read", () => {
  expect(readCaption("{symbol} {side}", { ...clip, symbol: NO_SYMBOL }, 0)).toBe("— Long");
});

const exitAt = (offsetSeconds: number) => ({ id: "", type: "exit" as const, offsetSeconds, label: "" });

test("from the exit on the clock stands still, and the open P&L is the result, which is unknown where nobody saw the end", () => {
  const closed = { ...clip, markers: [entryAt(10), exitAt(30)] };
  expect([29, 30, 60].map((at) => readCaption("{upnl} {elapsed}", closed, at))).toEqual([
    "-1 tick 0:19",
    "+$125.50 0:20",
    "+$125.50 0:20",
  ]);
  const clock = { id: "", kind: "elapsed" as const, rect: { x: 0, y: 0, width: 1, height: 1 }, z: 0 };
  expect([29, 60].map((at) => layoutTextAt(clock, closed, at))).toEqual(["0:19", "0:20"]);
  expect(readCaption("{upnl}", { ...closed, pnl: undefined }, 30)).toBe("—");
});

test("a trade that a merged clip shows twice runs anew each time", () => {
  const again = { ...parts[0]!, offsetSeconds: 120 };
  const twice: ClipRecord = {
    ...merged,
    markers: [10, 45, 130].map(entryAt),
    pnlTimeline: [20, 140].map((atSeconds) => ({ atSeconds, pnl: atSeconds, unit: "USD" })),
    merge: { ...merged.merge!, parts: [...parts, again] },
  };
  expect([25, 135, 145].map((at) => readCaption("{symbol} {elapsed} {upnl}", twice, at))).toEqual([
    "ES1! 0:15 +$20.00",
    "ES1! 0:05 —",
    "ES1! 0:15 +$140.00",
  ]);
});

test("a steady caption that begins in a trade that was cut out tells of the one in which it shows", () => {
  const segments = [{ start: 45, end: 60, speed: 1 }];
  const at = firstSecondPlayed(segments, { startSeconds: 30, endSeconds: 60 });
  expect(readCaption("{symbol}", merged, at)).toBe("CL1!");
});

test("the clock has run on while the computer slept, and while no session watched the position", () => {
  const openedAt = Date.parse(trade.openedAt) / 1000;
  const hour = 3600;
  // It sleeps for 8 h, and wakes 5 s before the exit.
  const stretches = [
    [openedAt - 10, openedAt + 20],
    [openedAt + 8 * hour, openedAt + 8 * hour + 15],
  ].map(([startedAt, endedAt]) => ({
    ...{ path: "", initializationPath: "", startedAt: startedAt!, endedAt: endedAt! },
    durationSeconds: endedAt! - startedAt!,
  }));
  const closedAt = new Date((openedAt + 8 * hour + 5) * 1000).toISOString();
  const slept = { ...clip, closedAt, segments: stretches, markers: [entryAt(10), exitAt(35)] };
  const clock = { id: "", kind: "elapsed" as const, rect: { x: 0, y: 0, width: 1, height: 1 }, z: 0 };
  const told = (shown: ClipRecord, at: number) => [
    readCaption("{elapsed}", shown, at),
    layoutTextAt(clock, shown, at),
  ];
  const asleep = [5, 29, 30, 44].map((at) => told(slept, at));
  expect(asleep).toEqual([
    ["0:00", undefined],
    ...["0:19", "8:00:00", "8:00:05"].map((time) => [time, time]),
  ]);
  expect(captionChangesAt("{elapsed}", slept, 29.5)).toBe(30);

  const heldSince = new Date((openedAt - 60 * hour) * 1000).toISOString();
  const goesOn = { ...slept, continuesClipId: "first", heldSince };
  expect([5, 11, 44].map((at) => told(goesOn, at)[1])).toEqual(["60:00:00", "60:00:01", "68:00:05"]);
  expect(heldSeconds(goesOn)).toBe(68 * hour + 5);

  const timeline = stretches;
  const joined = { ...parts[0]!, closedAt, heldSince, timeline, offsetSeconds: 40, durationSeconds: 45 };
  const merge = { ...merged.merge!, parts: [{ ...parts[1]!, offsetSeconds: 0 }, joined] };
  const inMerge = { ...merged, merge, markers: [entryAt(5), entryAt(50), exitAt(75)] };
  expect([51, 84].map((at) => told(inMerge, at))).toEqual(
    ["60:00:01", "68:00:05"].map((time) => [time, time]),
  );
});
