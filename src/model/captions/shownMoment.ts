import type { ClipRecord, PnlSample } from "../clip.ts";
import { memoize } from "../memoize.ts";
import { type ClipTrade, tradeAt, tradesOf } from "../trades.ts";

/** A moment of a recording and the trade that it shows: what captions and a layout's readouts read from. */
export interface ShownMoment {
  clip: ClipRecord;
  trade: ClipTrade;
  /** Source seconds. */
  at: number;
}

export const momentOf = (clip: ClipRecord, at: number): ShownMoment => ({
  clip,
  at,
  trade: tradeAt(clip, at),
});

/** Moments this close count as the same. */
const EPSILON = 1e-6;

const isShown = ({ trade }: ShownMoment, seconds: number) =>
  trade.shown.some(({ start, end }) => seconds >= start && seconds <= end);

const pnlReadings = memoize(({ pnlTimeline = [] }: ClipRecord) =>
  pnlTimeline
    .filter(({ atSeconds, pnl }) => Number.isFinite(atSeconds) && Number.isFinite(pnl))
    .sort((a, b) => a.atSeconds - b.atSeconds),
);

/** How many of the clip's P&L readings were taken by this moment. Halving finds it fast: a long trade has many thousands. */
function countPnlReadings({ clip, at }: ShownMoment): number {
  const readings = pnlReadings(clip);
  let [from, to] = [0, readings.length];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    if (readings[middle]!.atSeconds <= at + EPSILON) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** The last P&L reading of the trade so far. */
export function openPnl(moment: ShownMoment): PnlSample | undefined {
  const readings = pnlReadings(moment.clip);
  let last = countPnlReadings(moment) - 1;
  while (last >= 0 && !isShown(moment, readings[last]!.atSeconds)) last--;
  return readings[last];
}

export const nextPnlReading = (moment: ShownMoment): number =>
  pnlReadings(moment.clip)[countPnlReadings(moment)]?.atSeconds ?? Number.POSITIVE_INFINITY;

/** Where the recording shows the trade's entry. */
export const entrySeconds = (moment: ShownMoment): number | undefined =>
  moment.clip.markers.find(({ type, offsetSeconds }) => type === "entry" && isShown(moment, offsetSeconds))
    ?.offsetSeconds;

export const nextTrade = (clip: ClipRecord, at: number): number =>
  Math.min(
    ...tradesOf(clip).flatMap(({ shown }) =>
      shown.map(({ start }) => (start > at + EPSILON ? start : Number.POSITIVE_INFINITY)),
    ),
  );

/** The first moment after `at` that lies a whole number of seconds after `start`. */
export const nextSecondSince = (start: number, at: number): number =>
  start + Math.floor(at + EPSILON - start) + 1;
