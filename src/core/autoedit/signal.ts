import { clamp } from "#model/clamp.ts";
import type { ClipMarker, PnlSample } from "#model/clip.ts";
import type { ClipEditSegmentKind } from "#model/editing/editSegments.ts";
import type { MediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { MarketBar } from "./barsCache.ts";
import type { ProfitLevels, TradeLevels } from "./tradeLevels.ts";

/**
 * Grades every second of a recording by how much happens in it, from price bars, else from the trade's P&L
 * readings, else from its markers alone. One cell is one second of source.
 */

const MOTION_WINDOW_SECONDS = 30;
/** Fractions of the clip's whole price range. */
const PROGRESS_RANGE_FRACTION = 0.08;
const CHOP_RANGE_FRACTION = 0.04;
const FLAT_RANGE_FRACTION = 0.03;
const TICK_FALLBACK_FRACTION = 0.001;
const CHOP_EFFICIENCY = 0.35;
/** Price is near a level in this last part of its way from the entry to the level. */
const TARGET_ZONE = 0.2;
const STOP_ZONE = 0.25;
const QUIET_MIN_SECONDS = 12;
const PRE_ENTRY_INTEREST = 0.3;
const EPSILON = 1e-9;

type EventKind = Extract<ClipEditSegmentKind, "entry" | "exit" | "add" | "partial" | "reversal">;

const EVENT_WINDOWS: Partial<Record<ClipMarker["type"], { before: number; after: number; kind: EventKind }>> =
  {
    entry: { before: 1, after: 1.5, kind: "entry" },
    exit: { before: 1.5, after: 1, kind: "exit" },
    add: { before: 1, after: 1.25, kind: "add" },
    partial: { before: 1, after: 1.25, kind: "partial" },
    reversal: { before: 1, after: 1.25, kind: "reversal" },
  };

export interface SignalInput {
  sourceDurationSeconds: number;
  timeline: Pick<MediaTimeline, "entries">;
  trade: TradeLevels;
  markers: readonly Pick<ClipMarker, "type" | "offsetSeconds">[];
  bars?: readonly MarketBar[];
  pnlSamples?: readonly Pick<PnlSample, "atSeconds" | "pnl">[];
  /** The protective levels as they stood then, as amounts of the P&L readings. */
  levelsAt?: (second: number) => ProfitLevels;
}

export interface AutoEditSignal {
  source: "bars" | "pnl" | "timing";
  /** Per cell, 0 to 1. */
  interest: Float64Array;
  motion: Float64Array;
  /** Per cell, 0 or 1. */
  chop: Uint8Array;
  flat: Uint8Array;
  nearTarget: Uint8Array;
  nearStop: Uint8Array;
  event: Uint8Array;
  quiet: Uint8Array;
  eventKind: (EventKind | undefined)[];
  closestTargetSecond?: number;
  closestStopSecond?: number;
}

interface PriceSeries {
  close: Float64Array;
  high: Float64Array;
  low: Float64Array;
  range: number;
  ok: boolean;
}

export const gridLength = (durationSeconds: number): number =>
  Number.isFinite(durationSeconds) && durationSeconds > 0
    ? Math.max(1, Math.ceil(durationSeconds - EPSILON))
    : 0;

export function buildSignal(input: SignalInput): AutoEditSignal {
  const duration = Math.max(0, input.sourceDurationSeconds);
  const cells = gridLength(duration);
  const signal: AutoEditSignal = {
    source: "timing",
    interest: new Float64Array(cells),
    motion: new Float64Array(cells),
    chop: new Uint8Array(cells),
    flat: new Uint8Array(cells),
    nearTarget: new Uint8Array(cells),
    nearStop: new Uint8Array(cells),
    event: new Uint8Array(cells),
    quiet: new Uint8Array(cells),
    eventKind: new Array(cells).fill(undefined),
  };
  const measured = measure(input, cells, duration);
  if (measured) {
    signal.source = measured.source;
    gradeMotion(signal, measured.series);
    const ways = waysToLevels(input, measured);
    signal.closestTargetSecond = markNear(ways.target, TARGET_ZONE, signal.nearTarget);
    signal.closestStopSecond = markNear(ways.stop, STOP_ZONE, signal.nearStop);
  }
  const entryWindowStart = markEvents(signal, input.markers, cells);
  for (let i = 0; i < cells; i++) {
    signal.interest[i] = signal.event[i] ? 1 : signal.motion[i]!;
    if (i < entryWindowStart && !signal.event[i])
      signal.interest[i] = Math.min(signal.interest[i]!, PRE_ENTRY_INTEREST);
  }
  if (measured) markQuiet(signal, cells);
  return signal;
}

function measure(input: SignalInput, cells: number, duration: number) {
  if (cells === 0) return undefined;
  if (input.bars?.length) {
    const series = seriesFromBars(input.bars, input.timeline, cells, duration);
    if (series.ok) return { source: "bars" as const, series };
  }
  if (input.pnlSamples?.length) {
    const series = seriesFromPnl(input.pnlSamples, cells);
    if (series.ok) return { source: "pnl" as const, series };
  }
  return undefined;
}

/** How much of the way to a level each second had come; nothing where that is not known. */
type Way = (number | undefined)[];

/**
 * The P&L tells it best: its readings are of the very position that the levels protected then, whatever was added, closed
 * or moved later. Prices know only the last levels, and serve where no P&L can be compared with them.
 */
function waysToLevels(
  { trade, markers, pnlSamples = [], levelsAt }: SignalInput,
  { source, series }: { source: AutoEditSignal["source"]; series: PriceSeries },
): { target: Way; stop: Way } {
  const cells = series.close.length;
  const pnl = seriesFromPnl(pnlSamples, cells);
  const lastReading = Math.max(...pnlSamples.map(({ atSeconds }) => atSeconds));
  const levels = Array.from({ length: cells }, (_, i) => (i < lastReading + 1 ? levelsAt?.(i) : undefined));
  // A reversed trade has the entry price of its first position, but the levels of its last.
  const hasEntryPrice = source === "bars" && !markers.some(({ type }) => type === "reversal");
  const way = (name: keyof ProfitLevels, price: number | undefined): Way => {
    const amounts = levels.map((level) => level?.[name]);
    if (amounts.some((amount) => amount !== undefined))
      return amounts.map((amount, i) => coveredFraction(pnl.close[i]!, 0, amount));
    return Array.from(series.close, (close) =>
      hasEntryPrice ? coveredFraction(close, trade.entryPrice, price) : undefined,
    );
  };
  return { target: way("takeProfit", trade.takeProfitPrice), stop: way("stopLoss", trade.stopLossPrice) };
}

/** When a second of the footage was recorded, in epoch seconds. Where two fragments meet, the later one counts. */
function epochForMediaSecond(
  { entries }: Pick<MediaTimeline, "entries">,
  second: number,
): number | undefined {
  if (!Number.isFinite(second) || second < -EPSILON) return undefined;
  const endOf = (entry: MediaTimeline["entries"][number]) => entry.mediaOffsetSeconds + entry.durationSeconds;
  let first = 0;
  let last = entries.length - 1;
  while (first < last) {
    const middle = Math.floor((first + last) / 2);
    if (second < endOf(entries[middle]!) - EPSILON) last = middle;
    else first = middle + 1;
  }
  const entry = entries[first];
  if (!entry || second > endOf(entry) + EPSILON) return undefined;
  return entry.startedAt + Math.max(0, second - entry.mediaOffsetSeconds);
}

const emptySeries = (cells: number): PriceSeries => ({
  close: new Float64Array(cells),
  high: new Float64Array(cells),
  low: new Float64Array(cells),
  range: 0,
  ok: false,
});

function seriesFromBars(
  bars: readonly MarketBar[],
  timeline: Pick<MediaTimeline, "entries">,
  cells: number,
  durationSeconds: number,
): PriceSeries {
  const usable = bars
    .filter((bar) => Number.isFinite(bar.t) && Number.isFinite(bar.c))
    .sort((a, b) => a.t - b.t);
  const series = emptySeries(cells);
  if (usable.length === 0) return series;

  const orClose = (value: number, bar: MarketBar) => (Number.isFinite(value) ? value : bar.c);
  let carried = orClose(usable[0]!.o, usable[0]!);
  let cursor = 0;
  let highest = Number.NEGATIVE_INFINITY;
  let lowest = Number.POSITIVE_INFINITY;
  for (let i = 0; i < cells; i++) {
    let high = Number.NEGATIVE_INFINITY;
    let low = Number.POSITIVE_INFINITY;
    const from = epochForMediaSecond(timeline, i);
    if (from !== undefined) {
      const mapped = epochForMediaSecond(timeline, Math.min(i + 1, durationSeconds));
      const to = mapped !== undefined && mapped > from ? mapped : from + 1;
      while (cursor < usable.length && usable[cursor]!.t / 1000 < from - EPSILON) cursor++;
      for (; cursor < usable.length && usable[cursor]!.t / 1000 < to - EPSILON; cursor++) {
        const bar = usable[cursor]!;
        high = Math.max(high, orClose(bar.h, bar), bar.c);
        low = Math.min(low, orClose(bar.l, bar), bar.c);
        carried = bar.c;
      }
    }
    series.close[i] = carried;
    series.high[i] = Number.isFinite(high) ? high : carried;
    series.low[i] = Number.isFinite(low) ? low : carried;
    highest = Math.max(highest, series.high[i]!);
    lowest = Math.min(lowest, series.low[i]!);
  }
  return { ...series, range: finiteRange(highest, lowest), ok: true };
}

function seriesFromPnl(samples: readonly Pick<PnlSample, "atSeconds" | "pnl">[], cells: number): PriceSeries {
  const usable = samples
    .filter(({ atSeconds, pnl }) => Number.isFinite(atSeconds) && Number.isFinite(pnl))
    .sort((a, b) => a.atSeconds - b.atSeconds);
  if (usable.length === 0) return emptySeries(cells);

  const close = new Float64Array(cells);
  let cursor = 0;
  let highest = Number.NEGATIVE_INFINITY;
  let lowest = Number.POSITIVE_INFINITY;
  for (let i = 0; i < cells; i++) {
    while (cursor + 1 < usable.length && usable[cursor + 1]!.atSeconds <= i + EPSILON) cursor++;
    const left = usable[cursor]!;
    const right = usable[cursor + 1];
    let value = left.pnl;
    if (right && right.atSeconds > left.atSeconds && i > left.atSeconds) {
      const share = Math.min(1, (i - left.atSeconds) / (right.atSeconds - left.atSeconds));
      value += (right.pnl - left.pnl) * share;
    }
    close[i] = value;
    highest = Math.max(highest, value);
    lowest = Math.min(lowest, value);
  }
  return { close, high: close, low: close, range: finiteRange(highest, lowest), ok: true };
}

const finiteRange = (highest: number, lowest: number): number =>
  Number.isFinite(highest) && Number.isFinite(lowest) ? Math.max(0, highest - lowest) : 0;

/**
 * Grades each second by the half minute before it: motion is how far price came; chop is a wide range in which it got
 * nowhere; flat is hardly any range.
 */
function gradeMotion(signal: AutoEditSignal, { close, high, low, range }: PriceSeries): void {
  if (range <= EPSILON) {
    signal.flat.fill(1);
    return;
  }
  const priceStep = TICK_FALLBACK_FRACTION * range;
  for (let i = 0; i < close.length; i++) {
    const from = Math.max(0, i - MOTION_WINDOW_SECONDS);
    let highest = high[i]!;
    let lowest = low[i]!;
    for (let j = from; j < i; j++) {
      if (high[j]! > highest) highest = high[j]!;
      if (low[j]! < lowest) lowest = low[j]!;
    }
    const width = highest - lowest;
    const displacement = Math.abs(close[i]! - close[from]!);
    const efficiency = displacement / Math.max(width, priceStep, EPSILON);
    const isChop = width >= CHOP_RANGE_FRACTION * range && efficiency < CHOP_EFFICIENCY;
    if (isChop) signal.chop[i] = 1;
    else signal.motion[i] = clamp(displacement / (PROGRESS_RANGE_FRACTION * range), 0, 1);
    if (width < FLAT_RANGE_FRACTION * range) signal.flat[i] = 1;
  }
}

/** How much of the way from the entry to a level the value has come. */
function coveredFraction(
  value: number,
  entry: number | undefined,
  level: number | undefined,
): number | undefined {
  if (entry === undefined || level === undefined) return undefined;
  const way = level - entry;
  return Number.isFinite(way) && Math.abs(way) >= EPSILON ? (value - entry) / way : undefined;
}

/** Flags the cells near the level and answers the closest one. */
function markNear(way: Way, zone: number, flags: Uint8Array): number | undefined {
  let best = Number.NEGATIVE_INFINITY;
  let closest: number | undefined;
  for (const [i, covered] of way.entries()) {
    if (covered === undefined || covered < 1 - zone || covered > 1 + EPSILON) continue;
    flags[i] = 1;
    if (covered > best) {
      best = covered;
      closest = i;
    }
  }
  return closest;
}

/** Flags the seconds around each marker, which the nearest marker names. Answers where those of the entry begin. */
function markEvents(signal: AutoEditSignal, markers: SignalInput["markers"], cells: number): number {
  const distances = new Float64Array(cells).fill(Number.POSITIVE_INFINITY);
  let entryWindowStart = Number.POSITIVE_INFINITY;
  for (const { type, offsetSeconds } of markers) {
    const window = EVENT_WINDOWS[type];
    if (!window || !Number.isFinite(offsetSeconds)) continue;
    const first = Math.max(0, Math.floor(offsetSeconds - window.before + EPSILON));
    const last = Math.min(cells - 1, Math.ceil(offsetSeconds + window.after - EPSILON) - 1);
    if (type === "entry") entryWindowStart = Math.min(entryWindowStart, first);
    for (let i = first; i <= last; i++) {
      signal.event[i] = 1;
      const distance = Math.abs(i + 0.5 - offsetSeconds);
      if (distance > distances[i]!) continue;
      distances[i] = distance;
      signal.eventKind[i] = window.kind;
    }
  }
  return entryWindowStart === Number.POSITIVE_INFINITY ? 0 : entryWindowStart;
}

function markQuiet(signal: AutoEditSignal, cells: number): void {
  let from = 0;
  for (let i = 0; i <= cells; i++) {
    const telling = signal.event[i] || signal.nearTarget[i] || signal.nearStop[i];
    if (i < cells && !telling && (signal.flat[i] || signal.chop[i])) continue;
    if (i - from >= QUIET_MIN_SECONDS) signal.quiet.fill(1, from, i);
    from = i + 1;
  }
}
