import type { Ticker, TickerAssetClass } from "#contract/account/tickers.ts";
import { CLIP_SYMBOL_PATTERN } from "#contract/requests.ts";
import { findFuturesContract } from "#model/futuresContracts.ts";
import { classifyInstrument, normalizeSymbol, parseFuturesSymbol } from "#model/instruments.ts";

/** The rows of the ticker picker, and which of them a key means. */

export interface TickerRow {
  /** What the clip gets. */
  symbol: string;
  /** Absent on the row that takes the typed text as it is. */
  ticker?: Ticker;
}

export const normalizeSymbolInput = (text: string): string => text.trim().toUpperCase();

export function defaultAssetClassFor(symbol: string): TickerAssetClass {
  if (!symbol.trim()) return "future";
  const { kind } = classifyInstrument(symbol);
  if (kind === "forex" || kind === "crypto") return kind;
  // A future's symbol without its month, such as ES, reads like a stock.
  return kind === "stock" && !findFuturesContract(normalizeSymbol(symbol)) ? "equity" : "future";
}

/** A futures root such as ES stands for its continuous front contract, ES1!. */
function appliedSymbolFor(ticker: Ticker): string {
  const bare = normalizeSymbolInput(ticker.ticker);
  return ticker.asset_class === "future" && bare && !parseFuturesSymbol(bare) ? `${bare}1!` : bare;
}

export function tickerRows(query: string, results: readonly Ticker[]): TickerRow[] {
  const typed = normalizeSymbolInput(query);
  const rows = results.map((ticker) => ({ symbol: appliedSymbolFor(ticker), ticker }));
  const listed = rows.some(({ symbol, ticker }) =>
    [symbol, normalizeSymbolInput(ticker.ticker)].includes(typed),
  );
  return listed || !CLIP_SYMBOL_PATTERN.test(typed) ? rows : [...rows, { symbol: typed }];
}

export const rowLabel = ({ name, exchange, market }: Ticker): string =>
  name.trim() || exchange.trim() || market.trim();

export const marketChip = ({ exchange, market }: Ticker): string =>
  [exchange.trim(), market.trim()].filter(Boolean).join(" · ");

/** Wraps around; -1 is no row. */
export function moveActive(index: number, delta: 1 | -1, length: number): number {
  if (length === 0) return -1;
  if (index < 0 || index >= length) return delta > 0 ? 0 : length - 1;
  return (index + delta + length) % length;
}

/** While a search is under way the first row is that of an older query. */
export const enterTarget = (rows: TickerRow[], active: number, searching: boolean): TickerRow | undefined =>
  active >= 0 || searching ? rows[active] : rows[0];
