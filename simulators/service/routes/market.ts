/*
 * Makes up price bars and searches the ticker catalogue, both for signed-in callers. Prices are
 * computed from the time alone by adding sine waves, then shifted and scaled to meet a recorded
 * trade's entry, so nothing is stored and the same request gives the same bars as long as the
 * recorded trade stays the same.
 */
import { z } from "zod";
import { type TickerSearchResults, tickerAssetClassSchema } from "#contract/account/tickers.ts";
import type { MarketBars } from "#contract/service/account.ts";
import { normalizeSymbol, parseFuturesSymbol } from "#model/instruments.ts";
import { CATALOGUE } from "../catalogue.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";

const MAX_WINDOW_MS = 6 * 60 * 60 * 1000;
const BAR_MS = { second: 1000, minute: 60_000 };
const DEFAULT_PRICE = 100;
/** The waves that make up a price: each one's share of it, and its length in seconds. */
const WAVES = [
  [0.0016, 611],
  [0.0009, 137],
  [0.0004, 31],
  [0.0002, 7.3],
] as const;

/**
 * After parsing, from and to are epoch milliseconds, which the range check and the bar loop
 * calculate with.
 */
const time = z.iso.datetime().transform(Date.parse);
const barsQuerySchema = z
  .object({ symbol: z.string().min(1), from: time, to: time, timespan: z.enum(["second", "minute"]) })
  .refine(({ from, to }) => from < to && to - from <= MAX_WINDOW_MS, {
    path: ["to"],
    message: "must lie within six hours after from",
  });
const searchSchema = z.object({
  asset_class: tickerAssetClassSchema,
  q: z.string().max(32).default(""),
  limit: z.coerce.number().int().min(1).max(25).default(25),
});

/** Made-up price bars and the ticker catalogue. */
export function marketRoutes({ api, state }: Servers): void {
  api.get("/v1/market/bars", (request): MarketBars => {
    state.activeCaller(request);
    const { symbol, from, to, timespan } = parse(barsQuerySchema, request.query);
    // A futures contract is listed under its root, so either name may match.
    const names = [normalizeSymbol(symbol), parseFuturesSymbol(symbol)?.root];
    const listed = CATALOGUE.find(({ ticker }) => names.includes(ticker));
    if (!listed) throw new Refusal(404, "symbol_unsupported", `No ticker stands for ${symbol}.`);

    // The price passes through the entry of the trade that the service was told of, so that bars and clip agree.
    const trade = state.activity.findLast(
      ({ trade }) => trade.ticker === symbol && Date.parse(String(trade.started_at)) <= to,
    )?.trade;
    // A missing, zero or non-numeric entry falls back to 100.
    const entry = Number(trade?.entry) || DEFAULT_PRICE;
    // Subtracting this swing makes the factor exactly 1 when the trade started, so the price there
    // is the entry, rounded to cents. Without a trade, the price at from is 100.
    const entrySwing = swingAt(trade ? Date.parse(String(trade.started_at)) : from);
    const priceAt = (moment: number) => Math.round(entry * (1 + swingAt(moment) - entrySwing) * 100) / 100;

    const length = BAR_MS[timespan];
    const bars = [];
    // Starts at the bar that contains from: 90,000 with minute bars begins at 60,000. The last bar
    // may end after to.
    for (let t = from - (from % length); t < to; t += length) {
      // A bar closes at the moment the next one opens, so the two prices are equal and the bars
      // join without gaps. High and low come from these three samples.
      const [o, middle, c] = [priceAt(t), priceAt(t + length / 2), priceAt(t + length)];
      bars.push({ t, o, h: Math.max(o, middle, c), l: Math.min(o, middle, c), c });
    }
    return { symbol, ticker: listed.ticker, timespan, kind: listed.market, bars };
  });

  api.get("/v1/tickers/search", (request): TickerSearchResults => {
    state.activeCaller(request);
    const { asset_class, q, limit } = parse(searchSchema, request.query);
    const wanted = q.trim().toUpperCase();
    const ofClass = CATALOGUE.filter((ticker) => ticker.asset_class === asset_class);
    // A Set keeps the order of insertion and drops repeats, so symbols that begin with the query
    // come ahead of other matches. An empty query matches the whole asset class.
    const found = new Set([
      ...ofClass.filter(({ symbol }) => symbol.startsWith(wanted)),
      ...ofClass.filter(({ symbol, name }) => `${symbol} ${name}`.toUpperCase().includes(wanted)),
    ]);
    return { asset_class, query: q, tickers: [...found].slice(0, limit) };
  });
}

/**
 * The shares add up to 0.0031, so the swing stays within 0.31% either way.
 */
const swingAt = (epochMs: number): number =>
  WAVES.reduce(
    (sum, [share, seconds]) => sum + share * Math.sin((epochMs / 1000 / seconds) * 2 * Math.PI),
    0,
  );
