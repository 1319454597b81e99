import type { ClipRecord, ListedClip, MergeInfo, MergePart } from "./clip.ts";
import { roundSeconds } from "./editing/outputTime.ts";
import { effectiveEdit } from "./effectiveEdit.ts";
import { renamedTo } from "./instruments.ts";
import { NO_SYMBOL } from "./trade.ts";

/** The trades that clips show. Whoever names a trade, or tells its result, asks here. */

/** The ticker that was read or typed; empty where there is none. */
export const knownTicker = ({ symbol }: Pick<ListedClip, "symbol">): string =>
  symbol === NO_SYMBOL ? "" : symbol.trim();

/** How a trade is called, also without a ticker. */
export const tickerOf = (trade: Pick<ListedClip, "symbol">): string => knownTicker(trade) || "Unknown ticker";

/** What the user can change of a trade after an export, which is then outdated. */
export type TypedFacts = Pick<MergePart, "symbol">;

/** All that exports draw of a trade. The compiler names the other places that a new one needs. */
export type DrawnFacts = TypedFacts &
  Pick<MergePart, "side" | "quantity" | "pnl" | "pnlUnit" | "takeProfit" | "stopLoss">;

export interface ClipTrade
  extends DrawnFacts,
    Pick<
      MergePart,
      "symbolEditedAt" | "openedAt" | "closedAt" | "levels" | "detectedEntryPrice" | "detectedExitPrice"
    > {
  /** The clip in which the position was first recorded: clips that show one position share it. */
  id: string;
  /** There are several where clips of one position were merged. */
  shown: ShownStretch[];
}

/**
 * Where a clip's recording shows a trade, in source seconds, when that recording first and last saw it, and how it stood
 * then.
 */
export interface ShownStretch
  extends Pick<ListedClip, "openedAt" | "closedAt" | "pnl" | "pnlUnit" | "takeProfit" | "stopLoss"> {
  start: number;
  end: number;
}

type Facts = Omit<ClipTrade, "id" | "shown"> & Pick<ListedClip, "heldSince">;
export type TradedClip = Facts &
  Pick<ListedClip, "id" | "continuesClipId" | "durationSeconds" | "cloudSource"> & {
    merge?: Pick<MergeInfo, "parts">;
  };

/** Each trade once, in the order in which the clip first shows them. */
export const tradesOf = (clip: TradedClip): ClipTrade[] => wholeTrades(recordingsOf(clip));

/** The trade of a clip that shows no other. A merged clip may show one position several times, as it was added to. */
export function onlyTradeOf(clip: TradedClip): ClipTrade | undefined {
  const [trade, ...others] = tradesOf(clip);
  return others.length === 0 ? trade : undefined;
}

/** Whether any of the clip's trades ran at one of these times. */
export const wasRecordedDuring = (
  clip: Pick<ListedClip, "merge" | "openedAt" | "closedAt">,
  times: readonly { since: string; until: string | null }[],
): boolean =>
  (clip.merge?.parts ?? [clip]).some(({ openedAt, closedAt }) =>
    times.some(({ since, until }) => closedAt > since && (until === null || openedAt < until)),
  );

/** A merged clip is called after its trades, unless it was given a ticker of its own. */
export const isNamedAfterTrades = ({
  merge,
  symbolEditedAt,
}: Pick<TradedClip, "merge" | "symbolEditedAt">): boolean => merge !== undefined && !symbolEditedAt;

/** How a clip is called. */
export const clipName = (clip: TradedClip): string =>
  isNamedAfterTrades(clip) ? [...new Set(tradesOf(clip).map(tickerOf))].join(" + ") : tickerOf(clip);

/** A frame more or less at its edge does not put a trade into a video, in seconds. */
const EDGE = 0.05;

/** The trades of which a video shows something, by their ids: one that plays these seconds of the recording. */
export const tradesIn = (clip: TradedClip, played: readonly { start: number; end: number }[]): string[] =>
  tradesOf(clip)
    .filter(({ shown }) =>
      shown.some((stretch) =>
        played.some(({ start, end }) => Math.min(end, stretch.end) - Math.max(start, stretch.start) > EDGE),
      ),
    )
    .map(({ id }) => id);

