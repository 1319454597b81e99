import type { LevelSample, PnlSample, PnlUnit } from "#model/clip.ts";
import type { ChartLevels } from "./levelStabiliser.ts";
import { sameLevel } from "./tradeMetadata.ts";

const PNL_SAMPLE_MIN_INTERVAL_MS = 500;
const PNL_SAMPLE_LIMIT = 1800;
const LEVEL_SAMPLE_LIMIT = 500;

/** What one trade was worth and how it was protected, in seconds since its entry. Nothing is interpolated. */
export class TradeTimelines {
  private pnl: PnlSample[] = [];
  /** A sample too soon after the one before. It counts only while it is the last: the curve ends with the result. */
  private latestPnl?: PnlSample;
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
    const last = this.pnl.at(-1);
    this.latestPnl = undefined;
    if (last?.pnl === pnl && last.unit === unit) return;
    if (last && Math.round((sample.atSeconds - last.atSeconds) * 1000) < this.minIntervalMs) {
      this.latestPnl = sample;
      return;
    }
    this.pnl.push(sample);
    if (this.pnl.length <= PNL_SAMPLE_LIMIT) return;
    this.pnl = everyOther(this.pnl);
    this.minIntervalMs *= 2;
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
    const pnl = this.latestPnl ? [...this.pnl, this.latestPnl] : this.pnl;
    return { pnlTimeline: moveSamples(pnl, place), levelTimeline: moveSamples(this.levels, place) };
  }

  private secondsSinceEntry(atMs: number): number {
    return Math.max(0, atMs - this.openedAtMs) / 1000;
  }
}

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
