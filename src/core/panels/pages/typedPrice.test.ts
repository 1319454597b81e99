/*
 * Pins how typed prices are read, with and without a position's price to judge by.
 */
import { expect, test } from "vitest";
import { typedPrice } from "./typedPrice.ts";

// "21.050" is 21.05 as a decimal; a hundred times that is still below 21,000, so the sign parts
// thousands, but not for a position at 21. "0.005" passes the same test at 1.1 and stays a decimal
// because of its leading zero.
test.each<[string, number | undefined, string | undefined]>([
  ["21050", 21_000, "21050"],
  ["21.050", 21_000, "21050"],
  ["21,050", 21_000, "21050"],
  ["21.050,25", 21_000, "21050.25"],
  ["21,050.25", 21_000, "21050.25"],
  ["21 050,25", 21_000, "21050.25"],
  ["21’050.25", 21_000, "21050.25"],
  ["２１０５０．２５", 21_000, "21050.25"],
  ["٢١٬٠٥٠٫٢٥", 21_000, "21050.25"],
  ["۲۱۰۵۰", 21_000, "21050"],
  ["15.250.000", 15_000_000, "15250000"],
  ["21.050", 21, "21.050"],
  ["21,050", 21, "21.050"],
  ["112,5", 100, "112.5"],
  ["0,0125", 0.0121, "0.0125"],
  ["0.005", 1.1, "0.005"],
  ["-37,63", undefined, "-37.63"],
  ["", 100, undefined],
  ["-", 100, undefined],
  ["1e3", 100, undefined],
  ["112 or so", 100, undefined],
])("%j of a position at %s is %s", (typed, positionPrice, price) => {
  expect(typedPrice(typed, positionPrice)).toBe(price);
});

test("without the position's price a sign parts the thousands where the computer writes them so", () => {
  // The third argument fixes the decimal comma, so the outcome does not depend on the computer's
  // locale.
  expect([typedPrice("21.050", undefined, true), typedPrice("21.050", undefined, false)]).toEqual([
    "21050",
    "21.050",
  ]);
  expect([typedPrice("21,050", undefined, true), typedPrice("21,050", undefined, false)]).toEqual([
    "21.050",
    "21050",
  ]);
});
