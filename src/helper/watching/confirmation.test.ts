import { expect, test } from "vitest";
import type { Scan } from "../reader/readChart.ts";
import { findChange } from "./changeSearch.ts";
import { Confirmation } from "./confirmation.ts";

const anchor = {
  symbol: "ES1!",
  line: { y: 0, colour: 0, ground: 0, isSolid: true, left: 0, length: 0 },
  x: 0,
  textHeight: 10,
};

/**
 * A size that is read, from 6 on at another price, "." for an empty place, "?" for a scan that cannot tell, "o" for
 * another chart, "p" with a position.
 */
function scanOf(sign: string): Scan {
  const other = { symbol: "NQ1!", elsewhere: "NQ1!", isGone: false, sightings: [] };
  if (sign === "o") return { ...other, observation: { detected: false } };
  if (sign === "p")
    return { ...other, observation: { detected: true, position: 5 }, anchor: { ...anchor, symbol: "NQ1!" } };
  if (sign === "." || sign === "?")
    return { observation: { detected: false }, isGone: sign === ".", sightings: [] };
  const entryPrice = Number(sign) < 6 ? 100 : 110;
  return {
    observation: { detected: true, position: Number(sign), pnl: 10 * Number(sign), entryPrice },
    anchor: { ...anchor, entryPrice },
    isGone: false,
    sightings: [],
  };
}

test.each([
  ["2?2?2", []],
  ["?2233", ["2 at 1", "3 at 3"]],
  ["2272272", ["2 at 0"]],
  ["22...2...", ["2 at 0"]],
  ["22????????", ["2 at 0"]],
  ["22..??....", ["2 at 0", "0 at 2"]],
  ["22..oo", ["2 at 0", "0 at 2"]],
  ["22.ooooo2", ["2 at 0"]],
  ["22.ooopp", ["2 at 0", "0 at 2", "5 at 6"]],
  ["22.pppppp2", ["2 at 0"]],
  ["22ooopppp2", ["2 at 0"]],
  ["22.77", ["2 at 0", "7 at 3"]],
  ["22..77", ["2 at 0", "0 at 2", "7 at 4"]],
  ["22.oppp", ["2 at 0", "0 at 2", "5 at 4"]],
  ["22o.oo.o2", ["2 at 0"]],
])("%s is %j", (scans, expected) => {
  const confirmation = new Confirmation();
  const readings = [...scans].flatMap((sign, at) => confirmation.judge(scanOf(sign), at).reading ?? []);
  expect(readings.map(({ position, occurredAt }) => `${position} at ${occurredAt}`)).toEqual(expected);
});

test("the figures of a size that is not believed reach neither the scan's report nor the exit", () => {
  const confirmation = new Confirmation();
  const verdicts = [..."227...."].map((sign, at) => confirmation.judge(scanOf(sign), at));
  expect(verdicts[2]!.observation.pnl).toBeUndefined();
  expect(verdicts.at(-1)!.reading).toMatchObject({ symbol: "ES1!", position: 0, pnl: 20 });
});

test("a position that took a while to be believed is told with the P&L of the moment that it is dated to", () => {
  const confirmation = new Confirmation();
  const [, opened] = [0, 750].map((pnl, at) => {
    const scan = scanOf("2");
    return confirmation.judge({ ...scan, observation: { ...scan.observation, pnl } }, at);
  });
  expect(opened!.reading).toMatchObject({ occurredAt: 0, pnl: 0 });
});

test.each([
  [["ES1!", "EST", "ES1!", "ES1!"], "ES1!"],
  [["ES1!", undefined], "ES1!"],
  [[undefined, "ES1!"], "ES1!"],
  [[undefined, undefined], undefined],
])("scans that name %j open a trade in %s", (symbols, expected) => {
  const confirmation = new Confirmation();
  const opened = symbols.flatMap(
    (symbol, at) => confirmation.judge({ ...scanOf("2"), anchor: { ...anchor, symbol } }, at).reading ?? [],
  );
  expect(opened).toMatchObject([{ symbol: expected ?? "UNKNOWN" }]);
  expect(confirmation.held?.anchor.symbol).toBe(expected);
});

test.each([
  ["2222...", ".", 5, 40],
  [".......", ".", 1, 20],
  ["2222222", ".", 8, 70],
  ["2222333", "3", 5, 40],
  ["22...33", "3", 6, 20],
  ["2?.....", "3", 8, 20],
])("the pictures %s between two scans date a change to %s", async (pictures, next, occurredAt, pnl) => {
  const confirmation = new Confirmation();
  for (const at of [-1, 0]) confirmation.judge(scanOf("2"), at);
  confirmation.judge(scanOf(next), 8);
  const picture = { width: 1, height: 1, pixels: new Uint8Array(4) };
  const between = [1, 2, 3, 4, 5, 6, 7].map((takenAt) => ({ picture, takenAt }));
  const look = async ({ takenAt }: { takenAt: number }) => {
    const scan = scanOf(pictures[takenAt - 1]!);
    const { observation } = scan;
    return { ...scan, observation: { ...observation, pnl: observation.position && takenAt * 10 } };
  };
  confirmation.refine(await findChange(between, [2, next === "." ? 0 : 3], look));
  expect(confirmation.held?.seen.pnl).toBe(pnl);
  const readings = [9, 10, 11].flatMap((at) => confirmation.judge(scanOf(next), at).reading ?? []);
  expect(readings).toMatchObject([{ position: next === "." ? 0 : 3, occurredAt }]);
});
