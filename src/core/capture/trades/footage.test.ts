import { expect, test } from "vitest";
import type { SegmentRef } from "#model/clip.ts";
import type { TradeSession } from "#model/trade.ts";
import { detectGaps, mergeSegmentRefs, parseSegmentRefs } from "./footage.ts";
import { planOverFootage } from "./footagePlan.ts";
import { TradeEngine } from "./tradeEngine.ts";

const fragment = (startedAt: number, endedAt: number, path = `/cache/${startedAt}.m4s`): SegmentRef => ({
  path,
  initializationPath: "/cache/init.mp4",
  startedAt,
  endedAt,
  durationSeconds: endedAt - startedAt,
});

test("a manifest's list gives its usable fragments in time order", () => {
  const { durationSeconds: _, ...untimed } = fragment(10, 20);
  const broken = [
    null,
    fragment(3, 3),
    { ...fragment(1, 2), path: "" },
    { ...fragment(1, 2), startedAt: "1" },
  ];
  const unmeasured = { ...fragment(30, 40), durationSeconds: 0 };
  expect(parseSegmentRefs([{ ...fragment(20, 30), byteCount: 9 }, ...broken, untimed, unmeasured])).toEqual([
    fragment(10, 20),
    fragment(20, 30),
    fragment(30, 40),
  ]);
  expect(parseSegmentRefs({})).toEqual([]);
});

test("a fragment that was copied into the clip's folder is not added again", () => {
  const owned = [fragment(10, 20, "/clips/a/source/10.m4s")];
  expect(mergeSegmentRefs(owned, [fragment(20, 30), fragment(10, 20)])).toEqual([...owned, fragment(20, 30)]);
});

test("a fragment that was taken unfinished gives way to the whole one, never the other way round", () => {
  const [unfinished, whole] = [[fragment(10, 13, "/clips/a/source/10.m4s")], [fragment(10, 20)]];
  expect([mergeSegmentRefs(unfinished, whole), mergeSegmentRefs(whole, unfinished)]).toEqual([whole, whole]);
});

test.each([
  [0.25, false],
  [0.26, true],
])("%s s between two fragments is a gap: %s", (seconds, isGap) => {
  expect(detectGaps([fragment(0, 10), fragment(10 + seconds, 20)])).toBe(isGap);
});

test.each([
  ["the whole trade", [fragment(85, 135)], { entry: 15, exit: 45, end: 50 }],
  ["an end before the exit", [fragment(85, 120)], { entry: 15, exit: 35, end: 35 }],
  ["a beginning after the entry", [fragment(110, 135)], { entry: 0, exit: 20, end: 25 }],
  ["a hole in the trade", [fragment(95, 110), fragment(116, 135)], { entry: 5, exit: 29, end: 34 }],
  ["a hole over the exit", [fragment(95, 125), fragment(133, 135)], { entry: 5, exit: 30, end: 32 }],
  [
    "a fragment that plays shorter than it took",
    [{ ...fragment(90, 140), durationSeconds: 25 }],
    { entry: 5, exit: 20, end: 25 },
  ],
])("the edit over %s", (_, footage, expected) => {
  const engine = new TradeEngine();
  engine.ingestPosition({ symbol: "ES1!", position: 1, timestamp: 100_000 });
  const [session] = engine.ingestPosition({ symbol: "ES1!", position: 0, timestamp: 130_000 }).closedSessions;
  const plan = planOverFootage(session as TradeSession, footage);
  const [entry, exit] = plan.markers.map(({ offsetSeconds }) => offsetSeconds);
  expect({ entry, exit, end: plan.autoEdit?.sourceDurationSeconds }).toEqual(expected);
});
