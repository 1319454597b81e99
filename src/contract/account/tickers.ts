import { z } from "zod";

/** One page of the service's instrument catalogue, passed on as it came. */

export const tickerAssetClassSchema = z.enum(["equity", "future", "crypto", "forex"]);
export type TickerAssetClass = z.infer<typeof tickerAssetClassSchema>;

const short = z.string().max(64);
const dispensable = short.optional().catch(undefined);

export const tickerSchema = z.object({
  ticker: short.min(1),
  symbol: z.string().max(200).catch(""),
  /** Empty for some futures contracts. */
  name: z.string().max(400).catch(""),
  asset_class: tickerAssetClassSchema,
  market: short.catch(""),
  exchange: short.catch(""),
  locale: dispensable,
  currency_symbol: dispensable,
  base_currency_symbol: dispensable,
});
export type Ticker = z.infer<typeof tickerSchema>;

export const tickerSearchResultsSchema = z.object({
  asset_class: tickerAssetClassSchema,
  /** The query that the service answered. */
  query: short,
  tickers: z.array(tickerSchema),
});
export type TickerSearchResults = z.infer<typeof tickerSearchResultsSchema>;
