/*
 * Plans the Auto Edit of a merged clip by treating its parts one at a time and joining what comes
 * out. The wanted length is first shared out in whole seconds, and the stretch of each part
 * becomes a planner input whose times count from the start of that part. Planning happens between
 * these steps; afterwards segments and notes are moved back onto the clock of the merged clip. No
 * state is kept between calls, and results have to arrive in the order of the parts, since nothing
 * sorts them here.
 */
import type { AutoEditOptions, AutoEditResult } from "#contract/desktopApi.ts";
import { clamp } from "#model/clamp.ts";
import type { ClipRecord, MergePart } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { formatMergeDuration } from "#model/editing/mergeRules.ts";
import { planOutputSeconds, roundSeconds } from "#model/editing/outputTime.ts";
import { type BarsQuery, barsWindow, type MarketBar } from "./barsCache.ts";
import type { AutoEditInput } from "./planner.ts";
import { profitLevelsAt, resolveTradeLevels } from "./tradeLevels.ts";

/** Auto Edit of a merged clip: every part keeps its own trade, so each is planned on its own. */

export interface PartAutoEditResult {
  part: MergePart;
  planned: AutoEditResult;
  dataSource: string;
}

const MIN_PART_TARGET_SECONDS = 5;
const EPSILON = 1e-9;
const SOURCE_RANK = { timing: 0, pnl: 1, bars: 2 } as const;

/** Shares the wanted length among the parts, in whole seconds. */
export function splitAutoEditBudget(
  parts: readonly Pick<MergePart, "durationSeconds">[],
  targetSeconds: number,
): number[] {
  if (parts.length === 0) return [];
  const target = Number.isFinite(targetSeconds) ? Math.max(0, Math.round(targetSeconds)) : 0;
  // A length that is not a positive finite number weighs nothing, yet its part still gets the
  // minimum share before rounding.
  const weights = parts.map(({ durationSeconds: length }) =>
    Number.isFinite(length) && length > 0 ? length : 0,
  );
  // The minimum shrinks to an equal share when the target is small, so the minimums together
  // cannot exceed it: 12 seconds for four parts give 3 each instead of 5.
  const floor = Math.min(MIN_PART_TARGET_SECONDS, target / parts.length);
  return wholeSeconds(proportionalShares(weights, target, floor), weights, target);
}

/**
 * Pins one part at the floor per pass and shares the rest again, because each pin leaves less for
 * the others. Lengths 100, 10 and 10 with target 30 and floor 5 start as 25, 2.5 and 2.5, and end
 * as 20, 5 and 5. Every pass pins another part or returns, so the loop ends.
 */
function proportionalShares(weights: readonly number[], target: number, floor: number): number[] {
  const pinned = new Set<number>();
  for (;;) {
    const open = weights.filter((_, index) => !pinned.has(index));
    const openWeight = open.reduce((sum, weight) => sum + weight, 0);
    const pool = Math.max(0, target - pinned.size * floor);
    const shares = weights.map((weight, index) => {
      if (pinned.has(index)) return floor;
      return openWeight > 0 ? (pool * weight) / openWeight : pool / Math.max(1, open.length);
    });
    const short = shares.findIndex((share, index) => !pinned.has(index) && share < floor);
    if (short < 0) return shares;
    pinned.add(short);
  }
}

function wholeSeconds(shares: readonly number[], weights: readonly number[], target: number): number[] {
  // The epsilon keeps a share such as 4.9999999999 from losing a whole second to floating point.
  const whole = shares.map((share) => Math.max(0, Math.floor(share + EPSILON)));
  const heaviestFirst = weights.map((_, index) => index).sort((a, b) => weights[b]! - weights[a]!);
  const missing = target - whole.reduce((sum, seconds) => sum + seconds, 0);
  // Seconds lost to rounding down go to the longest parts first, ties in part order. Three equal
  // parts of an 8 second target have 2 each, and the missing 2 make it 3, 3, 2.
  for (let i = 0; i < missing; i++) whole[heaviestFirst[i % heaviestFirst.length]!]! += 1;
  return whole;
}

export const partBarsWindow = ({ symbol, timeline }: MergePart): BarsQuery =>
  barsWindow(symbol, buildMediaTimeline(timeline));

