/*
 * Turns a clip into a list of segments with speeds that together last about as long as wanted. The
 * clip is measured in cells of one second; cells that are alike become runs, runs too short to
 * follow are folded into a neighbour, and the solver picks cuts and speeds. What remains is joined
 * into segments, split where the recording has holes, and described in a summary and notes. The
 * signal is built anew for each call and blanked in place where footage is lost, which has to
 * happen before slow windows and runs are read from it.
 */
import type { AutoEditNote, AutoEditOptions, AutoEditResult } from "#contract/desktopApi.ts";
import { clamp } from "#model/clamp.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipEditSegmentKind, EditSegment } from "#model/editing/editSegments.ts";
import type { MediaTimeline } from "#model/editing/mediaTimeline.ts";
import { planOutputSeconds, roundSeconds } from "#model/editing/outputTime.ts";
import { formatDuration } from "#model/tradeFigures.ts";
import { type AutoEditSignal, buildSignal, gridLength, type SignalInput } from "./signal.ts";
import {
  MIN_SEGMENT_OUTPUT_SECONDS,
  MIN_SEGMENT_SOURCE_SECONDS,
  onGrid,
  type PlanCut,
  type PlanRun,
  runSourceSeconds,
  runSpeed,
  type SolvedSpeeds,
  solveWithCuts,
  type Tier,
} from "./solver.ts";

/** Cuts a clip down to a chosen length around what happened in the trade. Same input, same plan. */

export interface AutoEditInput extends Omit<SignalInput, "timeline"> {
  timeline: MediaTimeline;
  lostFootage?: ClipRecord["lostFootage"];
  options: AutoEditOptions;
}

const HOT_INTEREST = 0.75;
const WARM_INTEREST = 0.35;
const SLOW_WINDOW_CELLS = 3;
const EPSILON = 1e-9;

/**
 * Order of importance, used to measure how far apart two tiers are when a short run looks for a
 * neighbour.
 */
const TIER_RANK: Record<Tier, number> = { event: 0, hot: 1, warm: 2, cool: 3, quiet: 4 };
/** A segment that was joined from several runs gets the kind of the highest rank among them. */
const KIND_RANK: Record<ClipEditSegmentKind, number> = {
  gap: 6,
  entry: 5,
  exit: 5,
  reversal: 5,
  add: 4,
  partial: 4,
  setup: 4,
  "near-target": 3,
  "near-stop": 3,
  quiet: 2,
  context: 1,
};

export function planAutoEdit(input: AutoEditInput): AutoEditResult {
  const { options, timeline } = input;
  // A length that is not finite or is negative counts as 0, which leads to an empty plan without
  // notes.
  const duration = Number.isFinite(input.sourceDurationSeconds)
    ? Math.max(0, input.sourceDurationSeconds)
    : 0;
  const cells = gridLength(duration);
  const signal = buildSignal({ ...input, sourceDurationSeconds: duration });
  for (const { start, end } of input.lostFootage ?? []) forget(signal, start, end);

  const slow = options.slowNearLevels ? slowWindows(signal, cells) : [];
  const runs = mergeStubs(buildRuns(signal, slow, cells, options.keepEventsRealTime), duration);
  const gaps = innerGaps(timeline, duration);
  const { targetSeconds, maxSpeed } = options;
  // Splitting at a hole can slow the pieces down, and that happens after solving. The solver
  // therefore gets a reserve of one shortest piece per hole, so that the later slowdown still fits
  // the target.
  const reserve = gaps.length * MIN_SEGMENT_OUTPUT_SECONDS;
  const outcome = solveWithCuts(runs, duration, targetSeconds, maxSpeed, signal, reserve);

  // Uses the runs of the outcome, not the ones passed in, since the solver may have cut some.
  const segments = withGapCuts(assemble(outcome.runs, outcome.solved, duration), gaps, duration);
  // Measured after the split, because slowed pieces make the plan longer than the solved speeds
  // suggest.
  const estimated = planOutputSeconds(segments);
  const cuts = mergeCuts(outcome.cuts);
  // An empty clip is never reported as strained, whatever the solver says about it.
  const strained = cells > 0 && (outcome.squeezed || !outcome.fits);
  return {
    plan: {
      sourceDurationSeconds: roundSeconds(duration),
      estimatedDurationSeconds: roundSeconds(estimated),
      segments,
    },
    source: signal.source,
    summary: buildSummary(duration, estimated, segments, cuts, signal, options.slowNearLevels),
    notes: cells === 0 ? [] : buildNotes(cuts, strained, options.targetSeconds, segments, signal),
    ...(strained && {
      overBudgetSeconds: roundSeconds(Math.max(0, outcome.neededSeconds - options.targetSeconds)),
    }),
  };
}

