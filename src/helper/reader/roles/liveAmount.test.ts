import { expect, test } from "vitest";
import { evidenceFor } from "./liveAmount.ts";

/** A pixel for each point, from 6,000 at the top, with tags at these prices. */
const axisWith = (...tagged: number[]) => {
  const [priceAt, yOf] = [(y: number) => 6000 - y, (price: number) => 6000 - price];
  const box = { left: 900, right: 960, top: 0, bottom: 600 };
  const tags = tagged.map((price) => ({ price, y: yOf(price), ground: 0 }));
  return { ...box, ticks: [], tags, textHeight: 9, step: 30, toleranceAt: () => 2, priceAt, yOf };
};
const row = (
  price: number,
  size: number,
  text: string,
  unit: "USD" | "EUR" | "POINTS" | "TICKS" = "USD",
) => ({
  size,
  amount: Number(text),
  line: { y: 6000 - price },
  label: { amount: { unit, text } },
});

test.each([
  ["a long in profit", row(5800, 2, "10000"), [], 5900, "ES1!", 1],
  ["a long's take-profit", row(5900, 2, "10000"), [], 5850, "ES1!", -1],
  ["a short in euros", row(5800, -2, "-9100", "EUR"), [], 5900, "ES1!", 1],
  ["points without a known symbol", row(5800, 1, "100", "POINTS"), [], 5900, undefined, 1],
  ["ticks of five steps", row(5800, 1, "20", "TICKS"), [], 5900, "BTCUSD", 1],
  ["gold by the lot", row(5800, 5, "50000"), [], 5900, "XAUUSD", 1],
  ["gold by the ounce", row(5800, 5, "500"), [], 5900, "XAUUSD", 1],
  ["money without a known symbol", row(5800, 1, "100"), [], 5900, undefined, 0],
  ["a position and its stop", row(5800, 2, "500"), [row(5700, 2, "-1000")], 5850, undefined, 1],
  ["the stop of that position", row(5700, 2, "-1000"), [row(5800, 2, "500")], 5850, undefined, -1],
  ["a trade that has just begun", row(5800, 1, "50"), [], 5801, "ES1!", 1],
  ["a trade whose tag is taken for the price's", row(5800, 1, "-250"), [], 5805, "ES1!", 1],
  ["a level close to its entry, far from the price", row(5800, 1, "50"), [], 5850, "ES1!", -1],
  [
    "a notification of a trade at the last price",
    { ...row(5800, 1, "50"), namesPrice: true },
    [],
    5801,
    "ES1!",
    -1,
  ],
  ["what may be the target of an order as well", row(5800, -1, "5000"), [], 5700, "ES1!", 0, 5900],
  [
    "the entry from which its stop is measured",
    row(5800, 2, "3000"),
    [row(5700, 2, "-10000")],
    5950,
    "ES1!",
    1,
  ],
  ["a long's target at a broker with unknown lots", row(5900, 2, "777"), [], 5850, undefined, -1],
  ["a sum at a broker with unknown lots", row(5800, 2, "777"), [], 5850, undefined, 0],
] as const)("%s", (_, entry, levels, current, symbol, expected, order?: number) => {
  const own = [entry, ...levels].map(({ line }) => line.y);
  const others = order ? [6000 - order] : [];
  for (const lines of [
    { read: [...own, ...others], hidden: [] },
    { read: own, hidden: others },
  ])
    expect(evidenceFor(entry, [...levels], lines, axisWith(current), symbol)).toBe(expected);
});

test("the last price's tag is not that of an alert whose text stands close by", () => {
  const entry = row(5800, 2, "10000");
  const lines = { read: [entry.line.y, 6000 - 5904], hidden: [] };
  expect(evidenceFor(entry, [], lines, axisWith(5900), "ES1!")).toBe(1);
});

test("what may be a level of a position that could not be read, whose tag stands beside the price's", () => {
  const entry = row(5800, -1, "5000");
  expect(evidenceFor(entry, [], { read: [entry.line.y], hidden: [] }, axisWith(5700, 5900), "ES1!")).toBe(0);
});

test("a trade has just begun where the price has its tag beside the row's, wherever an indicator has one", () => {
  const entry = row(5800, 1, "0");
  const evidenceWith = (...tagged: number[]) =>
    evidenceFor(entry, [], { read: [entry.line.y], hidden: [] }, axisWith(...tagged), "ES1!");
  expect([evidenceWith(5800, 5800, 5900), evidenceWith(5800, 5900)]).toEqual([1, -1]);
});
