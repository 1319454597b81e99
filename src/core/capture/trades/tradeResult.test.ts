/*
 * Replays series of sizes and P&L readings on a TradeResult and checks the total, for positions
 * that are scaled, turned, carried into another recording or gone for a moment. Each step sets the
 * size before it reads, since a reading counts for the size held at that time.
 */
import { expect, test } from "vitest";
import type { PnlUnit } from "#model/clip.ts";
import { TradeResult } from "./tradeResult.ts";

type Reading = [position: number, pnl?: number, unit?: PnlUnit];

/**
 * The first size is also the starting position unless `earlier` gives another, so that the first
 * resize closes nothing. A step without a P&L changes the size alone.
 */
function resultOf(
  readings: Reading[],
  earlier: ConstructorParameters<typeof TradeResult> = [readings[0]![0]],
) {
  const result = new TradeResult(...earlier);
  for (const [position, pnl, unit = "USD"] of readings) {
    result.resize(position);
    result.read(pnl, unit);
  }
  const { pnl, pnlUnit } = result.total;
  return `${pnl} ${pnlUnit}${result.isEstimated ? " estimated" : ""}`;
}

// Scaled out of: going from 4 contracts at 940 to 1 banks 705, and 705 + 560 = 1265. Ticks are per
// contract and weighed instead: (3 × 10 + 1 × 2) / 4 = 8.
test.each<[string, Reading[], string]>([
  [
    "held whole",
    [
      [2, 10],
      [2, -35],
    ],
    "-35 USD",
  ],
  [
    "scaled out of",
    [
      [4, 940],
      [1, 235],
      [1, 560],
    ],
    "1265 USD",
  ],
  [
    "scaled out of in thirds",
    [
      [3, 100],
      [2, 66.67],
      [1, 33.33],
      [1, 50],
    ],
    "116.67 USD",
  ],
  [
    "added to",
    [
      [1, 100],
      [3, 100],
      [3, 90],
    ],
    "90 USD",
  ],
  ["added to before it is read again", [[1, 100], [2], [1], [1, 10]], "60 USD"],
  [
    "turned",
    [
      [2, -9440],
      [-1, 0],
      [-1, 585],
    ],
    "-8855 USD",
  ],
  [
    "scaled out of, in ticks",
    [
      [4, 10, "TICKS"],
      [1, 10, "TICKS"],
      [1, 2, "TICKS"],
    ],
    "8 TICKS",
  ],
  [
    "turned, in ticks",
    [
      [2, -10, "TICKS"],
      [-1, 5, "TICKS"],
    ],
    "-5 TICKS",
  ],
  ["never read", [[2], [1], [1]], "undefined undefined"],
  ["not read before a part was closed", [[2], [1, 30]], "60 USD estimated"],
  ["not read before it turned", [[2], [1], [-1, 30]], "30 USD estimated"],
  ["not read after it turned", [[2, 30], [-1]], "30 USD estimated"],
  [
    "read in another unit at the end",
    [
      [2, 30],
      [1, 6, "TICKS"],
    ],
    "6 TICKS estimated",
  ],
])("a trade that was %s", (_, readings, result) => {
  expect(resultOf(readings)).toBe(result);
});

test.each<[string, Reading[], string]>([
  [
    "goes on as it was",
    [
      [3, 150],
      [3, 200],
    ],
    "300 USD",
  ],
  ["had a part closed meanwhile", [[1, 80]], "340 USD estimated"],
])("a position that %s in another recording keeps what was closed before", (_, readings, result) => {
  // One of 4 contracts closed at 400 banks 100. In the second case below, two more close unread,
  // and the 80 of the one left puts them at 160: 100 + 160 + 80 = 340.
  const first = new TradeResult(4);
  first.read(400, "USD");
  first.resize(3);
  first.read(150, "USD");
  expect(first.total.pnl).toBe(250);
  expect(resultOf(readings, [3, first.banked])).toBe(result);
});

// A first reading too far from the last one before the gap banks the old result, once: 800 - 200 =
// 600. More contracts than before do so whatever the P&L: -80 - 640 = -720.
test.each([
  ["closed and opened again at its price", 800, 2, [-5, -200], 600],
  ["closed at a loss and opened again", -20, 2, [0, 50], 30],
  ["closed and opened again with more contracts", -80, 3, [-75, -640], -720],
  ["only hidden", 300, 2, [310, 400], 400],
  ["hidden while it fell", 300, 2, [180, -50], -50],
])("a position that was gone from the chart for a moment and %s", (_, before, size, after, total) => {
  const result = new TradeResult(2);
  result.read(before, "USD");
  result.leave();
  result.resize(size);
  for (const pnl of after) result.read(pnl, "USD");
  expect(result.total.pnl).toBe(total);
});
