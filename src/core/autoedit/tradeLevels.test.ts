/*
 * Checks how a trade's protective levels turn into prices, and which of them can be measured
 * against its P&L readings. The table lays its own facts over one shared futures trade and takes
 * the entry price from generated bars, so the expected prices follow from that entry. The last
 * test passes the same stop through both exported functions, since a stop in profit must vanish
 * from each.
 */
import { expect, test } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import type { ProtectiveLevel } from "#model/clip.ts";
import { profitLevelsAt, resolveTradeLevels, type TradeLevelsClip } from "./tradeLevels.ts";

/**
 * Opened 100 seconds after the epoch, which is the time that the bars below are arranged around.
 * Two contracts at 50 dollars a point make one point worth 100 dollars, so 500 USD is a distance
 * of 5.
 */
const trade: TradeLevelsClip = {
  symbol: "ES1!",
  side: "long",
  quantity: 2,
  openedAt: "1970-01-01T00:01:40.000Z",
};
/**
 * Only the third bar can give the entry: the one at 99 s starts before the opening, and the one at
 * 100 s has no finite close.
 */
const barsAt = (price: number) =>
  [
    [99, 1],
    [100, Number.NaN],
    [101, price],
  ].map(([second, c]) => ({ t: second! * 1000, o: c!, h: c!, l: c!, c: c! }));
const level = (value: number, unit: ProtectiveLevel["unit"]): ProtectiveLevel => ({ value, unit });

// The sign of an amount means profit or loss, not up or down. A short entered at 100 with a stop
// of -20 points therefore has its stop at 120.
test.each<[string, Partial<TradeLevelsClip>, number, ReturnType<typeof resolveTradeLevels>]>([
  [
    "money by the contract's point value",
    { takeProfit: level(500, "USD"), stopLoss: level(-250, "USD") },
    100,
    { entryPrice: 100, takeProfitPrice: 105, stopLossPrice: 97.5 },
  ],
  [
    "a short trade's levels the other way round",
    { side: "short", takeProfit: level(500, "USD"), stopLoss: level(-20, "POINTS") },
    100,
    { entryPrice: 100, takeProfitPrice: 95, stopLossPrice: 120 },
  ],
  ["ticks of a contract", { takeProfit: level(40, "TICKS") }, 100, { entryPrice: 100, takeProfitPrice: 110 }],
  ["no ticks of a share", { symbol: "AAPL", takeProfit: level(40, "TICKS") }, 100, { entryPrice: 100 }],
  ["percent", { takeProfit: level(2, "PERCENT") }, 100, { entryPrice: 100, takeProfitPrice: 102 }],
  [
    "pips",
    { symbol: "USDJPY", takeProfit: level(25, "PIPS") },
    150,
    { entryPrice: 150, takeProfitPrice: 150.25 },
  ],
  [
    "no price for money without a size",
    { quantity: 0, takeProfit: level(500, "USD"), stopLoss: level(-1, "POINTS") },
    100,
    { entryPrice: 100, stopLossPrice: 99 },
  ],
  [
    "typed prices before amounts",
    {
      levels: { source: "manual", entryPrice: 200, takeProfitPrice: 300 },
      takeProfit: level(1, "POINTS"),
      stopLoss: level(-1, "POINTS"),
    },
    100,
    { entryPrice: 200, takeProfitPrice: 300, stopLossPrice: 199 },
  ],
])("%s", (_, facts, price, expected) => {
  expect(resolveTradeLevels({ ...trade, ...facts }, barsAt(price))).toEqual(expected);
});

test("without bars only typed prices are known", () => {
  // An amount is a distance from the entry. With neither bars nor a typed entry there is nothing
  // to add it to, so no key is returned.
  expect(resolveTradeLevels({ ...trade, takeProfit: level(1, "POINTS") })).toEqual({});
});

test.each([
  ["in another unit than the P&L readings", level(40, "TICKS"), level(-250, "USD"), { stopLoss: -250 }],
  ["that was trailed into profit", level(900, "USD"), level(200, "USD"), { takeProfit: 900 }],
])("a level %s is not measured against", (_, takeProfit, stopLoss, amounts) => {
  const clip = rawClip({
    id: "a",
    takeProfit,
    stopLoss,
    pnlTimeline: [{ atSeconds: 9, pnl: 1, unit: "USD" }],
  });
  expect(profitLevelsAt(clip, 9)).toEqual(amounts);
  const bars = barsAt(100);
  // `toEqual` would accept a key that holds undefined, so `in` checks that the key itself is
  // absent for the stop at +200.
  expect("stopLossPrice" in resolveTradeLevels({ ...trade, stopLoss }, bars)).toBe(stopLoss.value < 0);
});
