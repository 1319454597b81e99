import type { ClipEditSegmentKind } from "#model/editing/editSegments.ts";
import type { AutoEditSignal } from "./signal.ts";

/**
 * Fits runs of like cells into a length: quiet chart always goes, then one tier at a time, the least telling
 * first, is sped up and, when that is not enough, cut.
 */

export type Tier = "event" | "hot" | "warm" | "cool" | "quiet";

/** Cells `from` to `to`, both included. */
export interface PlanRun {
  from: number;
  to: number;
  tier: Tier;
  kind: ClipEditSegmentKind;
  /** Lies where price came closest to a level, and plays slower for it. */
  slow: boolean;
}

export interface PlanCut {
  atSeconds: number;
  sourceSeconds: number;
}

interface Speeds {
  cool: number;
  warm: number;
  hot: number;
  eventOther: number;
  eventPrimary: number;
}
export interface SolvedSpeeds extends Speeds {
  maxSpeed: number;
}

export interface SolveOutcome {
  runs: PlanRun[];
  cuts: PlanCut[];
  solved: SolvedSpeeds;
  fits: boolean;
  /** The last resort had to narrow events or drop runs. */
  squeezed: boolean;
  /** Output length before the last resort. */
  neededSeconds: number;
}

export const MIN_SEGMENT_OUTPUT_SECONDS = 0.4;
export const MIN_SEGMENT_SOURCE_SECONDS = 1.5;
const MIN_COOL_SPEED = 4;
const BASE_WARM_SPEED = 4;
const SPEED_STEP = 0.5;
const BUDGET_MARGIN_SECONDS = 0.25;
const EVENT_TRIM_CELLS = 2;
const EPSILON = 1e-9;
const BUDGET_TOLERANCE = 1e-6;

const STAGES: { raise: keyof Speeds; cut?: Tier }[] = [
  { raise: "cool", cut: "cool" },
  { raise: "warm", cut: "warm" },
  { raise: "hot", cut: "hot" },
  { raise: "eventOther" },
  { raise: "eventPrimary" },
];

const roundSpeed = (speed: number) => Math.round(speed * 1000) / 1000;

/** The speed, at most the cap, on the half-step grid. */
export function onGrid(speed: number, cap: number): number {
  const steps = Math.floor(Math.min(speed, cap) / SPEED_STEP + EPSILON);
  return Math.max(SPEED_STEP, roundSpeed(steps * SPEED_STEP));
}

export const runSourceSeconds = (run: Pick<PlanRun, "from" | "to">, durationSeconds: number): number =>
  Math.min(run.to + 1, durationSeconds) - run.from;

const isPrimaryEvent = (run: PlanRun) => run.kind === "entry" || run.kind === "exit";

function tierSpeed(run: PlanRun, speeds: SolvedSpeeds): number {
  switch (run.tier) {
    case "event":
      return isPrimaryEvent(run) ? speeds.eventPrimary : speeds.eventOther;
    case "hot":
      return run.slow ? Math.max(SPEED_STEP, speeds.hot / 2) : speeds.hot;
    case "warm":
      return speeds.warm;
    case "cool":
      return speeds.cool;
    case "quiet":
      return speeds.maxSpeed;
  }
}

/** No run is sped up so far that the eye misses it. */
export function runSpeed(run: PlanRun, durationSeconds: number, speeds: SolvedSpeeds): number {
  const cap = Math.max(SPEED_STEP, runSourceSeconds(run, durationSeconds) / MIN_SEGMENT_OUTPUT_SECONDS);
  return onGrid(tierSpeed(run, speeds), cap);
}

