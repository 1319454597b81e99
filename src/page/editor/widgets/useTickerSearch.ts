import { useEffect, useState } from "react";
import type { Ticker, TickerAssetClass } from "#contract/account/tickers.ts";
import { errorMessage, useAccountStore } from "../../store/index.ts";

const TICKER_SEARCH_DEBOUNCE_MS = 200;
const TICKER_SEARCH_LIMIT = 20;

interface TickerSearchState {
  status: "hint" | "searching" | "ready" | "error";
  results: Ticker[];
  error?: string;
}

/** Searches once the typing pauses; only the newest search is answered. */
export function useTickerSearch(assetClass: TickerAssetClass, q: string) {
  const [state, setState] = useState<TickerSearchState>({ status: "hint", results: [] });
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt searches again
  useEffect(() => {
    setState(({ results }) => (q ? { status: "searching", results } : { status: "hint", results: [] }));
    if (!q) return;
    let current = true;
    const timer = setTimeout(async () => {
      const { searchTickers } = useAccountStore.getState();
      const found = await searchTickers({ asset_class: assetClass, q, limit: TICKER_SEARCH_LIMIT }).then(
        (results): TickerSearchState => ({ status: "ready", results }),
        (failure): TickerSearchState => ({
          status: "error",
          results: [],
          error: errorMessage(failure, "Velmora could not search the ticker catalogue."),
        }),
      );
      if (current) setState(found);
    }, TICKER_SEARCH_DEBOUNCE_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [assetClass, q, attempt]);
  return { ...state, retry: () => setAttempt(attempt + 1) };
}
