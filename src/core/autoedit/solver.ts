import type { ClipEditSegmentKind } from "#model/editing/editSegments.ts";
import type { AutoEditSignal } from "./signal.ts";

/**
 * Fits a clip into a length. Its seconds come in runs of one tier, which says how much happens in them. Quiet chart is
 * always cut. Then one tier after the other, the dullest first, is sped up and, when that is not enough, cut. A scene
 * that would be over too soon to follow is cut, too, and leaves its time to the rest.
 */

export type Tier = "event" | "hot" | "warm" | "cool" | "quiet";

/** The seconds `from` to `to` of the source, both included. */
export interface PlanRun {
  from: number;
  to: number;
  tier: Tier;
  kind: ClipEditSegmentKind;
  /** Lies where price came closest to a level, and plays at half speed, or no faster than it happened. */
  slow: boolean;
}

export interface PlanCut {
  atSeconds: number;
  sourceSeconds: number;
}

type Signal = Pick<AutoEditSignal, "event" | "interest">;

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

/** Runs that follow one another without a cut, at the same speed. */
interface Scene {
  runs: PlanRun[];
  speed: number;
  seconds: number;
}

export const MIN_SEGMENT_OUTPUT_SECONDS = 0.4;
export const MIN_SEGMENT_SOURCE_SECONDS = 1.5;
/** A shorter scene is a flash that nobody can follow. */
const SHORTEST_SCENE_SECONDS = 1;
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

const SLOWEST: Speeds = {
  cool: MIN_COOL_SPEED,
  warm: BASE_WARM_SPEED,
  hot: 1,
  eventOther: 1,
  eventPrimary: 1,
};

const roundSpeed = (speed: number) => Math.round(speed * 1000) / 1000;

/** Rounds a speed down to a multiple of a half, and to no more than the cap. */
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
      return run.slow ? Math.min(1, speeds.hot / 2) : speeds.hot;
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
  runs: readonly PlanRun[],
  durationSeconds: number,
  targetSeconds: number,
  maxSpeed: number,
  signal: Signal,
  /** Output seconds to keep free, as splitting the plan at the recording's holes may make it longer. */
  reserveSeconds: number,
): SolveOutcome {
  const budget = Math.max(0, targetSeconds - BUDGET_MARGIN_SECONDS - reserveSeconds);
  return new Fitting([...runs], durationSeconds, budget, maxSpeed, signal).solve();
}

/** Fits runs into a budget of output seconds. Holds the runs that are left, and how fast each tier plays. */
class Fitting {
  private readonly cuts: PlanCut[] = [];
  private speeds: SolvedSpeeds;
  private squeezed = false;

  constructor(
    private runs: PlanRun[],
    private readonly durationSeconds: number,
    private readonly budget: number,
    maxSpeed: number,
    private readonly signal: Signal,
  ) {
    this.speeds = { ...SLOWEST, maxSpeed };
  }

  solve(): SolveOutcome {
    this.cutQuiet();
    const neededSeconds = this.fit();
    for (let flash = this.shortestFlash(); flash; flash = this.shortestFlash()) {
      for (const run of flash.runs) this.cutOut(run);
      this.fit();
    }
    const { runs, cuts, speeds: solved, squeezed } = this;
    return { runs, cuts, solved, fits: this.fits(), squeezed, neededSeconds };
  }

  /** Speeds up and cuts until all fits. Answers how long the output would be without the last resort. */
  private fit(): number {
    this.speeds = { ...this.speeds, ...SLOWEST };
    const fitted =
      this.fits() || STAGES.some(({ raise, cut }) => this.raise(raise) || (cut && this.cutTier(cut)));
    const neededSeconds = this.output();
    const cutsBefore = this.cuts.length;
    if (!fitted) this.squeeze();
    this.squeezed ||= this.cuts.length > cutsBefore;
    return neededSeconds;
  }

  /** The shortest scene without an event that is too short to follow, unless it is all that there is. */
  private shortestFlash(): Scene | undefined {
    const scenes: Scene[] = [];
    for (const run of this.runs) {
      const speed = runSpeed(run, this.durationSeconds, this.speeds);
      const seconds = this.outputOf(run);
      const last = scenes.at(-1);
      if (last?.speed === speed && last.runs.at(-1)!.to + 1 === run.from) {
        last.runs.push(run);
        last.seconds += seconds;
      } else scenes.push({ runs: [run], speed, seconds });
    }
    if (scenes.length === 1) return undefined;
    return scenes
      .filter(({ seconds }) => seconds < SHORTEST_SCENE_SECONDS - EPSILON)
      .sort((a, b) => a.seconds - b.seconds)
      .find(({ runs }) => !runs.some((run) => this.holdsEvent(run)));
  }

  private cutQuiet(): void {
    const isKept = (run: PlanRun) => run.tier !== "quiet" || this.holdsEvent(run);
    if (!this.runs.some(isKept)) return;
    for (const run of this.runs.filter((each) => !isKept(each))) this.cutOut(run);
  }