export function solveWithCuts(
  allRuns: readonly PlanRun[],
  durationSeconds: number,
  targetSeconds: number,
  maxSpeed: number,
  signal: Pick<AutoEditSignal, "event" | "interest">,
  /** What splitting at the recording's holes may cost. */
  reserveSeconds: number,
): SolveOutcome {
  const budget = Math.max(0, targetSeconds - BUDGET_MARGIN_SECONDS - reserveSeconds);
  let runs = [...allRuns];
  const cuts: PlanCut[] = [];
  let solved: SolvedSpeeds = {
    cool: MIN_COOL_SPEED,
    warm: BASE_WARM_SPEED,
    hot: 1,
    eventOther: 1,
    eventPrimary: 1,
    maxSpeed,
  };

  const sourceSeconds = (run: PlanRun) => runSourceSeconds(run, durationSeconds);
  const outputOf = (run: PlanRun, speeds = solved) =>
    sourceSeconds(run) / runSpeed(run, durationSeconds, speeds);
  const output = (speeds = solved) => runs.reduce((sum, run) => sum + outputOf(run, speeds), 0);
  const fits = (speeds = solved) => output(speeds) <= budget + BUDGET_TOLERANCE;
  const holdsEvent = (run: PlanRun) => signal.event.subarray(run.from, run.to + 1).includes(1);
  const cutOut = (run: PlanRun) => cuts.push({ atSeconds: run.from, sourceSeconds: sourceSeconds(run) });
  const replace = (run: PlanRun, kept: PlanRun[]) => runs.splice(runs.indexOf(run), 1, ...kept);

  const cutQuiet = () => {
    const kept = runs.filter((run) => run.tier !== "quiet" || holdsEvent(run));
    if (kept.length === 0) return;
    for (const run of runs) if (!kept.includes(run)) cutOut(run);
    runs = kept;
  };

  /** The lowest speed of one tier at which everything fits, else its top speed. */
  const raise = (key: keyof Speeds): boolean => {
    const from = solved[key];
    const to = Math.max(from, maxSpeed);
    const at = (steps: number) => ({ ...solved, [key]: roundSpeed(from + steps * SPEED_STEP) });
    let low = 0;
    let high = Math.max(0, Math.round((to - from) / SPEED_STEP));
    if (!fits(at(high))) {
      solved = { ...solved, [key]: to };
      return false;
    }
    while (low < high) {
      const middle = Math.floor((low + high) / 2);
      if (fits(at(middle))) high = middle;
      else low = middle + 1;
    }
    solved = at(low);
    return true;
  };

  const meanInterest = (run: PlanRun) => {
    let sum = 0;
    for (let i = run.from; i <= run.to; i++) sum += signal.interest[i]!;
    return sum / (run.to - run.from + 1);
  };

  /** Cuts the dullest runs of a tier, the longest first among equals, and shortens the last one to fit. */
  const cutTier = (tier: Tier): boolean => {
    const dullestFirst = runs
      .filter((run) => run.tier === tier && !holdsEvent(run))
      .map((run) => ({ run, mean: meanInterest(run) }))
      .sort((a, b) =>
        Math.abs(a.mean - b.mean) > EPSILON ? a.mean - b.mean : sourceSeconds(b.run) - sourceSeconds(a.run),
      );
    for (const { run } of dullestFirst) {
      const slack = budget - (output() - outputOf(run));
      const trimmed = slack > EPSILON ? trimToBudget(run, slack, outputOf) : undefined;
      if (trimmed) {
        replace(run, trimmed.runs);
        cuts.push(trimmed.cut);
        return true;
      }
      if (runs.length === 1) return false;
      replace(run, []);
      cutOut(run);
      if (fits()) return true;
    }
    return false;
  };

  const widest = (among: PlanRun[]) =>
    among.reduce<PlanRun | undefined>(
      (best, run) => (!best || outputOf(run) > outputOf(best) + EPSILON ? run : best),
      undefined,
    );

  /** The last resort: events narrowed to their core, then whole runs dropped, then the last one trimmed. */
  const squeeze = (): boolean => {
    let changed = false;
    while (!fits()) {
      const run = widest(
        runs.filter((each) => holdsEvent(each) && each.to - each.from + 1 > EVENT_TRIM_CELLS),
      );
      if (!run) break;
      const narrowed = narrowToEvent(run, durationSeconds, signal);
      replace(run, [narrowed.run]);
      cuts.push(...narrowed.cuts);
      changed = true;
    }
    while (!fits() && runs.length > 1) {
      const run = widest(runs.filter((each) => !isPrimaryEvent(each)));
      if (!run) break;
      replace(run, []);
      cutOut(run);
      changed = true;
    }
    if (!fits() && runs.length === 1) {
      const trimmed = trimToBudget(runs[0]!, budget, outputOf);
      if (trimmed) {
        runs = trimmed.runs;
        cuts.push(trimmed.cut);
        changed = true;
      }
    }
    return changed;
  };

  const answer = (squeezed: boolean, neededSeconds = output()): SolveOutcome => ({
    runs,
    cuts,
    solved,
    fits: fits(),
    squeezed,
    neededSeconds,
  });

  cutQuiet();
  if (fits()) return answer(false);
  for (const { raise: key, cut } of STAGES) if (raise(key) || (cut && cutTier(cut))) return answer(false);
  const neededSeconds = output();
  return answer(squeeze(), neededSeconds);
}

/** Keeps the end of a run, which leads up to what comes next; nothing when no part of it would fit. */
function trimToBudget(
  run: PlanRun,
  outputSeconds: number,
  outputOf: (run: PlanRun) => number,
): { runs: PlanRun[]; cut: PlanCut } | undefined {
  for (let from = run.from + 1; from < run.to; from++) {
    const kept = { ...run, from };
    if (outputOf(kept) <= outputSeconds)
      return { runs: [kept], cut: { atSeconds: run.from, sourceSeconds: from - run.from } };
  }
  return undefined;
}

/** The two cells in the middle of the run's event. */
function narrowToEvent(run: PlanRun, durationSeconds: number, signal: Pick<AutoEditSignal, "event">) {
  const cells = signal.event.subarray(run.from, run.to + 1);
  const first = run.from + Math.max(0, cells.indexOf(1));
  const last = cells.includes(1) ? run.from + cells.lastIndexOf(1) : run.to;
  let to = Math.min(run.to, Math.floor((first + last) / 2) + 1);
  const from = Math.max(run.from, to - 1);
  to = Math.min(run.to, from + 1);
  const cuts: PlanCut[] = [];
  if (from > run.from) cuts.push({ atSeconds: run.from, sourceSeconds: from - run.from });
  if (to < run.to)
    cuts.push({ atSeconds: to + 1, sourceSeconds: Math.min(run.to + 1, durationSeconds) - (to + 1) });
  return { run: { ...run, from, to }, cuts };
}
