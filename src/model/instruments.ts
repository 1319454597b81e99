import type { ClipRecord, Side, StoredInstrument } from "./clip.ts";
import { type FuturesContract, findFuturesContract, pointValue } from "./futuresContracts.ts";
import { CURRENCIES, type Currency, isMoney } from "./pnlUnits.ts";
import { NO_SYMBOL } from "./trade.ts";

/** What a ticker symbol stands for, and what a price distance in it is worth. */

/** A kind without a currency has no money value that could be stated. */
export type Instrument = { symbol: string } & (
  | {
      kind: "futures";
      root: string;
      contract: FuturesContract;
      pointValue: number;
      currency: Currency;
    }
  | { kind: "futures-unknown"; root: string }
  | { kind: "forex"; pointValue: 1; currency?: Currency }
  | { kind: "crypto" | "stock"; pointValue: 1; currency: "USD" }
);

/** An instrument as a clip's levels store it. */
export type ClipLevelsInstrument = StoredInstrument;

const EXCHANGE_PREFIX = /^[A-Z0-9_]+:/;
/** A continuous contract ("ES1!") or a dated one ("ESZ4", "ESZ2024"). */
const FUTURES_SHAPE = /^([A-Z0-9]{1,4}?)(?:\d!|[FGHJKMNQUVXZ]\d{1,4})$/;
const CRYPTO_SHAPE = /^([A-Z]{2,6})(?:USDT|USDC|BUSD|USDP|TUSD|DAI|PERP|USD)(?:\.P)?$/;

const FIAT: ReadonlySet<string> = new Set(
  "USD EUR GBP JPY AUD CAD CHF NZD MXN SEK NOK ZAR HKD SGD CNH".split(" "),
);

export const normalizeSymbol = (symbol: string): string =>
  symbol.trim().toUpperCase().replace(EXCHANGE_PREFIX, "");

export function parseFuturesSymbol(symbol: string): { root: string } | undefined {
  const root = FUTURES_SHAPE.exec(normalizeSymbol(symbol))?.[1];
  return root === undefined ? undefined : { root };
}

export function classifyInstrument(text: string): Instrument {
  const symbol = normalizeSymbol(text);
  if (symbol === NO_SYMBOL) return { kind: "futures-unknown", symbol, root: "" };
  const futures = parseFuturesSymbol(symbol);
  if (futures) {
    const { root } = futures;
    const contract = findFuturesContract(root);
    if (!contract) return { kind: "futures-unknown", symbol, root };
    const { currency } = contract;
    return { kind: "futures", symbol, root, contract, pointValue: pointValue(contract), currency };
  }
  const [base, quote] = [symbol.slice(0, 3), symbol.slice(3)];
  if (FIAT.has(base) && FIAT.has(quote))
    return { kind: "forex", symbol, pointValue: 1, ...(isMoney(quote) && { currency: quote }) };
  const coin = CRYPTO_SHAPE.exec(symbol)?.[1];
  const kind = coin !== undefined && !FIAT.has(coin) ? "crypto" : "stock";
  return { kind, symbol, pointValue: 1, currency: "USD" };
}

/** One line for the trader; for an instrument without a money value it says why. */
export function describeInstrument(instrument: Instrument): string {
  switch (instrument.kind) {
    case "futures": {
      const { root, contract, currency } = instrument;
      const tick = `${formatTickSize(contract.tickSize)} tick`;
      return `${root} · ${contract.name} · ${tick} = ${CURRENCIES[currency].sign}${formatTickValue(contract.tickValue)}`;
    }
    case "futures-unknown":
      return instrument.root
        ? `${instrument.root} · contract not in Velmora's table`
        : "The ticker was not read, so prices have no money value";
    case "crypto":
      return "Crypto · P&L per coin";
    case "forex":
      return instrument.currency
        ? "Forex · P&L per unit"
        : `Forex · ${instrument.symbol.slice(-3)} P&L is not supported`;
    case "stock":
      return "Stock · P&L per share";
  }
}

export function toClipLevelsInstrument(instrument: Instrument): ClipLevelsInstrument {
  const { kind } = instrument;
  const label = describeInstrument(instrument);
  if (kind === "futures-unknown") return { kind, root: instrument.root, label };
  const { pointValue, currency } = instrument;
  if (!currency) return { kind, label };
  if (kind !== "futures") return { kind, label, pointValue, currency };
  const { root, contract } = instrument;
  return { kind, root, label, pointValue, currency, tickSize: contract.tickSize };
}

/** Levels that were priced against the old contract must not keep its point value. */
export const renamedTo = (symbol: string, { levels }: Pick<ClipRecord, "levels">) => ({
  symbol,
  levels: levels && { ...levels, instrument: toClipLevelsInstrument(classifyInstrument(symbol)) },
});

export interface LevelPnlInput {
  instrument: Instrument;
  direction: Side;
  quantity: number;
  entryPrice?: number;
  targetPrice?: number;
}

/** What the trade makes when the price reaches the target; nothing where no money value can be stated. */
export function levelPnl(input: LevelPnlInput): { value: number; unit: Currency } | undefined {
  const { instrument, ...position } = input;
  if (instrument.kind === "futures-unknown" || !instrument.currency) return undefined;
  const value = moneyAtTarget({ ...position, pointValue: instrument.pointValue });
  return value === undefined ? undefined : { value, unit: instrument.currency };
}

/** The same for a position whose point value is known, in the instrument's currency. */
export function moneyAtTarget({
  direction,
  quantity,
  pointValue,
  entryPrice = Number.NaN,
  targetPrice = Number.NaN,
}: Omit<LevelPnlInput, "instrument"> & { pointValue: number }): number | undefined {
  const distance = (targetPrice - entryPrice) * (direction === "long" ? 1 : -1);
  if (!Number.isFinite(distance) || !Number.isFinite(quantity) || quantity <= 0) return undefined;
  return round2(distance * quantity * pointValue);
}

/** To the cent, never a negative zero. */
const round2 = (value: number): number => Math.round(value * 100) / 100 + 0;

const formatTickSize = (tickSize: number): string =>
  Number.isInteger(tickSize) ? String(tickSize) : tickSize.toFixed(10).replace(/0+$/, "");

const formatTickValue = (tickValue: number): string => tickValue.toFixed(4).replace(/0{1,2}$/, "");