  /** Speeds a tier up until everything fits, or as far as it may go. Answers whether everything fits. */
  private raise(tier: keyof Speeds): boolean {
    const from = this.speeds[tier];
    const to = Math.max(from, this.speeds.maxSpeed);
    const at = (steps: number) => ({ ...this.speeds, [tier]: roundSpeed(from + steps * SPEED_STEP) });
    let low = 0;
    let high = Math.max(0, Math.round((to - from) / SPEED_STEP));
    if (!this.fits(at(high))) {
      this.speeds = { ...this.speeds, [tier]: to };
      return false;
    }
    while (low < high) {
      const middle = Math.floor((low + high) / 2);
      if (this.fits(at(middle))) high = middle;
      else low = middle + 1;
    }
    this.speeds = at(low);
    return true;
  }

  /**
   * Cuts runs of a tier until everything fits, the dullest first, then the longest; those where price came closest to a
   * level go last. The last one is only shortened when a part of it fits.
   */
  private cutTier(tier: Tier): boolean {
    const dullestFirst = this.runs
      .filter((run) => run.tier === tier && !this.holdsEvent(run))
      .map((run) => ({ run, mean: this.meanInterest(run), seconds: this.sourceSeconds(run) }))
      .sort(
        (a, b) =>
          Number(a.run.slow) - Number(b.run.slow) ||
          (Math.abs(a.mean - b.mean) > EPSILON ? a.mean - b.mean : b.seconds - a.seconds),
      );
    for (const { run } of dullestFirst) {
      if (this.trim(run, this.budget - (this.output() - this.outputOf(run)))) return true;
      if (this.runs.length === 1) return false;
      this.cutOut(run);
      if (this.fits()) return true;
    }
    return false;
  }

  /** The last resort: events narrowed to their core, then whole runs dropped, then the last one trimmed. */
  private squeeze(): void {
    const isWide = (run: PlanRun) => this.holdsEvent(run) && run.to - run.from + 1 > EVENT_TRIM_CELLS;
    for (let run = this.longest(isWide); run && !this.fits(); run = this.longest(isWide)) {
      const narrowed = narrowToEvent(run, this.durationSeconds, this.signal);
      this.replace(run, [narrowed.run], narrowed.cuts);
    }
    const isMinor = (run: PlanRun) => !isPrimaryEvent(run);
    for (let run = this.longest(isMinor); run && !this.fits(); run = this.longest(isMinor)) {
      if (this.runs.length === 1) break;
      this.cutOut(run);
    }
    if (!this.fits() && this.runs.length === 1) this.trim(this.runs[0]!, this.budget);
  }

  private longest(isWanted: (run: PlanRun) => boolean): PlanRun | undefined {
    return this.runs
      .filter(isWanted)
      .reduce<PlanRun | undefined>(
        (best, run) => (!best || this.outputOf(run) > this.outputOf(best) + EPSILON ? run : best),
        undefined,
      );
  }

  /** Keeps the end of a run, which leads up to what comes next; false when no part of it would fit. */
  private trim(run: PlanRun, outputSeconds: number): boolean {
    for (let from = run.from + 1; from < run.to; from++) {
      const kept = { ...run, from };
      if (this.outputOf(kept) > outputSeconds) continue;
      this.replace(run, [kept], [{ atSeconds: run.from, sourceSeconds: from - run.from }]);
      return true;
    }
    return false;
  }

  private cutOut(run: PlanRun): void {
    this.replace(run, [], [{ atSeconds: run.from, sourceSeconds: this.sourceSeconds(run) }]);
  }

  private replace(run: PlanRun, kept: PlanRun[], cuts: PlanCut[]): void {
    this.runs.splice(this.runs.indexOf(run), 1, ...kept);
    this.cuts.push(...cuts);
  }

  private fits(speeds = this.speeds): boolean {
    return this.output(speeds) <= this.budget + BUDGET_TOLERANCE;
  }

  private output(speeds = this.speeds): number {
    return this.runs.reduce((sum, run) => sum + this.outputOf(run, speeds), 0);
  }

  private outputOf(run: PlanRun, speeds = this.speeds): number {
    return this.sourceSeconds(run) / runSpeed(run, this.durationSeconds, speeds);
  }

  private sourceSeconds(run: PlanRun): number {
    return runSourceSeconds(run, this.durationSeconds);
  }

  private holdsEvent({ from, to }: PlanRun): boolean {
    return this.signal.event.subarray(from, to + 1).includes(1);
  }

  private meanInterest({ from, to }: PlanRun): number {
    const cells = this.signal.interest.subarray(from, to + 1);
    return cells.reduce((sum, interest) => sum + interest, 0) / cells.length;
  }
}

/** Shortens a run to the two seconds in the middle of its event. */
function narrowToEvent(run: PlanRun, durationSeconds: number, signal: Signal) {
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
