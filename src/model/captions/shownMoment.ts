import { type ClipMarker, type ClipRecord, type LevelSample, type PnlSample, TYPED_LEVEL } from "../clip.ts";
import { holesIn } from "../editing/cameraClock.ts";
import { buildMediaTimeline, type MediaGap } from "../editing/mediaTimeline.ts";
import { memoize } from "../memoize.ts";
import {
  type ClipTrade,
  type DrawnFacts,
  type ShownStretch,
  type TradedClip,
  tradeAt,
  tradesOf,
} from "../trades.ts";

type Levels = Omit<LevelSample, "atSeconds">;

/** A moment of a recording and the trade that it shows: what captions and a layout's readouts read from. */
export interface ShownMoment {
  clip: TradedClip &
    Pick<ClipRecord, "markers" | "pnlTimeline" | "levelTimeline"> &
    Partial<Pick<ClipRecord, "segments" | "holes">>;
  /** `levelsInForce` tells its levels. */
  trade: Omit<DrawnFacts, keyof Levels> & Pick<ClipTrade, "openedAt" | "shown" | "levels">;
  /** Source seconds. */
  at: number;
}

export const momentOf = (clip: ShownMoment["clip"], at: number): ShownMoment => ({
  clip,
  at,
  trade: tradeAt(clip, at),
});

/** Moments this close count as the same. */
const EPSILON = 1e-6;

/** The showing of the trade to which the moment belongs: a merged clip may show one trade several times. */
export const showingOf = ({ trade, at }: ShownMoment): ShownStretch =>
  trade.shown.findLast(({ start }) => start <= at + EPSILON) ?? trade.shown[0]!;

const isIn = ({ start, end }: ShownStretch, seconds: number) => seconds >= start && seconds <= end;

const pnlReadings = memoize(({ pnlTimeline = [] }: ShownMoment["clip"]) =>
  pnlTimeline
    .filter(({ atSeconds, pnl }) => Number.isFinite(atSeconds) && Number.isFinite(pnl))
    .sort((a, b) => a.atSeconds - b.atSeconds),
);

/** How many of the samples were taken by this moment. Halving finds it fast: a long trade has thousands. */
function countTaken(samples: readonly { atSeconds: number }[], at: number): number {
  let [from, to] = [0, samples.length];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    if (samples[middle]!.atSeconds <= at + EPSILON) from = middle + 1;
    else to = middle;
  }
  return from;
}

const nextOf = (samples: readonly { atSeconds: number }[], at: number): number =>
  samples[countTaken(samples, at)]?.atSeconds ?? Number.POSITIVE_INFINITY;

/** What the trade is worth: while it is open the last reading so far, and from its exit on its result. */
export function openPnl(moment: ShownMoment): Partial<Pick<PnlSample, "pnl" | "unit">> | undefined {
  const showing = showingOf(moment);
  if (moment.at + EPSILON >= exitSeconds(moment)) return { pnl: showing.pnl, unit: showing.pnlUnit };
  const readings = pnlReadings(moment.clip);
  const last = readings[countTaken(readings, moment.at) - 1];
  return last && isIn(showing, last.atSeconds) ? last : undefined;
}

export function nextPnlReading(moment: ShownMoment): number {
  const exit = exitSeconds(moment);
  const next = nextOf(pnlReadings(moment.clip), moment.at);
  return exit > moment.at + EPSILON ? Math.min(next, exit) : next;
}

/** Levels that stand this soon after the entry are those that the trade was entered with: reading them takes a moment. */
const LEVELS_SETTLE_SECONDS = 3;

/** Target and stop as they stood then. One that was not on the chart is absent. */
export function levelsInForce({ clip, at }: Pick<ShownMoment, "clip" | "at">): Levels {
  const levels = levelsOf(clip);
  return levels[countTaken(levels, at) - 1] ?? {};
}

export const nextLevels = ({ clip, at }: ShownMoment): number => nextOf(levelsOf(clip), at);

/** All that the levels were, the oldest first. Each showing of a trade begins without any. */
const levelsOf = memoize((clip: ShownMoment["clip"]): LevelSample[] =>
  tradesOf(clip)
    .flatMap(({ shown }) => shown)
    .sort((a, b) => a.start - b.start)
    .flatMap(({ start }) => [{ atSeconds: start }, ...levelsThrough(momentOf(clip, start))]),
);