/** Makes a stretch quiet, so that it is cut: nothing can be shown of what was lost. */
function forget(signal: AutoEditSignal, start: number, end: number): void {
  // Widens to whole cells, so a cell that is lost only in part goes too: 60.4 to 62.1 blanks cells
  // 60, 61 and 62.
  const [from, to] = [Math.max(0, Math.floor(start)), Math.max(0, Math.ceil(end))];
  signal.quiet.fill(1, from, to);
  for (const measure of [signal.interest, signal.event, signal.nearTarget, signal.nearStop])
    measure.fill(0, from, to);
  for (const closest of ["closestTargetSecond", "closestStopSecond"] as const) {
    // Without a closest second the fallback is the exclusive end, which fails the test below and
    // leaves the signal as it is.
    const second = signal[closest] ?? to;
    if (second >= from && second < to) signal[closest] = undefined;
  }
}

type SlowWindows = (ClipEditSegmentKind | undefined)[];

/** The seconds around the moment when price came closest to each level, with what to call them. */
function slowWindows({ closestTargetSecond, closestStopSecond }: AutoEditSignal, cells: number): SlowWindows {
  const slow: SlowWindows = new Array(cells).fill(undefined);
  const mark = (closest: number | undefined, kind: ClipEditSegmentKind) => {
    if (closest === undefined) return;
    // The window is pushed inward at the edges to keep its three cells: with 100 cells, a closest
    // second of 99 marks 97 to 99, and 79 marks 78 to 80.
    const from = clamp(closest - 1, 0, Math.max(0, cells - SLOW_WINDOW_CELLS));
    slow.fill(kind, from, from + SLOW_WINDOW_CELLS);
  };
  mark(closestTargetSecond, "near-target");
  // Marked last, so where both windows overlap the cells are called near the stop.
  mark(closestStopSecond, "near-stop");
  return slow;
}

function buildRuns(
  signal: AutoEditSignal,
  slow: SlowWindows,
  cells: number,
  eventsInRealTime: boolean,
): PlanRun[] {
  // Both ends of a run are inclusive cell numbers, so a run from 3 to 5 covers seconds 3 up to 6.
  const runs: PlanRun[] = [];
  for (let i = 0; i < cells; i++) {
    const isEvent = signal.event[i] === 1;
    // An event cell is never slowed, even if price came closest to a level in that very second.
    const slowKind = isEvent ? undefined : slow[i];
    // When events need not play in real time, their cells are rated by interest like the others
    // but keep the kind of the event.
    const tier = isEvent && eventsInRealTime ? "event" : slowKind ? "hot" : tierOf(signal, i);
    const kind = isEvent ? (signal.eventKind[i] ?? "context") : (slowKind ?? kindOf(signal, i));
    const next: PlanRun = { from: i, to: i, tier, kind, slow: slowKind !== undefined };
    const last = runs.at(-1);
    if (last && isAlike(last, next)) last.to = i;
    else runs.push(next);
  }
  return runs;
}

function tierOf(signal: AutoEditSignal, cell: number): Tier {
  const interest = signal.interest[cell]!;
  if (interest >= HOT_INTEREST) return "hot";
  if (interest >= WARM_INTEREST) return "warm";
  // Quiet counts only below the warm limit, so a still second with an interest of 0.4 remains
  // warm.
  return signal.quiet[cell] ? "quiet" : "cool";
}