/** A merged clip as if it had these of its trades alone. */
export function withOnly<Clip extends ListedClip>(clip: Clip, ids: readonly string[]): Clip {
  const { merge, symbolEditedAt } = clip;
  const parts = merge?.parts.filter(({ clipId }) => ids.includes(clipId)) ?? [];
  const [first] = parts;
  if (!merge || !first || parts.length === merge.parts.length) return clip;
  const symbol = symbolEditedAt ? clip.symbol : first.symbol;
  return { ...clip, symbol, ...totalsOf(parts), merge: { ...merge, parts } };
}

/** The clip as its edit plays it: without the trades that were cut out of a merged one. */
export const asEdited = <Clip extends ListedClip>(clip: Clip): Clip =>
  clip.merge ? withOnly(clip, tradesIn(clip, effectiveEdit(clip).plan?.segments ?? [])) : clip;

/** What several trades come to: their result, and the time that they span. */
export const totalsOf = (
  parts: readonly MergePart[],
): Pick<ListedClip, "pnl" | "pnlUnit" | "openedAt" | "closedAt"> => ({
  ...{ pnl: undefined, pnlUnit: undefined },
  ...resultOf(wholeTrades(parts.map(recordingOf))),
  openedAt: pickIso(
    parts.map(({ openedAt }) => openedAt),
    (time, best) => time < best,
  ),
  closedAt: pickIso(
    parts.map(({ closedAt }) => closedAt),
    (time, best) => time > best,
  ),
});

function pickIso(times: readonly string[], isBetter: (time: number, best: number) => boolean): string {
  let best = times[0] ?? "";
  for (const time of times) {
    const [parsed, standing] = [Date.parse(time), Date.parse(best)];
    if (!Number.isNaN(parsed) && (Number.isNaN(standing) || isBetter(parsed, standing))) best = time;
  }
  return best;
}

/** The trade that a moment of the recording shows. */
export function tradeAt(clip: TradedClip, sourceSeconds: number): ClipTrade {
  const trades = tradesOf(clip);
  const part = clip.merge?.parts.findLast(({ offsetSeconds }) => offsetSeconds <= sourceSeconds);
  return trades.find(({ id }) => id === part?.clipId) ?? trades[0]!;
}

/**
 * What another clip stores once the ticker of this one was corrected; nothing where it doesn't show its trade, or got a
 * ticker later.
 */
export function withTickerOf(clip: ListedClip, other: ListedClip): Partial<ClipRecord> | undefined {
  if (other.merge) return withPartRenamed(clip, { ...other, merge: other.merge });
  if (positionOf(other) !== positionOf(clip) || renamedAt(other) >= renamedAt(clip)) return undefined;
  const { symbol, symbolEditedAt } = clip;
  const { cloudSymbol = other.symbol } = other;
  return { ...renamedTo(symbol, other), symbolEditedAt, cloudSymbol };
}

/** The clip in which the clip's position was first recorded. */
const positionOf = ({ id, continuesClipId = id }: Pick<ListedClip, "id" | "continuesClipId">): string =>
  continuesClipId;

function withPartRenamed(
  clip: ListedClip,
  merged: ListedClip & { merge: MergeInfo },
): Partial<ClipRecord> | undefined {
  const { symbol, symbolEditedAt } = clip;
  const { merge } = merged;
  const isOfTrade = ({ clipId }: MergePart) => clipId === positionOf(clip);
  if (!merge.parts.some(isOfTrade)) return undefined;
  const parts = merge.parts.map((part) =>
    isOfTrade(part) ? { ...part, ...renamedTo(symbol, part), symbolEditedAt } : part,
  );
  const [{ symbol: first }] = parts as [MergePart];
  // A ticker of its own stays.
  if (merged.symbolEditedAt) return { merge: { ...merge, parts } };
  const { cloudSymbol = merged.symbol } = merged;
  return { merge: { ...merge, parts }, ...renamedTo(first, merged), cloudSymbol };
}

/** How long the clip's trades were open. The time between them does not count. */
export function heldSeconds(clip: TradedClip): number {
  const held = tradesOf(clip).reduce(
    (sum, { openedAt, closedAt }) => sum + Date.parse(closedAt) - Date.parse(openedAt),
    0,
  );
  return held > 0 && !isUnknownMerge(clip) ? held / 1000 : clip.durationSeconds;
}

/** The merge with the tickers of its trades that were typed last, there or in another description of it. */
export function withLatestTickers(merge: MergeInfo, other: MergeInfo): MergeInfo {
  const latest = (part: MergePart): MergePart => {
    const known = other.parts.find(({ clipId }) => clipId === part.clipId);
    if (!known || renamedAt(known) <= renamedAt(part)) return part;
    return { ...part, ...renamedTo(known.symbol, part), symbolEditedAt: known.symbolEditedAt };
  };
  return { ...merge, parts: merge.parts.map(latest) };
}