/** All that the levels were in this showing of the trade. */
function levelsThrough(moment: ShownMoment): LevelSample[] {
  const { start, end, takeProfit, stopLoss } = showingOf(moment);
  const read = (moment.clip.levelTimeline ?? [])
    .filter(({ atSeconds }) => atSeconds >= start && atSeconds < end)
    .sort((a, b) => a.atSeconds - b.atSeconds);
  // Clips in libraries up to schema 4 may have only the last ones.
  if (read.length === 0) return [{ atSeconds: start, takeProfit, stopLoss }];
  const settledAt = (entrySeconds(moment) ?? start) + LEVELS_SETTLE_SECONDS;
  const first = Math.max(
    read.findLastIndex(({ atSeconds }) => atSeconds <= settledAt),
    // Who types levels says what the trade was entered with, whatever the chart was read to say until then.
    moment.trade.levels?.source === "manual" ? read.findIndex(isTyped) : -1,
  );
  return first < 0 ? read : [{ ...read[first]!, atSeconds: start }, ...read.slice(first + 1)];
}

const isTyped = ({ takeProfit, stopLoss }: LevelSample): boolean =>
  [takeProfit, stopLoss].some((level) => level?.text === TYPED_LEVEL);

/** Where the recording shows the trade's entry. */
export const entrySeconds = (moment: ShownMoment): number | undefined => markerSeconds(moment, "entry");

const exitSeconds = (moment: ShownMoment): number =>
  markerSeconds(moment, "exit") ?? Number.POSITIVE_INFINITY;

/** The moment up to which the trade had run by then: its clock stops at the exit. */
export const runUntil = (moment: ShownMoment): number => Math.min(moment.at, exitSeconds(moment));

/** Where the recording, or each part of a merged one, leaves out some time. */
const holesOf = memoize(({ merge, segments = [], holes }: ShownMoment["clip"]): MediaGap[] =>
  merge
    ? merge.parts.flatMap(({ timeline, offsetSeconds }) =>
        buildMediaTimeline(timeline).gaps.map((gap) => ({
          ...gap,
          mediaOffsetSeconds: offsetSeconds + gap.mediaOffsetSeconds,
        })),
      )
    : holesIn({ segments, holes }),
);

/**
 * For how many whole seconds the trade had been open by then while this showing did not record it: before that began, or
 * while the computer slept. Its clock has run on.
 */
export function unrecordedSeconds(moment: ShownMoment): number {
  const { start, ...showing } = showingOf(moment);
  const [openedAt, closedAt] = [showing.openedAt, showing.closedAt].map((time) => Date.parse(time) / 1000);
  const until = runUntil(moment) + EPSILON;
  const missed = holesOf(moment.clip)
    .filter(({ mediaOffsetSeconds: at }) => at >= start && at <= until)
    .reduce(
      (sum, hole) =>
        sum + Math.max(0, Math.min(hole.endedAt, closedAt!) - Math.max(hole.startedAt, openedAt!)),
      openedAt! - Date.parse(moment.trade.openedAt) / 1000,
    );
  return Math.round(missed) || 0;
}

export const nextHole = ({ clip, at }: ShownMoment): number =>
  holesOf(clip).find(({ mediaOffsetSeconds }) => mediaOffsetSeconds > at + EPSILON)?.mediaOffsetSeconds ??
  Number.POSITIVE_INFINITY;

const markerSeconds = (moment: ShownMoment, wanted: ClipMarker["type"]): number | undefined =>
  moment.clip.markers.find(
    ({ type, offsetSeconds }) => type === wanted && isIn(showingOf(moment), offsetSeconds),
  )?.offsetSeconds;

export const nextTrade = (clip: ClipRecord, at: number): number =>
  Math.min(
    ...tradesOf(clip).flatMap(({ shown }) =>
      shown.map(({ start }) => (start > at + EPSILON ? start : Number.POSITIVE_INFINITY)),
    ),
  );

/** The first moment after `at` that lies a whole number of seconds after `start`. */
export const nextSecondSince = (start: number, at: number): number =>
  start + Math.floor(at + EPSILON - start) + 1;