function kindOf(signal: AutoEditSignal, cell: number): ClipEditSegmentKind {
  if (signal.nearTarget[cell]) return "near-target";
  if (signal.nearStop[cell]) return "near-stop";
  return signal.quiet[cell] ? "quiet" : "context";
}

const isAlike = (a: PlanRun, b: PlanRun) => a.tier === b.tier && a.kind === b.kind && a.slow === b.slow;

/** Folds runs too short to follow into the neighbour that matters about as much. */
function mergeStubs(allRuns: readonly PlanRun[], duration: number): PlanRun[] {
  const runs = allRuns.map((run) => ({ ...run }));
  const isStub = (run: PlanRun) => runSourceSeconds(run, duration) < MIN_SEGMENT_SOURCE_SECONDS - EPSILON;
  while (runs.length > 1) {
    const at = runs.findIndex(isStub);
    if (at < 0) break;
    const stub = runs[at]!;
    const previous = runs[at - 1];
    const next = runs[at + 1];
    const distance = (other: PlanRun | undefined) =>
      other ? Math.abs(TIER_RANK[other.tier] - TIER_RANK[stub.tier]) : Number.POSITIVE_INFINITY;
    // A tie goes to the earlier neighbour: a warm stub between hot and cool is one rank from each
    // and joins the hot run. A stub at the start has only the next run, which exists because at
    // least two are left.
    if (previous && distance(previous) <= distance(next)) previous.to = stub.to;
    else next!.from = stub.from;
    runs.splice(at, 1);
    // With the stub gone its two neighbours touch, and they may be alike; left apart, they would
    // count as two runs and could look too short on their own.
    const [left, right] = [runs[at - 1], runs[at]];
    if (left && right && isAlike(left, right)) {
      left.to = right.to;
      runs.splice(at, 1);
    }
  }
  return runs;
}

/** The seconds of the source at which the picture jumps, as some time was not recorded there. */
const innerGaps = ({ gaps }: MediaTimeline, duration: number): number[] =>
  gaps
    .map((gap) => gap.mediaOffsetSeconds)
    .filter((at) => at > EPSILON && at < duration - EPSILON)
    .sort((a, b) => a - b);

function assemble(runs: readonly PlanRun[], speeds: SolvedSpeeds, duration: number): EditSegment[] {
  const segments: EditSegment[] = [];
  for (const run of runs) {
    const start = run.from;
    // The last cell can be a partial second: in a clip of 10.4 seconds a run up to cell 10 ends at
    // 10.4, not 11.
    const end = Math.min(run.to + 1, duration);
    if (end - start <= EPSILON) continue;
    const speed = runSpeed(run, duration, speeds);
    const last = segments.at(-1);
    // Runs join only if they touch, so a cut between two runs of equal speed stays a cut.
    if (last?.speed === speed && start - last.end <= EPSILON) {
      last.end = end;
      if (KIND_RANK[run.kind] > KIND_RANK[last.kind]) last.kind = run.kind;
    } else {
      segments.push({ start, end, speed, kind: run.kind });
    }
  }
  // Rounding waits until everything is joined, so that the test for touching compares exact times.
  return segments.map((segment) => rounded(segment, duration));
}

const rounded = (segment: EditSegment, duration: number): EditSegment => ({
  ...segment,
  start: roundSeconds(segment.start),
  end: Math.min(roundSeconds(segment.end), duration),
});

/** Splits segments at the recording's holes, unless a piece would be too short to follow. Short pieces play slower. */
export function withGapCuts(
  segments: readonly EditSegment[],
  gaps: readonly number[],
  duration: number,
): EditSegment[] {
  if (gaps.length === 0) return [...segments];
  const shortest = MIN_SEGMENT_SOURCE_SECONDS - EPSILON;
  return segments.flatMap((segment) => {
    const starts = [segment.start];
    for (const gap of gaps)
      if (gap - starts.at(-1)! >= shortest && segment.end - gap >= shortest) starts.push(gap);
    return starts.map((start, index) => {
      const end = starts[index + 1] ?? segment.end;
      // The second argument is the speed at which the piece would last exactly the shortest output
      // time.
      const speed = onGrid(segment.speed, (end - start) / MIN_SEGMENT_OUTPUT_SECONDS);
      return rounded({ ...segment, start, end, speed }, duration);
    });
  });
}

