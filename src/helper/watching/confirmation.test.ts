import { expect, test } from "vitest";
import type { Scan } from "../reader/readChart.ts";
import { Confirmation } from "./confirmation.ts";
import { anchor, INTERVAL_MS, scanOf } from "./testing/scannedCharts.ts";

/** As they come from a chart that is scanned at the usual interval. */
const judgeAll = (confirmation: Confirmation, scans: Scan[]) =>
  scans.map((scan, index) => confirmation.judge(scan, index * INTERVAL_MS));

test.each([
  ["2?2?2", []],
  ["?223333", ["2 at 1", "3 at 3"]],
  ["22xx2yy2", ["2 at 0"]],
  ["2272272", ["2 at 0"]],
  ["22...2...", ["2 at 0"]],
  ["22????????", ["2 at 0"]],
  ["22..??....", ["2 at 0", "0 at 2"]],
  ["22.77", ["2 at 0", "7 at 3"]],
  ["22..77", ["2 at 0", "0 at 2", "7 at 4"]],
  ["22.nn", ["2 at 0", "0 at 2", "2 at 3"]],
  ["22.zz", ["2 at 0", "0 at 2", "2 at 3"]],
  ["22.?nn", ["2 at 0", "0 at 2", "2 at 4"]],
  ["22.mm2", ["2 at 0"]],
  ["22nnn", ["2 at 0", "0 at 2", "2 at 2"]],
  ["22n2z2m2zz2", ["2 at 0"]],
  ["44.22", ["4 at 0", "2 at 3"]],
  ["22__.............zz", ["2 at 0"]],
  ["22__.............nn", ["2 at 0", "0 at 4", "2 at 17"]],
  ["22__.................", ["2 at 0", "0 at 4"]],
  ["22__22....", ["2 at 0", "0 at 6"]],
  ["22.__...", ["2 at 0", "0 at 2"]],
  ["22%%....", ["2 at 0", "0 at 4"]],
  ["22~~~~~~~~~~~~~~~~~", ["2 at 0", "0 at 2"]],
  ["22~~~~~~~~~~~~~~~~2~~~~~", ["2 at 0"]],
  ["22~~~~~~~~?~~~~~~~~~~", ["2 at 0"]],
])("the scans %s are told as %j", (scans, expected) => {
  const confirmation = new Confirmation();
  const readings = judgeAll(
    confirmation,
    [...scans].map((sign) => scanOf(sign)),
  ).flatMap(({ reading }) => reading ?? []);
  expect(readings.map(({ position, occurredAt }) => `${position} at ${occurredAt / INTERVAL_MS}`)).toEqual(
    expected,
  );
});

test("a position goes on while its row stays in its place, although its price and its P&L seem to begin anew", () => {
  const scans = [..."22nnn"].map((sign) => {
    const scan = scanOf(sign);
    return { ...scan, anchor: { ...scan.anchor!, rowPrice: 100 } };
  });
  const told = judgeAll(new Confirmation(), scans).flatMap(({ reading }) => reading?.position ?? []);
  expect(told).toEqual([2]);
});

test("an exit is told as soon on a chart whose prices are never readable", () => {
  const scans = [..."22...."].map((sign) => {
    const scan = scanOf(sign);
    return { ...scan, observation: { ...scan.observation, priceAxisReadable: false } };
  });
  expect(judgeAll(new Confirmation(), scans).at(-1)!.reading).toMatchObject({ position: 0 });
});

test("only a new position may begin the next trade, and not what becomes of the last one", () => {
  const confirmation = new Confirmation();
  const news = [...".2233....77"].flatMap((sign, index) => {
    confirmation.judge(scanOf(sign), index * INTERVAL_MS);
    return confirmation.isNews(index * INTERVAL_MS) ? index : [];
  });
  expect(news).toEqual([1, 9]);
});

test("the figures of a size that is not believed reach neither the scan's report nor the exit", () => {
  const confirmation = new Confirmation();
  const verdicts = judgeAll(
    confirmation,
    [..."227...."].map((sign) => scanOf(sign)),
  );
  expect(verdicts[2]!.observation.pnl).toBeUndefined();
  expect(verdicts.at(-1)!.reading).toMatchObject({ symbol: "ES1!", position: 0, pnl: 20 });
});

test("a position that took a while to be believed is told with the P&L of the moment that it is dated to", () => {
  const scan = scanOf("2");
  const scans = [0, 750].map((pnl) => ({ ...scan, observation: { ...scan.observation, pnl } }));
  const [, opened] = judgeAll(new Confirmation(), scans);
  expect(opened!.reading).toMatchObject({ occurredAt: 0, pnl: 0 });
});

test.each([
  [["ES1!", "EST", "ES1!", "ES1!"], "ES1!"],
  [["ES1!", undefined], "ES1!"],
  [[undefined, "ES1!"], "ES1!"],
  [[undefined, undefined], undefined],
])("scans that name %j open a trade in %s", (symbols, expected) => {
  const confirmation = new Confirmation();
  const scans = symbols.map((symbol) => ({ ...scanOf("2"), anchor: { ...anchor, symbol } }));
  const opened = judgeAll(confirmation, scans).flatMap(({ reading }) => reading ?? []);
  expect(opened).toMatchObject([{ symbol: expected ?? "UNKNOWN" }]);
  expect(confirmation.held?.anchor.symbol).toBe(expected);
});

test("a position has the name of its chart, though the first two scans that show it misread that", () => {
  const confirmation = new Confirmation();
  const readings = [".", "2", "2", "2", "2", "2"].flatMap((sign, index) => {
    const symbol = index === 1 || index === 2 ? "EST" : "ES1!";
    const scan = scanOf(sign);
    const named = { ...scan, symbol, anchor: scan.anchor && { ...scan.anchor, symbol } };
    return confirmation.judge(named, index * 300).reading ?? [];
  });
  expect(readings.map(({ symbol, position }) => [symbol, position])).toEqual([["ES1!", 2]]);
});

test("a position whose chart tells its symbol late is told once more, with it", () => {
  const scans = [undefined, undefined, "ES1!", "ES1!"].map((symbol) => ({
    ...scanOf("2"),
    anchor: { ...anchor, symbol },
  }));
  const readings = judgeAll(new Confirmation(), scans).flatMap(({ reading }) => reading ?? []);
  expect(readings.map(({ symbol, position }) => [symbol, position])).toEqual([
    ["UNKNOWN", 2],
    ["ES1!", 2],
  ]);
});

test.each([
  [".222", []],
  [".2222", [2]],
  [".2222.........", [2]],
  [".2222...77777", [2, 7]],
  ["222222", [2]],
  ["22222", []],
])("scans that lie 100 ms apart are not believed any sooner: %s are told as %j", (looks, expected) => {
  const confirmation = new Confirmation();
  const sizes = [...looks].flatMap(
    (sign, index) => confirmation.judge(scanOf(sign), index * 100).reading?.position ?? [],
  );
  expect(sizes).toEqual(expected);
});
