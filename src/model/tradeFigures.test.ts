import { expect, test } from "vitest";
import {
  formatAmount,
  formatDuration,
  formatPnlValue,
  formatQuantity,
  formatShortTimecode,
} from "./tradeFigures.ts";

test("amounts are written as traders read them", () => {
  expect([
    formatPnlValue(-0.004, "USD"),
    formatPnlValue(1, "POINTS"),
    formatPnlValue(0.5, "PIPS"),
    formatPnlValue(3),
    formatPnlValue(1.08005),
    formatAmount(12.5, "USD", { signed: true }),
    formatAmount(-3, "TICKS"),
    formatAmount(-0.5, "PERCENT", { signed: true }),
    formatQuantity(100),
    formatQuantity(0.00125),
    formatQuantity(0.0000005),
    formatShortTimecode(59.5),
  ]).toEqual([
    "-$0.00",
    "+1 point",
    "+0.5 pips",
    "+3",
    "+1.08",
    "+$12.50",
    "-3 ticks",
    "-0.50%",
    "100",
    "0.00125",
    "0.0000005",
    "1:00",
  ]);
});

test.each([
  [27.96, "0:28"],
  [59.5, "1:00"],
  [3725, "62:05"],
  [-1, "0:00"],
  [Number.NaN, "0:00"],
])("a length of %f seconds reads %s", (seconds, text) => {
  expect(formatDuration(seconds)).toBe(text);
});