export interface LibraryTrade extends ClipTrade {
  /** The clip that shows how the trade ended. */
  clip: ListedClip;
}

/** Each trade of a library once. */
export function tradesAcross(clips: readonly ListedClip[]): LibraryTrade[] {
  // A merged clip repeats the trades of its originals. These know them better and come last, as the last one counts.
  const originalsLast = clips
    .filter((clip) => !isUnknownMerge(clip))
    .toSorted((a, b) => Number(!a.merge) - Number(!b.merge));
  return wholeTrades(
    originalsLast.flatMap((clip) => recordingsOf(clip).map((trade) => ({ ...trade, clip }))),
  );
}

/** What trades made together: amounts of one unit add up, anything else has no common result. */
function resultOf(trades: readonly ClipTrade[]): Pick<ListedClip, "pnl" | "pnlUnit"> {
  const pnlUnit = trades[0]?.pnlUnit;
  const amounts = trades.map((trade) => (trade.pnlUnit === pnlUnit ? trade.pnl : undefined));
  if (!pnlUnit || !amounts.every((pnl): pnl is number => Number.isFinite(pnl))) return {};
  return { pnl: roundSeconds(amounts.reduce((sum, pnl) => sum + pnl, 0)), pnlUnit };
}

function recordingsOf(clip: TradedClip): ClipTrade[] {
  const { merge, durationSeconds } = clip;
  if (!merge) {
    return [
      {
        ...clip,
        id: positionOf(clip),
        openedAt: openingOf(clip),
        shown: [stretchOf(clip, { start: 0, durationSeconds })],
      },
    ];
  }
  return merge.parts.map(recordingOf);
}

function recordingOf(part: MergePart): ClipTrade {
  const { clipId: id, offsetSeconds: start, durationSeconds } = part;
  return { ...part, id, openedAt: openingOf(part), shown: [stretchOf(part, { start, durationSeconds })] };
}

/** When the trade was opened, if need be in an earlier recording. */
const openingOf = ({ heldSince, openedAt }: Facts): string => heldSince ?? openedAt;

const stretchOf = (
  { openedAt, closedAt, pnl, pnlUnit, takeProfit, stopLoss }: Facts,
  { start, durationSeconds }: { start: number; durationSeconds: number },
): ShownStretch => ({
  ...{ start, end: start + durationSeconds },
  ...{ openedAt, closedAt, pnl, pnlUnit, takeProfit, stopLoss },
});

/** Another computer's merged clip, whose trades are not known here yet. Only merged clips have random UUIDs (version 4). */
const isUnknownMerge = ({ cloudSource, merge, id }: TradedClip): boolean =>
  cloudSource !== undefined && !merge && id[14] === "4";

/** When the ticker was typed, in epoch milliseconds; 0 for one that was read. */
export const renamedAt = ({ symbolEditedAt }: Pick<ListedClip, "symbolEditedAt">): number =>
  Date.parse(symbolEditedAt ?? "") || 0;

function wholeTrades<Part extends ClipTrade>(recordings: Part[]): Part[] {
  const trades = new Map<string, Part>();
  for (const recording of recordings) {
    const known = trades.get(recording.id);
    trades.set(recording.id, known ? joined(known, recording) : recording);
  }
  return [...trades.values()];
}

/**
 * Joins two recordings of one position. The later one's result includes that of the earlier one. When two clips show
 * the same recording, the second one's facts count.
 */
function joined<Part extends ClipTrade>(a: Part, b: Part): Part {
  const [closedA, closedB] = [Date.parse(a.closedAt), Date.parse(b.closedAt)];
  const earlier = closedA < closedB ? a : b;
  const later = closedB < closedA ? a : b;
  const { side, openedAt, detectedEntryPrice } = earlier;
  const { symbol, symbolEditedAt } = [a, b, earlier].toSorted((x, y) => renamedAt(x) - renamedAt(y)).at(-1)!;
  return {
    ...later,
    ...{ symbol, symbolEditedAt, side, openedAt, detectedEntryPrice },
    quantity: Math.max(a.quantity, b.quantity),
    shown: [...a.shown, ...b.shown],
  };
}
