import type { ChartObservation } from "#contract/capture.ts";
import type { ClipRecord, OpenPosition, StoredInstrument, TradeLevels } from "#model/clip.ts";
import {
  classifyInstrument,
  describeInstrument,
  type Instrument,
  toClipLevelsInstrument,
} from "#model/instruments.ts";
import type { LevelChange, TradeSession } from "#model/trade.ts";
import { LastSight } from "./lastSight.ts";
import { LevelChangeReporter } from "./levelChanges.ts";
import { type ChartLevels, LevelStabiliser } from "./levelStabiliser.ts";
import { type ManualLevels, manualLevelAmounts } from "./manualLevels.ts";
import type { ChartPosition } from "./readings.ts";
import { TradeTimelines } from "./timelines.ts";
import { mergeMetadata, type TradeMetadata } from "./tradeMetadata.ts";
import { TradeResult } from "./tradeResult.ts";

export type TradeStage =
  /** A helper records it. */
  | "open"
  /** The trade has ended, and its footage has not arrived yet. */
  | "closed"
  | "landed"
  /** The footage cannot be found now, but may turn up, for example on a drive that is connected again. */
  | "missing";

export type ManualLevelsAnswer = { applied: false; reason: string } | ({ applied: true } & ChartLevels);

/** All that is known of one trade, from its entry until its footage has landed. None of it passes to the next. */
export class Trade {
  stage: TradeStage = "open";
  /** A restarted helper has taken it up. */
  wasResumed = false;
  metadata: TradeMetadata = {};
  /** Used in place of the chart's levels, which are still read, so that they are there as soon as these are cleared. */
  typedLevels?: ManualLevels;
  readonly timelines: TradeTimelines;
  readonly result: TradeResult;
  readonly sight = new LastSight();
  /** It goes on with contracts of the other side, and nobody saw what the earlier ones were closed at. */
  private hasTurnedUnseen = false;
  private readonly chartLevels = new LevelStabiliser();
  private readonly levelChanges: LevelChangeReporter;

  constructor(
    public session: TradeSession,
    opening: ChartPosition | undefined,
    now: number,
    /** The position that an earlier session left on the chart, when this trade goes on with it. */
    readonly continues?: OpenPosition,
  ) {
    this.timelines = new TradeTimelines(session.openedAt);
    this.result = new TradeResult(continues?.position ?? positionOf(session), continues?.banked);
    this.update(session, opening);
    this.levelChanges = new LevelChangeReporter(this.metadata, now);
  }

  get id(): string {
    return this.session.id;
  }

  /** When the position was opened, perhaps in an earlier session, in epoch milliseconds. */
  get heldSince(): number {
    return this.continues ? Date.parse(this.continues.heldSince) : this.session.openedAt;
  }

  private get instrument(): Instrument {
    return classifyInstrument(this.session.symbol);
  }

  get storedInstrument(): StoredInstrument {
    return toClipLevelsInstrument(this.instrument);
  }

  /** Where the levels come from, as the clip stores it. */
  get levels(): TradeLevels {
    const { typedLevels, storedInstrument: instrument } = this;
    return { source: typedLevels ? "manual" : "chart", ...typedLevels, instrument };
  }

  /** What the trade has made. Nothing if its position was open when its recording ended, or was closed out of sight. */
  get outcome(): Pick<ClipRecord, "pnl" | "pnlUnit"> {
    return this.sight.hasShownEnd && !this.hasTurnedUnseen ? this.result.total : {};
  }

  update(session: TradeSession, reading: ChartPosition | undefined): void {
    const hasTurned = session.currentDirection !== this.session.currentDirection;
    if (reading && hasTurned) this.hasTurnedUnseen ||= this.sight.hasMissedEnd(reading.occurredAt);
    if (reading && positionOf(session) !== positionOf(this.session)) this.timelines.fill(reading.occurredAt);
    this.session = session;
    this.result.resize(positionOf(session), reading && this.sight.isStale(reading.occurredAt));
    if (reading) {
      this.sight.see(reading.occurredAt);
      this.takeFigures(reading, reading.occurredAt);
      this.chartLevels.observe(reading);
    }
    this.priceLevels();
  }

  /** Takes in a scan that saw the position, and answers the moves of its levels that are worth recording. */
  follow(observation: ChartObservation, atMs: number): LevelChange[] {
    // After a restart the helper's first scans may show another size, which it reports only once it is sure. Until then
    // their figures do not fit the position that we know.
    const { position = positionOf(this.session) } = observation;
    if (position !== positionOf(this.session)) return [];
    this.takeFigures(observation, atMs);
    this.chartLevels.observe(observation);
    this.priceLevels();
    this.timelines.recordLevels(this.metadata, atMs);
    return this.levelChanges.observe(this.metadata, atMs);
  }

  /** The position has left the chart; the reading tells what it was last worth. */
  leaveChart(reading: ChartPosition): void {
    this.takeFigures(reading, reading.occurredAt);
    this.result.leave(this.sight.isOutdated(reading.occurredAt));
  }

  typeLevels(levels: ManualLevels): ManualLevelsAnswer {
    if (this.storedInstrument.pointValue === undefined)
      return { applied: false, reason: describeInstrument(this.instrument) };
    const amounts = this.worthOf(levels);
    if (!amounts.takeProfit && !amounts.stopLoss)
      return {
        applied: false,
        reason: "Enter a take-profit or a stop-loss price, and the entry price they are measured from.",
      };
    this.typedLevels = levels;
    this.priceLevels();
    return { applied: true, ...amounts };
  }

  clearTypedLevels(): void {
    this.typedLevels = undefined;
    this.priceLevels();
  }

  private takeFigures(seen: ChartObservation, atMs: number): void {
    const { pnl, currency: pnlUnit, confidence, evidence } = seen;
    this.metadata = mergeMetadata(this.metadata, { pnl, pnlUnit, confidence, evidence });
    this.timelines.recordPnl(pnl, pnlUnit, atMs);
    this.result.read(pnl, pnlUnit);
  }

  private priceLevels(): void {
    const levels = this.typedLevels ? this.worthOf(this.typedLevels) : this.chartLevels.current();
    this.metadata = { ...this.metadata, ...levels };
  }

  private worthOf(levels: ManualLevels): ChartLevels {
    const { currentDirection, currentQuantity } = this.session;
    return manualLevelAmounts(this.instrument, levels, currentDirection, currentQuantity);
  }
}

const positionOf = ({ currentDirection, currentQuantity }: TradeSession): number =>
  currentDirection === "long" ? currentQuantity : -currentQuantity;
