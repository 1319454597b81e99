import { expect, test } from "vitest";
import type { PositionReading } from "./confirmation.ts";
import { SeveralCharts } from "./severalCharts.ts";
import { INTERVAL_MS, scanOf } from "./testing/scannedCharts.ts";

const scanAt = (ms: number) => ms / INTERVAL_MS;

const tell = ({ symbol, position, occurredAt, leftAt }: PositionReading) =>
  `${symbol.slice(0, 2)} ${position} at ${scanAt(occurredAt)}${leftAt === undefined ? "" : `, the last left at ${scanAt(leftAt)}`}`;

/** As they come from a window that is scanned at the usual interval, and not looked at while it shows "-". */
function readingsOf(scans: string): PositionReading[] {
  const charts = new SeveralCharts();
  return [...scans].flatMap((sign, index) => {
    if (sign === "-") return charts.lookAway();
    const { sought } = charts;
    return charts.judge(scanOf(sign, sought.held?.anchor.symbol), index * INTERVAL_MS, sought).readings;
  });
}

test.each([
  ["a mere look at another chart", "22ooo2222", []],
  ["a mere look at another position", "22ppppppp2222", []],
  ["one scan that missed the position before a mere look", "22.pppppp2", []],
  ["a trade that opens on another chart", "22ooopppp2", ["NQ 5 at 5, the last left at 1"]],
  ["an exit right before another chart came", "22..oo", ["ES 0 at 2"]],
  ["one scan that missed the position before another chart came", "22.ooooo2", []],
  ["single scans that missed it between looks at another chart", "22o.oo.o2", []],
  [
    "one scan without the position, which may have shown the other chart already, and a trade there",
    "22.ooopp",
    ["NQ 5 at 6, the last left at 2"],
  ],
  ["a trade on another chart", "22oooppoooo", ["NQ 5 at 5, the last left at 1", "NQ 0 at 7"]],
  [
    "a position of another chart that is closed in part",
    "22ppppqq",
    ["NQ 5 at 2, the last left at 1", "NQ 3 at 6"],
  ],
  [
    "a position of another chart that is closed",
    "22ppppoooo",
    ["NQ 5 at 2, the last left at 1", "NQ 0 at 6"],
  ],
  [
    "a position of another chart that is closed right before the return to the first one",
    "22ppppoo222",
    ["NQ 5 at 2, the last left at 1", "NQ 0 at 6", "ES 2 at 9"],
  ],
  [
    "a position of another chart that is closed right before a look away",
    "22ppppoo-",
    ["NQ 5 at 2, the last left at 1", "NQ 0 at 6"],
  ],
  [
    "a trade on another chart, and the return to the first position",
    "22oooppoooo22",
    ["NQ 5 at 5, the last left at 1", "NQ 0 at 7", "ES 2 at 11"],
  ],
  ["a position whose row comes later than its chart", "22ooo.....2222", []],
  ["contracts that were added out of sight", "22--7777", ["ES 7 at 4"]],
  [
    "a larger position that was opened just after an absence",
    "11--nnnn",
    ["ES 0 at 4, the last left at 1", "ES 2 at 4"],
  ],
  ["an exit that nobody saw", "22oo.........", ["ES 0 at 4, the last left at 1"]],
  [
    "another position at its place, after a look away",
    "22oonnn",
    ["ES 0 at 4, the last left at 1", "ES 2 at 4"],
  ],
])("%s", (_, scans, expected) => {
  expect(readingsOf(scans).slice(1).map(tell)).toEqual(expected);
});
