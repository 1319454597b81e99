import { expect, test } from "vitest";
import { PNL_UNITS } from "#model/pnlUnits.ts";
import { formatAmount, formatPnlValue } from "#model/tradeFigures.ts";
import { parseNumber } from "./amounts.ts";
import { mayBeCutShort, parseLabel } from "./labels.ts";

test.each([
  ["1,365.50", 1365.5],
  ["1.365.50", 1365.5],
  ["1.365,50", 1365.5],
  ["1 365,5", 1365.5],
  ["1,000", 1000],
  ["1.085", 1.085],
  ["0,003", 0.003],
  ["1.200.000", 1_200_000],
  ["05", undefined],
  ["0 012", undefined],
  ["1,36,50", undefined],
])("%s is %s", (text, value) => {
  expect(parseNumber(text)).toBe(value);
});

test.each([
  [["-2", "- 12.50 USD", "x"], -2, -12.5, "USD"],
  [["+€1.204,10", "0.5"], 0.5, 1204.1, "EUR"],
  [["Long 3 @ 5,001.25", "P&L: ($75.00)"], 3, -75, "USD"],
  [["2 125.00 GBP"], 2, 125, "GBP"],
  [["1.5K", "+$20.00 (+0.4%)"], 1500, 20, "USD"],
  [["4 lots", "-1 tick"], 4, -1, "TICKS"],
  [["1", "+300 JPY"], 1, 300, undefined],
  [["-2", "-1 250,50 SEK"], -2, -1250.5, undefined],
  [["0.05", "+12.30 USDT"], 0.05, 12.3, "USD"],
  [["1.5LONG", "P/L: +£1 883,29"], 1.5, 1883.29, "GBP"],
  [["Short 2 - P&L -1.138 ticks"], 2, -1138, "TICKS"],
  [["(Qty +11 | -6.00 pts"], 11, -6, "POINTS"],
  [["(+$60.00", "2)"], 2, 60, "USD"],
  [["-3", "4.05 € (+0.52%)"], -3, 4.05, "EUR"],
  [["2", "+$1.713"], 2, 1713, "USD"],
  [["2", "+$0.713"], 2, 0.713, "USD"],
  [["2", "+1.713%"], 2, 1.713, "PERCENT"],
  [["P: -4 | OPL +13,00 points"], -4, 13, "POINTS"],
  [["-1 @ 21 627,50 P/L +€285,00"], -1, 285, "EUR"],
  [["Pos +4 @ 18 878 3 000,00 USD"], 4, 3000, "USD"],
  [["buy 10 at 23,278.1, +277.40 EUR"], 10, 277.4, "EUR"],
  [["1 325,00 USD", "+500"], 500, 1325, "USD"],
  [["(3 770,00 USD)", "-1"], -1, -3770, "USD"],
  [["Target1", "2", "+28 pts", "X"], 2, 28, "POINTS"],
  [["Sold 2", "EUR -1,674.53"], 2, -1674.53, "EUR"],
  [["-3 (+347 ticks)"], -3, 347, "TICKS"],
  [["-15", "P/L -241 T"], -15, -241, "TICKS"],
  [["12.5", "+1.195t"], 12.5, 1195, "TICKS"],
  [["SELL 100", "+45.00 EUR +0.22%"], 100, 45, "EUR"],
  [["-1", "(344.49 GBP) (-0.10%)"], -1, -344.49, "GBP"],
  [["2", "+0.22%", "+$45.00"], 2, 45, "USD"],
  [["-1.000", "+$1.560,00"], -1000, 1560, "USD"],
  [["Buy 3 (-$5 820.00)"], 3, -5820, "USD"],
  [["1.250", "-12.40 USD"], 1.25, -12.4, "USD"],
  [["Short 0.05 BTC", "+12.30 USD"], 0.05, 12.3, "USD"],
  [["SELL 1.50, 1 272.00 USD"], 1.5, 1272, "USD"],
  [["+3.100,00 € +2"], 2, 3100, "EUR"],
  [["PNL -23.80 € 2"], 2, -23.8, "EUR"],
  [["219.00 USD -150"], -150, 219, "USD"],
  [["-0.25 €45"], -0.25, 45, "EUR"],
  [["1 Gross: -15.00 USD"], 1, -15, "USD"],
  [["0.5 Net: -26.00 USD (-4.31%) -1 859 ticks"], 0.5, -26, "USD"],
  [["LONG 3 LONG 3 @ 100 P&L +45 USD"], 3, 45, "USD"],
])("%j", (cells, size, value, unit) => {
  expect(parseLabel(cells)).toMatchObject({ size: { value: size }, amount: { value, unit } });
});

test.each(PNL_UNITS)("what is written in %s is read in it", (unit) => {
  const amount = { value: -12.5, unit };
  expect(parseLabel(["2", formatPnlValue(-12.5, unit)])).toMatchObject({ amount });
  expect(parseLabel(["2", formatAmount(-12.5, unit)])).toMatchObject({ amount });
});

test("a comma parts a level's name from an amount with blanks", () => {
  const label = parseLabel(["TP, 25 810.00 USD"]);
  expect(label).toMatchObject({ amount: { value: 25_810, text: "25 810.00 USD" } });
  expect(label).not.toHaveProperty("size");
});

test("the line's price and the broker's name of the instrument are no size", () => {
  const chart = { symbol: "MNQ1!", isPrice: (value: number) => Math.abs(value - 21_450) < 1 };
  expect(parseLabel(["2 MNQH6", "21,450.25", "+$5.00"], chart)).toMatchObject({ size: { value: 2 } });
  expect(parseLabel(["21,450.25", "+$5.00"], chart)).not.toHaveProperty("size");
});

test("a legend that names several prices tells no position at the last one", () => {
  const chart = { isPrice: (value: number) => value === 194.82 };
  expect(parseLabel(["194.82 194.82 194.82 194.82 +0.02 (+0.01%)"], chart)).toBeTypeOf("string");
});

test("a number behind its side is the size where the axis shows that it is no price", () => {
  const cells = ["Long 1,200", "8 064.00 $"];
  const label = parseLabel(cells, { isPrice: (value) => value === 496 });
  expect(label).toMatchObject({ size: { value: 1200 }, amount: { value: 8064, unit: "USD" } });
  expect(parseLabel(cells, { isPrice: (value) => value === 1200 })).not.toHaveProperty("size.value", 1200);
  expect(parseLabel(cells)).toBeTypeOf("string");
});

test.each([
  [["P&L +529"]],
  [["+1$0", "-5 points"]],
  [["Alert 2", "+1.5%"]],
  [["1", "2", "+5.00 USD"]],
  [["1.000", "+40 ticks"]],
  [["0.618 (21,450.25)"]],
  [["($60.00", "2"]],
  [["2", "?5.00 USD"]],
  [["-11 P/L: +8,72 USD 133.72"]],
  [["2 125,00 USD", "5001,25"]],
  [["-1 627,50", "+€285,00"]],
  [["2.75", "£", "4"]],
])("%j is no label", (cells) => {
  expect(parseLabel(cells)).toBeTypeOf("string");
});

test.each([
  ["SELL 1, -$1,204.69", false],
  ["SELL 1, -$1,204.6", true],
  ["SELL 1, -$1,204", true],
  ["SELL 1, +€1.20", true],
])("whether %s may go on behind what stands beside it: %s", (text, isCut) => {
  expect(mayBeCutShort(text, { before: false, after: true })).toBe(isCut);
});
