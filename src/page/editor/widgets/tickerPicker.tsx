import { Check, Pencil, TriangleAlert } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { clipName, knownTicker } from "#model/trades.ts";
import { errorMessage, isSignedIn, useAccountStore, useVelmoraStore } from "../../store/index.ts";
import { Badge, Button, classes, Input, PillTabs, Popover, Spinner, tabPanelProps } from "../../ui/index.ts";
import {
  defaultAssetClassFor,
  enterTarget,
  marketChip,
  moveActive,
  normalizeSymbolInput,
  rowLabel,
  tickerRows,
} from "./tickerRows.ts";
import { useTickerSearch } from "./useTickerSearch.ts";
import "./tickerPicker.css";

const PREFIX = "ce-ticker";
const TICKER_SEARCH_MAX_QUERY = 32;
const HINT_MS = 6000;

const ASSET_TABS = [
  { id: "future", label: "Futures" },
  { id: "equity", label: "Stocks" },
  { id: "crypto", label: "Crypto" },
  { id: "forex", label: "Forex" },
] as const;

const CLOUD_HINTS = {
  updated: { text: "Cloud copy updated", warns: false },
  failed: { text: "Saved here; cloud update failed — it will retry on the next sync", warns: true },
  "not-synced": undefined,
};

/** The clip's ticker as a button that opens the catalogue: the chart's reading can be wrong or missing. */
export function ClipTickerPicker({ clip }: { clip: ClipRecord }) {
  const symbol = knownTicker(clip);
  const [query, setQuery] = useState("");
  const [active, setActive] = useState(-1);
  const [saving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string>();
  const [hint, setHint] = useState<{ text: string; warns: boolean }>();
  useEffect(() => {
    const timer = hint && setTimeout(() => setHint(undefined), HINT_MS);
    return () => clearTimeout(timer);
  }, [hint]);

  const apply = async (chosen: string, close: () => void) => {
    if (saving) return;
    setSaving(true);
    setProblem(undefined);
    try {
      setHint(CLOUD_HINTS[await useVelmoraStore.getState().setClipSymbol(clip.id, chosen)]);
      setQuery("");
      setActive(-1);
      close();
    } catch (failure) {
      setProblem(errorMessage(failure, "Velmora could not change this clip's ticker."));
    }
    setSaving(false);
  };
  return (
    <div className="ce-ticker-picker">
      <Popover
        label="Change ticker"
        className="ce-ticker"
        trigger={(props) => (
          <Button
            {...props}
            variant="ghost"
            density="compact"
            tone="heading"
            onClick={() => {
              setHint(undefined);
              setProblem(undefined);
            }}
          >
            <span className="vl-visually-hidden">
              {symbol ? `Change ticker (currently ${symbol})` : "Set the ticker for this clip"}
            </span>
            <span className="vl-truncate" aria-hidden>
              {clip.merge ? clipName(clip) : symbol || EM_DASH}
            </span>
            <Pencil />
          </Button>
        )}
      >
        {(close) => (
          <TickerPanel {...{ symbol, query, setQuery, active, setActive, saving, problem, apply, close }} />
        )}
      </Popover>
      {hint && (
        <span
          role="status"
          className={classes("ce-status ce-ticker-hint", hint.warns && "ce-status--warning")}
        >
          {hint.warns ? <TriangleAlert /> : <Check />}
          {hint.text}
        </span>
      )}
    </div>
  );
}

interface TickerPanelProps {
  symbol: string;
  query: string;
  setQuery(query: string): void;
  /** The highlighted row, or -1. */
  active: number;
  setActive(index: number): void;
  saving: boolean;
  /** Why the last choice was refused. */
  problem: string | undefined;
  apply(symbol: string, close: () => void): void;
  close(): void;
}

function TickerPanel(props: TickerPanelProps) {
  const { symbol, query, setQuery, active, setActive, saving, problem, apply, close } = props;
  const [assetClass, setAssetClass] = useState(defaultAssetClassFor(symbol));
  const { status, results, error, retry } = useTickerSearch(assetClass, normalizeSymbolInput(query));
  const rows = tickerRows(query, results);
  const signedIn = useAccountStore((state) => isSignedIn(state.section));

  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // The popover is drawn before it is shown, and until then the field cannot take the focus.
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, []);

  const optionId = (index: number) => `${PREFIX}-option-${index}`;
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") {
      const row = enterTarget(rows, active, status === "searching");
      if (row) apply(row.symbol, close);
    } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      const next = moveActive(active, event.key === "ArrowDown" ? 1 : -1, rows.length);
      setActive(next);
      document.getElementById(optionId(next))?.scrollIntoView({ block: "nearest" });
    } else return;
    event.preventDefault();
  };
  const quietLine = {
    hint: "Type a ticker or name",
    searching: "Searching…",
    ready: results.length === 0 && `No matches in ${ASSET_TABS.find(({ id }) => id === assetClass)!.label}`,
    error: undefined,
  }[status];

  return (
    <>
      <PillTabs
        label="Instrument type"
        idPrefix={PREFIX}
        tabs={ASSET_TABS}
        active={assetClass}
        onSelect={(id) => {
          setAssetClass(id);
          setActive(-1);
        }}
      />
      <div {...tabPanelProps(PREFIX, assetClass, assetClass)}>
        <Input
          ref={field}
          id={`${PREFIX}-search`}
          role="combobox"
          aria-label="Search by ticker or name"
          aria-expanded={rows.length > 0}
          aria-controls={`${PREFIX}-listbox`}
          aria-activedescendant={rows[active] && optionId(active)}
          placeholder="Search by ticker or name"
          autoComplete="off"
          spellCheck={false}
          maxLength={TICKER_SEARCH_MAX_QUERY}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            setActive(-1);
          }}
          onKeyDown={onKeyDown}
        />
        <div id={`${PREFIX}-listbox`} role="listbox" aria-label="Tickers" hidden={rows.length === 0}>
          {rows.map(({ symbol, ticker }, index) => (
            <button
              key={optionId(index)}
              id={optionId(index)}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={index === active}
              disabled={saving}
              // The focus stays in the field: a row that took it would lose it once it is disabled.
              onMouseDown={(event) => event.preventDefault()}
              onPointerMove={() => setActive(index)}
              onClick={() => apply(symbol, close)}
            >
              {ticker ? (
                <>
                  <code>{symbol}</code>
                  <span className="vl-truncate">{rowLabel(ticker)}</span>
                  {marketChip(ticker) && <Badge>{marketChip(ticker)}</Badge>}
                </>
              ) : (
                `Use "${symbol}"`
              )}
            </button>
          ))}
        </div>
        {saving ? (
          <p className="ce-status">
            <Spinner /> Saving…
          </p>
        ) : problem || error ? (
          <p role="alert" className="ce-status ce-status--warning">
            <TriangleAlert /> {problem ?? error}
            {!problem && signedIn && (
              <Button
                size="small"
                onClick={() => {
                  retry();
                  // The button goes, and would take the focus with it.
                  field.current?.focus();
                }}
              >
                Retry
              </Button>
            )}
          </p>
        ) : (
          quietLine && <p className="ce-status">{quietLine}</p>
        )}
      </div>
      <button type="button" className="vl-visually-hidden" onClick={close}>
        Close ticker picker
      </button>
    </>
  );
}
