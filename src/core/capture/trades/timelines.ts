import type { LevelSample, PnlSample, PnlUnit } from "#model/clip.ts";
import type { ChartLevels } from "./levelStabiliser.ts";
import { sameLevel } from "./tradeMetadata.ts";

const PNL_SAMPLE_MIN_INTERVAL_MS = 500;
const PNL_SAMPLE_LIMIT = 1800;
const LEVEL_SAMPLE_LIMIT = 500;
/** Videos play the seconds around the entry, each fill and the exit in real time, beside what the chart says itself. */
const DETAILED_SECONDS = 5;

/** What one trade was worth and how it was protected, in seconds since its entry. Nothing is interpolated. */
export class TradeTimelines {
  /** The whole trade, evenly thinned. */
  private pnl: PnlSample[] = [];
  /** The last seconds, as they were read. A sample too soon after the one before counts only while it is the last. */
  private latest: PnlSample[] = [];
  private readonly aroundFills = new Set<PnlSample>();
  private filledAt = 0;
  private levels: LevelSample[] = [];
  private minIntervalMs = PNL_SAMPLE_MIN_INTERVAL_MS;
  /** The unit last seen; a reading without one is in the same. */
  private unit?: PnlUnit;

  constructor(private readonly openedAtMs: number) {}

  recordPnl(pnl: number | undefined, toldUnit: PnlUnit | undefined, atMs: number): void {
    const unit = toldUnit ?? this.unit;
    if (pnl === undefined || !unit) return;
    this.unit = unit;
    const sample = { atSeconds: this.secondsSinceEntry(atMs), pnl, unit };
    this.recordDetail(sample);
    const last = this.pnl.at(-1);
    if (last && (isAlike(last, sample) || msBetween(last, sample) < this.minIntervalMs)) return;
    this.pnl.push(sample);
    if (this.pnl.length <= PNL_SAMPLE_LIMIT) return;
    this.pnl = everyOther(this.pnl);
    this.minIntervalMs *= 2;
  }

  /** The position has another size from then on. */
  fill(atMs: number): void {
    this.filledAt = this.secondsSinceEntry(atMs);
    for (const sample of this.latest) this.keepDetail(sample);
  }

  /**
   * The states that the levels settled in; a level missing from an entry was not on the chart. Of a stop that trails the price
   * for hours every other one is dropped, but never the last.
   */
  recordLevels({ takeProfit, stopLoss }: ChartLevels, atMs: number): void {
    const last = this.levels.at(-1);
    if (sameLevel(last?.takeProfit, takeProfit) && sameLevel(last?.stopLoss, stopLoss)) return;
    const atSeconds = this.secondsSinceEntry(atMs);
    this.levels.push({ atSeconds, ...(takeProfit && { takeProfit }), ...(stopLoss && { stopLoss }) });
    if (this.levels.length > LEVEL_SAMPLE_LIMIT) this.levels = everyOther(this.levels);
  }

  /** Both timelines in the seconds of a clip whose trade begins at `entrySeconds`; an absent one means "not recorded". */
  describe(entrySeconds: number): { pnlTimeline?: PnlSample[]; levelTimeline?: LevelSample[] } {
    const place = (seconds: number) => entrySeconds + seconds;
    const pnl = new Set([...this.pnl, ...this.aroundFills, ...this.latest]);
    const inOrder = [...pnl].sort((a, b) => a.atSeconds - b.atSeconds);
    return { pnlTimeline: moveSamples(inOrder, place), levelTimeline: moveSamples(this.levels, place) };
  }

  private recordDetail(sample: PnlSample): void {
    const [before, last] = [this.latest.at(-2), this.latest.at(-1)];
    if (last && isAlike(last, sample)) return;
    if (before && last && msBetween(before, last) < PNL_SAMPLE_MIN_INTERVAL_MS) {
      this.latest.pop();
      this.aroundFills.delete(last);
    }
    const since = sample.atSeconds - DETAILED_SECONDS;
    this.latest = [...this.latest.filter(({ atSeconds }) => atSeconds > since), sample];
    if (this.filledAt > since) this.keepDetail(sample);
  }

  private keepDetail(sample: PnlSample): void {
    if (this.aroundFills.size < PNL_SAMPLE_LIMIT) this.aroundFills.add(sample);
  }

  private secondsSinceEntry(atMs: number): number {
    return Math.max(0, atMs - this.openedAtMs) / 1000;
  }
}

const isAlike = (one: PnlSample, other: PnlSample): boolean =>
  one.pnl === other.pnl && one.unit === other.unit;

const msBetween = (one: PnlSample, other: PnlSample): number =>
  Math.round((other.atSeconds - one.atSeconds) * 1000);

/** From the first on. */
const everyOther = <T>(samples: T[]): T[] => samples.filter((_, index) => index % 2 === 0);

/** The samples on another clock. */
export const moveSamples = <T extends { atSeconds: number }>(
  samples: T[] | undefined,
  place: (seconds: number) => number,
): T[] | undefined =>
  samples?.length
    ? samples.map((sample) => ({ ...sample, atSeconds: toMilliseconds(place(sample.atSeconds)) }))
    : undefined;

export const toMilliseconds = (seconds: number): number => Math.round(seconds * 1000) / 1000;
