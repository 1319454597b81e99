import { expect, test } from "vitest";
import { classifyInstrument, levelPnl, toClipLevelsInstrument } from "./instruments.ts";

test.each([
  ["es1!", "futures", "ES · E-mini S&P 500 · 0.25 tick = $12.50", 50],
  [" CME_MINI:ES1! ", "futures", "ES · E-mini S&P 500 · 0.25 tick = $12.50", 50],
  ["A:B:ES1!", "futures", "ES · E-mini S&P 500 · 0.25 tick = $12.50", 50],
  ["MESZ2024", "futures", "MES · Micro E-mini S&P 500 · 0.25 tick = $1.25", 5],
  ["M2K1!", "futures", "M2K · Micro E-mini Russell 2000 · 0.1 tick = $0.50", 5],
  ["6JH5", "futures", "6J · Japanese Yen · 0.0000005 tick = $6.25", 12_500_000],
  ["M6BZ4", "futures", "M6B · Micro British Pound · 0.0001 tick = $0.625", 6250],
  ["ZTZ24", "futures", "ZT · 2-Year T-Note · 0.00390625 tick = $7.8125", 2000],
  ["FDAX1!", "futures", "FDAX · DAX · 1 tick = €25.00", 25],
  ["XYZ1!", "futures-unknown", "XYZ · contract not in Velmora's table", undefined],
  ["ES", "stock", "Stock · P&L per share", 1],
  ["EURUSD", "forex", "Forex · P&L per unit", 1],
  ["USDJPY", "forex", "Forex · JPY P&L is not supported", undefined],
  ["BTCUSDT.P", "crypto", "Crypto · P&L per coin", 1],
  ["EURUSDT", "stock", "Stock · P&L per share", 1],
])("%s is %s: %s", (symbol, kind, label, pointValue) => {
  const stored = toClipLevelsInstrument(classifyInstrument(symbol));
  expect(stored).toMatchObject({ kind, label });
  expect(stored.pointValue).toBe(pointValue);
});

test.each([
  ["ES1!", "long", 2, 5000, 5010, { value: 1000, unit: "USD" }],
  ["ES1!", "short", 2, 5000, 5010, { value: -1000, unit: "USD" }],
  ["AAPL", "long", 10, 100, 100.005, { value: 0.05, unit: "USD" }],
  ["ES1!", "long", 0, 5000, 5010, undefined],
  ["ES1!", "long", 2, undefined, 5010, undefined],
  ["USDJPY", "long", 2, 150, 151, undefined],
  ["XYZ1!", "long", 2, 1, 2, undefined],
] as const)(
  "%s %s %d from %s to %s makes %j",
  (symbol, direction, quantity, entryPrice, targetPrice, expected) => {
    const instrument = classifyInstrument(symbol);
    expect(levelPnl({ instrument, direction, quantity, entryPrice, targetPrice })).toEqual(expected);
  },
);
