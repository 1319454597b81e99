import { clamp } from "#model/clamp.ts";
import type { ClipMarker, PnlSample, PnlUnit } from "#model/clip.ts";
import type { ClipEditSegmentKind, EditSegment } from "#model/editing/editSegments.ts";
import { secondsIn } from "#model/editing/lostFootage.ts";
import {
  EDIT_EPSILON,
  mapSourceToOutput,
  roundSeconds,
  segmentOutputSeconds,
} from "#model/editing/outputTime.ts";
import { areThroughout, commonStretches, type SourceRange } from "#model/effectiveEdit.ts";
import { memoize } from "#model/memoize.ts";
import { EM_DASH, formatElapsed, formatShortTimecode } from "#model/tradeFigures.ts";
import type { EditorState, ElementRange } from "./document.ts";
import {
  coveredSourceSeconds,
  isAscendingPlan,
  outputDurationSeconds,
  rangeOutputWindows,
  removedSeconds,
} from "./plan.ts";

/**
 * What the timeline and the panels draw of a document. Nothing here depends on the playhead, so none of it is
 * computed again while the clip plays.
 */

/** Shorter times are not mentioned. */
export const NOTICEABLE_SECONDS = 0.05;

export const percentOf = (seconds: number, totalSeconds: number): number =>
  totalSeconds > 0 ? clamp((seconds / totalSeconds) * 100, 0, 100) : 0;

/** "1:05.4"; from an hour on "1:02:05". */
export function formatTimecode(seconds: number | undefined): string {
  if (seconds === undefined || !Number.isFinite(seconds)) return EM_DASH;
  if (seconds >= 3600) return formatElapsed(seconds);
  const tenths = Math.round(Math.max(0, seconds) * 10);
  return `${Math.floor(tenths / 600)}:${((tenths % 600) / 10).toFixed(1).padStart(4, "0")}`;
}

export const formatRange = ({ startSeconds, endSeconds }: ElementRange, dash = "–"): string =>
  `${formatTimecode(startSeconds)}${dash}${formatTimecode(endSeconds)}`;

export const SEGMENT_KIND_LABELS: Record<ClipEditSegmentKind, string> = {
  setup: "Setup",
  entry: "Entry",
  add: "Add",
  partial: "Partial",
  exit: "Exit",
  reversal: "Reversal",
  context: "Context",
  gap: "Gap",
  "near-target": "Near target",
  "near-stop": "Near stop",
  quiet: "Quiet",
};

interface Stretch {
  startPercent: number;
  widthPercent: number;
}

const stretch = (start: number, end: number, total: number): Stretch => ({
  startPercent: percentOf(start, total),
  widthPercent: percentOf(end, total) - percentOf(start, total),
});

export interface SegmentView extends Stretch {
  index: number;
  segment: EditSegment;
  outputStart: number;
  outputSeconds: number;
  /** Footage was cut between the segment before and this one. */
  jumpsInSource: boolean;
}

export const segmentViews = memoize((segments: EditSegment[]): SegmentView[] => {
  const total = outputDurationSeconds(segments);
  let elapsed = 0;
  return segments.map((segment, index) => {
    const start = elapsed;
    elapsed += segmentOutputSeconds(segment);
    return {
      index,
      segment,
      outputStart: roundSeconds(start),
      outputSeconds: elapsed - start,
      jumpsInSource: index > 0 && Math.abs(segment.start - segments[index - 1]!.end) > EDIT_EPSILON,
      ...stretch(start, elapsed, total),
    };
  });
});

export const selectedSegmentView = ({ segments, selection }: EditorState): SegmentView | undefined =>
  selection.kind === "segment" ? segmentViews(segments)[selection.index] : undefined;

/** Where on the output an element shows, and what is worth telling about that. The camera shows only where it has filmed. */
export function elementView(
  segments: EditSegment[],
  range: ElementRange,
  filmed?: readonly SourceRange[],
): { windows: Stretch[]; note?: string } {
  const total = outputDurationSeconds(segments);
  const whole = { start: range.startSeconds, end: range.endSeconds };
  const isInParts = filmed !== undefined && !areThroughout(filmed, whole);
  const shown = isInParts ? commonStretches(filmed, whole) : [whole];
  if (shown.length === 0)
    return { windows: [], note: "There is no camera picture here, so it never appears in the export." };
  const windows = shown
    .flatMap(({ start, end }) => rangeOutputWindows(segments, { startSeconds: start, endSeconds: end }))
    .sort((a, b) => a.startSeconds - b.startSeconds)
    .map(({ startSeconds, endSeconds }) => stretch(startSeconds, endSeconds, total));
  if (windows.length > 0 && isInParts)
    return { windows, note: "There is no camera picture for a part of this." };
  if (windows.length === 1) return { windows };
  const note =
    windows.length === 0
      ? "Every moment this covers has been cut, so it never appears in the export."
      : `Appears ${windows.length} times, because the cut splits its range.`;
  return { windows, note };
}

