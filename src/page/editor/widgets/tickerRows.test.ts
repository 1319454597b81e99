import { expect, test } from "vitest";
import type { Ticker } from "#contract/account/tickers.ts";
import { defaultAssetClassFor, enterTarget, tickerRows } from "./tickerRows.ts";

test.each([
  ["", "future"],
  ["NQ", "future"],
  ["EURUSD", "forex"],
  ["BTCUSDT", "crypto"],
  ["NASDAQ:AAPL", "equity"],
])("a clip of '%s' opens on %s", (symbol, assetClass) => {
  expect(defaultAssetClassFor(symbol)).toBe(assetClass);
});

const future = (ticker: string) => ({ ticker, asset_class: "future" }) as Ticker;

test.each([
  ["es", [future("ES"), future("ESZ4")], ["ES1!", "ESZ4"]],
  ["es1!", [future("ES")], ["ES1!"]],
  ["mesz5 ", [future("MES")], ["MES1!", "MESZ5"]],
  ["BTC USD", [], []],
])("the rows for '%s'", (query, results, symbols) => {
  expect(tickerRows(query, results).map(({ symbol }) => symbol)).toEqual(symbols);
});

test("Enter never takes the first row of an older search", () => {
  const rows = tickerRows("nq", [future("ES")]);
  expect(enterTarget(rows, -1, true)).toBeUndefined();
  expect(enterTarget(rows, 1, true)?.symbol).toBe("NQ");
  expect(enterTarget(rows, -1, false)?.symbol).toBe("ES1!");
});