export function mergeCuts(cuts: readonly PlanCut[]): PlanCut[] {
  const merged: PlanCut[] = [];
  for (const cut of cuts.toSorted((a, b) => a.atSeconds - b.atSeconds)) {
    const last = merged.at(-1);
    // Taking the larger length keeps a cut that lies inside another from shrinking it: 5 seconds
    // at 10 and 1 second at 12 stay 5 seconds at 10.
    if (last && cut.atSeconds <= last.atSeconds + last.sourceSeconds + EPSILON)
      last.sourceSeconds = Math.max(last.sourceSeconds, cut.atSeconds + cut.sourceSeconds - last.atSeconds);
    else merged.push({ ...cut });
  }
  return merged;
}

/**
 * The kind alone is not enough, as a stretch near a level can also play at normal speed or faster.
 */
const isSlowed = (segments: readonly EditSegment[], kind: ClipEditSegmentKind) =>
  segments.some((segment) => segment.kind === kind && segment.speed < 1);

function buildSummary(
  duration: number,
  estimated: number,
  segments: readonly EditSegment[],
  cuts: readonly PlanCut[],
  signal: AutoEditSignal,
  slowNearLevels: boolean,
): string {
  const count = segments.filter(({ start, end }) => end > start).length;
  const cutSeconds = cuts.reduce((sum, cut) => sum + cut.sourceSeconds, 0);
  const pieces = [
    "Auto Edit",
    `${formatDuration(duration)} → ${formatDuration(estimated)}`,
    `${count} ${count === 1 ? "segment" : "segments"}`,
  ];
  if (cutSeconds > EPSILON) pieces.push(`cut ${formatDuration(cutSeconds)}`);
  if (slowNearLevels) {
    const { closestTargetSecond: target, closestStopSecond: stop } = signal;
    if (target !== undefined && isSlowed(segments, "near-target"))
      pieces.push(`slowed near target at ${formatDuration(target)}`);
    if (stop !== undefined && isSlowed(segments, "near-stop"))
      pieces.push(`slowed near stop at ${formatDuration(stop)}`);
  }
  return pieces.join(" · ");
}

function buildNotes(
  cuts: readonly PlanCut[],
  strained: boolean,
  targetSeconds: number,
  segments: readonly EditSegment[],
  signal: AutoEditSignal,
): AutoEditNote[] {
  const notes: AutoEditNote[] = cuts.map(({ atSeconds, sourceSeconds }) => ({
    kind: "cut",
    atSeconds,
    text: `Cut ${formatDuration(sourceSeconds)} of quiet chart at ${formatDuration(atSeconds)}`,
  }));
  if (strained)
    notes.push({
      kind: "over-budget",
      atSeconds: 0,
      text: `Only the entry and exit fit in ${formatDuration(targetSeconds)}.`,
    });
  // The note appears whenever the closest second is known, also with slowing switched off; only
  // the remark on half speed depends on the segments.
  const closest = (kind: "near-target" | "near-stop", level: string, atSeconds: number | undefined) => {
    if (atSeconds === undefined) return;
    const slowed = isSlowed(segments, kind) ? ", so this part plays at half speed" : "";
    notes.push({ kind, atSeconds, text: `Price came closest to your ${level} here${slowed}.` });
  };
  closest("near-target", "target", signal.closestTargetSecond);
  closest("near-stop", "stop", signal.closestStopSecond);
  // Sorting is stable, so at second 0 a cut is told before the note on the length.
  return notes.sort((a, b) => a.atSeconds - b.atSeconds);
}
