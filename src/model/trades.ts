import type { ClipRecord, MergePart } from "./clip.ts";

/** The trades that a clip shows. Whoever names a trade, or tells its result, asks here. */

export interface ClipTrade
  extends Pick<
    MergePart,
    | "symbol"
    | "side"
    | "quantity"
    | "pnl"
    | "pnlUnit"
    | "openedAt"
    | "closedAt"
    | "takeProfit"
    | "stopLoss"
    | "levels"
    | "detectedEntryPrice"
    | "detectedExitPrice"
  > {
  /** The clip in which the position was first recorded: clips that show one position share it. */
  id: string;
  /**
   * Where the clip's recording shows it, in source seconds. There are several stretches where clips of one position
   * were merged.
   */
  shown: { start: number; end: number }[];
}

type Recorded = Omit<ClipTrade, "id" | "shown">;
type TradedClip = Recorded & Pick<ClipRecord, "id" | "continuesClipId" | "durationSeconds" | "merge">;

/** Each trade once, in the order in which the clip first shows them. */
export function tradesOf(clip: TradedClip): ClipTrade[] {
  const trades = new Map<string, ClipTrade>();
  for (const trade of recordingsOf(clip)) {
    const known = trades.get(trade.id);
    trades.set(trade.id, known ? joined(known, trade) : trade);
  }
  return [...trades.values()];
}

/** The trade that a moment of the recording shows. */
export function tradeAt(clip: TradedClip, sourceSeconds: number): ClipTrade {
  const trades = tradesOf(clip);
  const part = clip.merge?.parts.findLast(({ offsetSeconds }) => offsetSeconds <= sourceSeconds);
  return trades.find(({ id }) => part && id === positionOf(part, part.clipId)) ?? trades[0]!;
}

const positionOf = ({ continuesClipId }: Pick<ClipRecord, "continuesClipId">, clipId: string) =>
  continuesClipId ?? clipId;

function recordingsOf(clip: TradedClip): ClipTrade[] {
  const { merge, id, durationSeconds } = clip;
  if (!merge)
    return [{ ...recorded(clip), id: positionOf(clip, id), shown: [{ start: 0, end: durationSeconds }] }];
  return merge.parts.map((part) => ({
    ...recorded(part),
    id: positionOf(part, part.clipId),
    // A merged clip bears its first trade's ticker, and only there can it be corrected.
    symbol: part.symbol === merge.parts[0]!.symbol ? clip.symbol : part.symbol,
    shown: [{ start: part.offsetSeconds, end: part.offsetSeconds + part.durationSeconds }],
  }));
}

const recorded = (facts: Recorded): Recorded => ({
  symbol: facts.symbol,
  side: facts.side,
  quantity: facts.quantity,
  pnl: facts.pnl,
  pnlUnit: facts.pnlUnit,
  openedAt: facts.openedAt,
  closedAt: facts.closedAt,
  takeProfit: facts.takeProfit,
  stopLoss: facts.stopLoss,
  levels: facts.levels,
  detectedEntryPrice: facts.detectedEntryPrice,
  detectedExitPrice: facts.detectedExitPrice,
});

/** Two recordings of one position. The later one's result includes what the earlier one saw. */
function joined(a: ClipTrade, b: ClipTrade): ClipTrade {
  const [earlier, later] = Date.parse(b.closedAt) < Date.parse(a.closedAt) ? [b, a] : [a, b];
  const { symbol, side, openedAt, detectedEntryPrice } = earlier;
  const { pnl, pnlUnit } = later.pnl === undefined ? earlier : later;
  return {
    ...later,
    ...{ symbol, side, openedAt, detectedEntryPrice, pnl, pnlUnit },
    quantity: Math.max(a.quantity, b.quantity),
    shown: [...a.shown, ...b.shown],
  };
}