export function partAutoEditInput(
  clip: Pick<ClipRecord, "markers" | "pnlTimeline" | "levelTimeline" | "lostFootage">,
  part: MergePart,
  options: AutoEditOptions,
  bars?: readonly MarketBar[],
): AutoEditInput {
  const { offsetSeconds: from, durationSeconds } = part;
  // The end is exclusive, so a moment on the border of two parts belongs to the later one alone,
  // at its second 0.
  const isInside = (at: number) => at >= from && at < from + durationSeconds;
  const samplesOf = <Sample extends { atSeconds: number }>(timeline: readonly Sample[] = []) =>
    timeline
      .filter(({ atSeconds }) => isInside(atSeconds))
      .map((sample) => ({ ...sample, atSeconds: sample.atSeconds - from }));
  const markers = clip.markers
    .filter(({ offsetSeconds }) => isInside(offsetSeconds))
    .map((marker) => ({ ...marker, offsetSeconds: marker.offsetSeconds - from }));
  const pnlTimeline = samplesOf(clip.pnlTimeline);
  const ofPart = {
    ...part,
    id: part.clipId,
    markers,
    pnlTimeline,
    levelTimeline: samplesOf(clip.levelTimeline),
  };
  // Lost stretches are shifted but not filtered by part, so they can start below 0 or lie past the
  // end; the planner limits them when it blanks its cells.
  return {
    sourceDurationSeconds: durationSeconds,
    timeline: buildMediaTimeline(part.timeline),
    trade: resolveTradeLevels(part, bars),
    markers,
    ...(bars && { bars }),
    pnlSamples: pnlTimeline,
    // The planner asks in seconds of the part, which is why the lookup gets the shifted timelines
    // and not those of the clip.
    levelsAt: (second) => profitLevelsAt(ofPart, second),
    lostFootage: clip.lostFootage?.map(({ start, end }) => ({ start: start - from, end: end - from })),
    options,
  };
}

export function combinePartPlans(
  clip: Pick<ClipRecord, "durationSeconds">,
  results: readonly PartAutoEditResult[],
): AutoEditResult {
  const sourceEnd =
    Number.isFinite(clip.durationSeconds) && clip.durationSeconds > 0
      ? clip.durationSeconds
      : Number.POSITIVE_INFINITY;
  const placed = results.map(({ part, planned }) => {
    const from = part.offsetSeconds;
    const to = Math.min(from + part.durationSeconds, sourceEnd);
    // Rounding after the shift could push a time just outside the part, so it is clamped to the
    // part and to the end of the clip. A segment from 5 to 40 in a part at offset 60 lands on 65
    // to 100.
    const onSource = (seconds: number) => clamp(roundSeconds(from + seconds), from, to);
    return {
      segments: planned.plan.segments
        .map((segment) => ({ ...segment, start: onSource(segment.start), end: onSource(segment.end) }))
        .filter(({ start, end }) => end > start),
      notes: planned.notes.map((note) => ({ ...note, atSeconds: onSource(note.atSeconds) })),
    };
  });
  const segments = placed.flatMap((part) => part.segments);
  const estimated = roundSeconds(planOutputSeconds(segments));
  // Parts without an overrun drop out, while a reported 0 stays, so the merged result still tells
  // that a part was strained.
  const overBudget = results.flatMap(({ planned }) => planned.overBudgetSeconds ?? []);
  return {
    plan: { sourceDurationSeconds: clip.durationSeconds, estimatedDurationSeconds: estimated, segments },
    source: weakestSource(results),
    dataSource: results.map(({ dataSource }) => dataSource).join(" · "),
    summary: [
      "Auto Edit",
      `${results.length} clips`,
      `${formatMergeDuration(clip.durationSeconds)} → ${formatMergeDuration(estimated)}`,
      `${segments.length} ${segments.length === 1 ? "segment" : "segments"}`,
    ].join(" · "),
    notes: placed.flatMap((part) => part.notes),
    ...(overBudget.length > 0 && {
      overBudgetSeconds: roundSeconds(overBudget.reduce((sum, seconds) => sum + seconds, 0)),
    }),
  };
}

function weakestSource(results: readonly PartAutoEditResult[]): AutoEditResult["source"] {
  const sources = results.map(({ planned }) => planned.source);
  // The joined plan is only as well founded as its poorest part: one part planned from timing
  // makes the whole "timing", as does an empty list.
  return sources.sort((a, b) => SOURCE_RANK[a] - SOURCE_RANK[b])[0] ?? "timing";
}
