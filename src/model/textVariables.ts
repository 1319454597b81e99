import type { ClipRecord, PnlSample } from "./clip.ts";
import { roundSeconds } from "./editing/outputTime.ts";
import { inReadingOrder, setApart } from "./readingOrder.ts";
import { EM_DASH, formatNumberPlain, formatPnlValue, formatShortTimecode } from "./tradeFigures.ts";

/** The variables that captions may hold in braces, such as {symbol}, and what they stand for at a moment of the clip. */

const TEXT_VARIABLES = ["symbol", "upnl", "side", "quantity", "pnl", "tp", "sl", "elapsed"] as const;
export type TextVariable = (typeof TEXT_VARIABLES)[number];
export const TIME_VARYING_TEXT_VARIABLES: ReadonlySet<string> = new Set(["upnl", "elapsed"]);

export type ClipFacts = Partial<
  Pick<
    ClipRecord,
    | "symbol"
    | "side"
    | "quantity"
    | "pnl"
    | "pnlUnit"
    | "pnlTimeline"
    | "takeProfit"
    | "stopLoss"
    | "markers"
    | "merge"
  >
>;

const VARIABLE_PATTERN = /\{([A-Za-z]+)\}/g;
const SAMPLE_EPSILON = 1e-6;

export const isTextVariable = (name: string): boolean =>
  (TEXT_VARIABLES as readonly string[]).includes(name.toLowerCase());

function listTextVariables(content: unknown): TextVariable[] {
  if (typeof content !== "string") return [];
  const names = [...content.matchAll(VARIABLE_PATTERN)].map((match) => match[1]!.toLowerCase());
  return [...new Set(names.filter(isTextVariable))] as TextVariable[];
}

export const hasTimeVaryingVariable = (content: unknown): boolean =>
  listTextVariables(content).some((name) => TIME_VARYING_TEXT_VARIABLES.has(name));

export function resolveTextTemplate(
  content: unknown,
  clip: ClipFacts | undefined,
  sourceSeconds: number,
): string {
  if (typeof content !== "string") return "";
  const text = fillVariables(content, (name) =>
    isTextVariable(name) ? resolveVariable(name, clip, sourceSeconds) : undefined,
  );
  return inReadingOrder(text);
}

/** Puts a value in the place of each variable that has one. */
export const fillVariables = (content: string, read: (name: string) => string | undefined): string =>
  content.replace(VARIABLE_PATTERN, (match, name: string) => {
    const value = read(name.toLowerCase());
    return value === undefined ? match : setApart(value, content);
  });

export function resolveVariable(name: string, clip: ClipFacts | undefined, sourceSeconds: number): string {
  if (!clip) return EM_DASH;
  const { symbol, side, quantity, takeProfit, stopLoss } = shownTrade(clip, sourceSeconds);
  switch (name) {
    case "symbol":
      return symbol?.trim() || EM_DASH;
    case "upnl": {
      const sample = unrealizedPnlAt(clip, sourceSeconds);
      return sample ? formatPnlValue(sample.pnl, sample.unit) : EM_DASH;
    }
    case "side":
      return side ? { long: "Long", short: "Short" }[side] : EM_DASH;
    case "quantity":
      return quantity && quantity > 0 ? formatNumberPlain(quantity) : EM_DASH;
    case "pnl":
      return formatPnlValue(clip.pnl, clip.pnlUnit);
    case "tp":
      return formatNumberPlain(takeProfit?.value);
    case "sl":
      return formatNumberPlain(stopLoss?.value);
    case "elapsed":
      return formatShortTimecode(roundSeconds(sourceSeconds - (entrySeconds(clip, sourceSeconds) ?? 0)));
    default:
      return EM_DASH;
  }
}

/** The last P&L reading at or before a moment of the recording, of the trade that it shows. */
export function unrealizedPnlAt(clip: ClipFacts, sourceSeconds: number): PnlSample | undefined {
  if (!Number.isFinite(sourceSeconds)) return undefined;
  const tradeStart = mergedTradeAt(clip, sourceSeconds)?.offsetSeconds ?? Number.NEGATIVE_INFINITY;
  let inForce: PnlSample | undefined;
  for (const sample of clip.pnlTimeline ?? []) {
    const { atSeconds, pnl } = sample;
    const isShown = atSeconds >= tradeStart && atSeconds <= sourceSeconds + SAMPLE_EPSILON;
    const read = isShown && Number.isFinite(atSeconds) && Number.isFinite(pnl);
    if (read && (!inForce || atSeconds >= inForce.atSeconds)) inForce = sample;
  }
  return inForce;
}

/** The entry of the trade that a moment of the recording shows: each part of a merged clip has its own. */
export function entrySeconds(clip: ClipFacts, sourceSeconds: number): number | undefined {
  const partStart = mergedTradeAt(clip, sourceSeconds)?.offsetSeconds ?? 0;
  const entries = (clip.markers ?? []).filter(
    ({ type, offsetSeconds }) => type === "entry" && Number.isFinite(offsetSeconds),
  );
  return (entries.find(({ offsetSeconds }) => offsetSeconds >= partStart) ?? entries[0])?.offsetSeconds;
}

/** The facts of the trade that a moment of the recording shows. */
export function shownTrade(
  clip: ClipFacts,
  sourceSeconds: number,
): Pick<ClipFacts, "symbol" | "side" | "quantity" | "takeProfit" | "stopLoss"> {
  const trade = mergedTradeAt(clip, sourceSeconds);
  if (!trade) return clip;
  // A merged clip bears its first trade's ticker, and only there can it be corrected.
  return trade.symbol === clip.merge?.parts[0]?.symbol ? { ...trade, symbol: clip.symbol } : trade;
}

const mergedTradeAt = ({ merge }: ClipFacts, sourceSeconds: number) =>
  merge?.parts.findLast((part) => part.offsetSeconds <= sourceSeconds);

/** Where the trades of a merged clip begin in its recording. */
export const mergedTradeStarts = ({ merge }: ClipFacts): number[] =>
  merge?.parts.map(({ offsetSeconds }) => offsetSeconds) ?? [];

/** The moments between two source seconds at which a caption can read differently. */
export function textChangeInstants(
  content: unknown,
  clip: ClipFacts,
  fromSeconds: number,
  toSeconds: number,
  elapsedStepSeconds = 1,
): number[] {
  if (!(toSeconds > fromSeconds)) return [fromSeconds];
  const variables = listTextVariables(content);
  const instants = hasTimeVaryingVariable(content) ? mergedTradeStarts(clip) : [];
  if (variables.includes("upnl"))
    for (const { atSeconds } of clip.pnlTimeline ?? [])
      if (Number.isFinite(atSeconds)) instants.push(atSeconds);
  if (variables.includes("elapsed") && elapsedStepSeconds > 0)
    for (let k = Math.ceil(fromSeconds / elapsedStepSeconds); k * elapsedStepSeconds < toSeconds; k++)
      instants.push(k * elapsedStepSeconds);
  const inside = instants
    .filter((at) => at > fromSeconds + SAMPLE_EPSILON && at < toSeconds - SAMPLE_EPSILON)
    .sort((a, b) => a - b);
  return [
    fromSeconds,
    ...inside.filter((at, index) => index === 0 || at - inside[index - 1]! > SAMPLE_EPSILON),
  ];
}
