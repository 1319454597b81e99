import { createRequire } from "node:module";
import { createCanvas, GlobalFonts } from "@napi-rs/canvas";
import { expect, test } from "vitest";
import { Surface } from "../picture/surface.ts";
import { findPhrases } from "../text/phrases.ts";
import { recognize } from "../text/recognize.ts";
import { TextReader } from "../text/textReader.ts";
import { symbolInLegend, symbolInTitle } from "./symbol.ts";

GlobalFonts.registerFromPath(
  createRequire(import.meta.url).resolve("@fontsource-variable/inter/files/inter-latin-wght-normal.woff2"),
  "Inter",
);

test.each([
  ["NQ1! 21,450.25 ▲ +0.4% Unnamed - Google Chrome", "NQ1!"],
  ["(3) BINANCE:BTCUSDT.P 97,000 ▼ −1%", "BTCUSDT.P"],
  ["F 12.31 ▲ +0.2%", "F"],
  ["AAPL 226 +1.04% SPY & ES1!", "AAPL"],
  ["AAPL 228 (−0.1%) | MSFT 418.5 (+0.1%)", "AAPL"],
  ["ASML 1\u202f012,50 ▲ +0,2% NQ1!", "ASML"],
  ["Chart - ES 03-26", "ESH6"],
  ["M2K JUN27 2,512.30", "M2KM7"],
  ["5012345: DEMO - EURUSD,H1", "EURUSD"],
  ["5012: FXCM - Demo Account - [US30.cash,M5]", "US30"],
  ["1234: XM - [EURUSDm,M15]", "EURUSD"],
  ["▲ 97000.5 | Trade BTCUSDT | Perpetual Contracts", "BTCUSDT"],
  ["97,012 | BTC | Exchange", "BTC"],
  ["97000.1 BTC/USD | Pro", "BTCUSD"],
  ["BTC-USDT-SWAP 97,000 | OKX", "BTCUSDT"],
  ["UK100, 15m - WebTrader", "UK100"],
  ["GER40 m15 - Demo workspace", "GER40"],
  ["/ES - Charts", "ES"],
  ["ESH26-CME[M]  5 Min  #1", "ESH26"],
  ["AAPL@SMART 5 min candles", "AAPL"],
  ["AAPL - Google Chrome", "AAPL"],
  ["SPY - Charts - Main", "SPY"],
  ["NVDA 5m - Workspace", "NVDA"],
  ["SHEL (15 Minute) - Chart 1", "SHEL"],
  ["Airbus (AIR) - 5 minutes", "AIR"],
  ["Mini-DAX Mar 27 (FDXM0327) - 5 minutes", "FDXMH7"],
  ["CAC 40 Jan 27 (FCE0127) - 5 minutes", "FCEF7"],
  ["US 30 Cash | Spread Betting", undefined],
  ["CAC 40 +0.4% | Spread Betting", undefined],
  ["IC Markets Trader 5.0.40", undefined],
  ["DU1234567 Simulated Trading", undefined],
  ["OBS 30.1.2 - Profile: Untitled", undefined],
  ["A chart of mine", undefined],
  ["TradingView", undefined],
])("the window %s shows %s", (title, symbol) => {
  expect(symbolInTitle(title)).toBe(symbol);
});

/**
 * The symbol of a legend with these lines, behind whose third letter stands a stroke of this colour and width. A line
 * that begins with "# " is a heading, a word in brackets stands in a field, and what follows " | " further to the right.
 */
function legendOf(lines: string[], colour = "#000", stroke = 0, narrowness = 1): string | undefined {
  const [width, height] = [1200, 600];
  const canvas = createCanvas(width, height);
  const pen = canvas.getContext("2d");
  pen.font = "16px Inter";
  pen.fillRect(0, 0, width, height);
  pen.fillStyle = colour;
  pen.fillRect(Math.round(12 + pen.measureText(lines[0]!.slice(0, 2)).width + 4), 0, stroke, 70);
  pen.fillStyle = pen.strokeStyle = "#fff";
  pen.scale(1 / narrowness, 1);
  for (const [index, line] of lines.entries()) {
    pen.font = line.startsWith("# ") ? "24px Inter" : "16px Inter";
    const [, field, text = line.replace("# ", "")] = /^\[(.*)\](.*)/.exec(line) ?? [];
    for (const [column, part] of text.split(" | ").entries())
      pen.fillText(part, column * 250 + (field ? 110 : 12), 24 + index * 22);
    if (!field) continue;
    pen.fillText(field, 22, 24 + index * 22);
    pen.strokeRect(12.5, 4.5 + index * 22, 80, 28);
  }
  const surface = new Surface({ width, height, pixels: canvas.data() });
  return symbolInLegend(surface, findPhrases(surface), new TextReader(recognize))?.text;
}

test.each([
  [["CL1! · 5 · NYMEX"], "CL1!"],
  [["NVDA, 5m", "KAMA 10"], "NVDA"],
  [["Gold Spot · 5 · OANDA"], undefined],
  [["Apple Inc.", "KAMA 10"], undefined],
  [["AAPL"], "AAPL"],
  [["AMD", "", "", "NVDA"], undefined],
  [["# SAP", "SAP SE"], "SAP"],
  [["MES 03-27 (2 Minute)"], "MESH7"],
  [["XRP/USD 1.8731", "", "", "XRPUSD O1.8769"], "XRPUSD"],
  [["US 500 · 10 min"], "US500"],
  [["XAUUSD,M15 4303.60", "", "", "EURUSD 1.1782"], "XAUUSD"],
  [["CNBC", "", "", "MNQH26 · 1h"], "MNQH26"],
  [["SPY 5 D 5m", "", "", "SPDR S&P 500"], "SPY"],
  [["#2 CLG7  5 Min   Crude Oil Feb27"], "CLG7"],
  [["Airbus (AIR)  5 minutes"], "AIR"],
  [["Euro-Bund Mar 27 (FGBL0327)  5 minutes"], "FGBLH7"],
  [["CAC 40 Jan 27", "", "", "CAC 40 Jan 27 (FCE0127)  5 minutes"], "FCEF7"],
  [["US Tech 100 Cash  5 min"], undefined],
  [
    ["Symbol | AAPL · 5 · NASDAQ  O228.21 H228.39", "XAUUSD 2650.50", "ETHUSD 3420.00", "NQ1! 21450.00"],
    "AAPL",
  ],
  [["TRADER PRO", "", "XAUUSD"], "XAUUSD"],
  [["[PLTR]PALANTIR TECH 183.68"], "PLTR"],
])("the legend %j shows %s", (lines, symbol) => {
  expect(legendOf(lines)).toBe(symbol);
});

test("a grid line does not cut a symbol short, and neither does a candle", () => {
  expect(legendOf(["BTCUSDT, 5m"], "#303030", 1)).toBe("BTCUSDT");
  expect(legendOf(["BTCUSDT, 5m"], "#26a69a", 7)).toBeOneOf(["BTCUSDT", undefined]);
});

test("the words of a narrow face stand close together", () => {
  expect(legendOf(["TSLA 15m NASDAQ O341.86 H342.14 L341.72 C342.00"], "#000", 0, 1.5)).toBe("TSLA");
});
