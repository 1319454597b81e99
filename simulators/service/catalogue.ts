import type { Ticker, TickerAssetClass } from "#contract/account/tickers.ts";
import { FUTURES_CONTRACTS } from "#model/futuresContracts.ts";

const listed = (
  asset_class: TickerAssetClass,
  market: string,
  exchange: string,
  names: Record<string, string>,
): Ticker[] =>
  Object.entries(names).map(([symbol, name]) => ({
    ticker: symbol,
    symbol,
    name,
    asset_class,
    market,
    exchange,
  }));

/** The instruments that the service has prices for. */
export const CATALOGUE: readonly Ticker[] = [
  ...FUTURES_CONTRACTS.flatMap(({ root, name, exchange }) =>
    listed("future", "futures", exchange, { [root]: name }),
  ),
  ...listed("equity", "stocks", "NASDAQ", {
    AAPL: "Apple",
    AMD: "Advanced Micro Devices",
    AMZN: "Amazon",
    GOOGL: "Alphabet",
    META: "Meta Platforms",
    MSFT: "Microsoft",
    NVDA: "Nvidia",
    QQQ: "Nasdaq-100 fund",
    TSLA: "Tesla",
  }),
  ...listed("equity", "stocks", "NYSE", { JPM: "JPMorgan Chase", SPY: "S&P 500 fund", XOM: "Exxon Mobil" }),
  ...listed("crypto", "crypto", "", {
    BTCUSD: "Bitcoin / US dollar",
    ETHUSD: "Ether / US dollar",
    SOLUSD: "Solana / US dollar",
    XRPUSD: "XRP / US dollar",
  }),
  ...listed("forex", "fx", "", {
    AUDUSD: "Australian dollar / US dollar",
    EURUSD: "Euro / US dollar",
    GBPUSD: "Pound / US dollar",
    USDJPY: "US dollar / yen",
  }),
];
