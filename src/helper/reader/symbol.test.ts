import { expect, test } from "vitest";
import { symbolInTitle } from "./symbol.ts";

test.each([
  ["NQ1! 21,450.25 ▲ +0.4% Unnamed - Google Chrome", "NQ1!"],
  ["(3) BINANCE:BTCUSDT.P 97,000 ▼ −1%", "BTCUSDT.P"],
  ["F 12.31 ▲ +0.2%", "F"],
  ["Chart - ES 03-26", "ES"],
  ["5012345: DEMO - EURUSD,H1", "EURUSD"],
  ["5012: FXCM - Demo Account - [US30.cash,M5]", "US30"],
  ["1234: XM - [EURUSDm,M15]", "EURUSD"],
  ["▲ 97000.5 | Trade BTCUSDT | Perpetual Contracts", "BTCUSDT"],
  ["97,012 | BTC | Exchange", "BTC"],
  ["97000.1 BTC/USD | Pro", "BTC/USD"],
  ["BTC-USDT-SWAP 97,000 | OKX", "BTC-USDT"],
  ["/ES - Charts", "ES"],
  ["ESH26-CME[M]  5 Min  #1", "ESH26"],
  ["AAPL@SMART 5 min candles", "AAPL"],
  ["AAPL - Google Chrome", "AAPL"],
  ["IC Markets Trader 5.0.40", undefined],
  ["DU1234567 Simulated Trading", undefined],
  ["OBS 30.1.2 - Profile: Untitled", undefined],
  ["A chart of mine", undefined],
  ["TradingView", undefined],
])("the window %s shows %s", (title, symbol) => {
  expect(symbolInTitle(title)).toBe(symbol);
});