export function describePlan(state: Pick<EditorState, "segments" | "sourceDurationSeconds">): string {
  const { segments } = state;
  if (segments.length === 0) return "This clip has no edit plan, so there is nothing to cut.";
  const kept = coveredSourceSeconds(segments);
  const played = secondsIn(segments);
  const mention = (seconds: number, what: string) =>
    seconds > NOTICEABLE_SECONDS ? `, ${formatTimecode(seconds)} ${what}` : "";
  return [
    `${segments.length} segment${segments.length === 1 ? "" : "s"}`,
    `${formatTimecode(kept)} kept${mention(removedSeconds(state), "cut out")}${mention(played - kept, "replayed")}`,
    `exports as ${formatTimecode(outputDurationSeconds(segments))}`,
    ...(isAscendingPlan(segments) ? [] : ["reordered"]),
  ].join(" · ");
}

const TICK_STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600];
const TICKS_WANTED = 8;

export function buildTicks(totalSeconds: number): { percent: number; label: string }[] {
  if (!(totalSeconds > 0)) return [];
  const atLeast = totalSeconds / TICKS_WANTED;
  const step = TICK_STEPS.find((seconds) => seconds >= atLeast) ?? 3600 * Math.ceil(atLeast / 3600);
  return Array.from({ length: Math.floor((totalSeconds + EDIT_EPSILON) / step) + 1 }, (_, index) => ({
    percent: percentOf(index * step, totalSeconds),
    label: formatShortTimecode(index * step),
  }));
}

const LANE_SEPARATION_PERCENT = 7;

export interface PlacedMarker extends ClipMarker {
  /** Along the recording. */
  percent: number;
  lane: number;
  /** The moment was not cut out. */
  kept: boolean;
}

/** The trade's moments in time order, each in the first lane where it has room. */
export function placeMarkers(
  markers: ClipMarker[],
  duration: number,
  segments: EditSegment[],
): PlacedMarker[] {
  const laneEnds: number[] = [];
  return markers
    .toSorted((a, b) => a.offsetSeconds - b.offsetSeconds)
    .map((marker) => {
      const percent = percentOf(marker.offsetSeconds, duration);
      const free = laneEnds.findIndex((last) => percent - last >= LANE_SEPARATION_PERCENT);
      const lane = free < 0 ? laneEnds.length : free;
      laneEnds[lane] = percent;
      const kept = segments.length === 0 || mapSourceToOutput(segments, marker.offsetSeconds).length > 0;
      return { ...marker, percent, lane, kept };
    });
}

/** In a box of 100 by 100, the highest P&L at the top. */
export interface PnlCurve {
  points: string;
  /** Absent where the readings of a merged clip's trades have different units, which no figure covers. */
  extremes?: { min: number; max: number; unit: PnlUnit };
  /** Only when the curve crosses zero. */
  zeroPercent?: number;
}

export function buildPnlCurve(samples: PnlSample[] | undefined, duration: number): PnlCurve | undefined {
  if (!samples || samples.length < 2 || !(duration > 0)) return undefined;
  const min = samples.reduce((least, { pnl }) => Math.min(least, pnl), Number.POSITIVE_INFINITY);
  const max = samples.reduce((most, { pnl }) => Math.max(most, pnl), Number.NEGATIVE_INFINITY);
  const height = (pnl: number) => (max === min ? 50 : 100 - ((pnl - min) / (max - min)) * 100);
  const points = samples
    .toSorted((a, b) => a.atSeconds - b.atSeconds)
    .map(({ atSeconds, pnl }) => `${percentOf(atSeconds, duration).toFixed(3)},${height(pnl).toFixed(3)}`)
    .join(" ");
  const [{ unit }] = samples as [PnlSample];
  return {
    points,
    extremes: samples.every((sample) => sample.unit === unit) ? { min, max, unit } : undefined,
    zeroPercent: min < 0 && max > 0 ? height(0) : undefined,
  };
}
