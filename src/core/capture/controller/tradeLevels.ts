import type { CaptureOverlayState } from "#contract/capture.ts";
import type { StoredInstrument, TradeLevels as StoredLevels } from "#model/clip.ts";
import {
  classifyInstrument,
  describeInstrument,
  type Instrument,
  toClipLevelsInstrument,
} from "#model/instruments.ts";
import type { TradeSession } from "#model/trade.ts";
import type { ChartLevels } from "../trades/levelChanges.ts";
import { LevelStabiliser } from "../trades/levelStabiliser.ts";
import { type ManualLevels, manualLevelAmounts } from "../trades/manualLevels.ts";

export type ManualLevelsAnswer = { applied: false; reason: string } | ({ applied: true } & ChartLevels);

type Sizing = Pick<TradeSession, "currentDirection" | "currentQuantity">;

interface TypedLevels extends Sizing {
  sessionId: string;
  levels: ManualLevels;
  instrument: Instrument;
}

/**
 * Knows where a trade's take-profit and stop-loss come from: the chart, or the prices the trader typed for this one
 * trade. The chart goes on being read underneath, so that clearing the typed prices hands the levels straight back.
 */
export class TradeLevels {
  private readonly chart = new LevelStabiliser();
  private typed: TypedLevels | null = null;
  private lastInstrument?: { symbol: string; stored: StoredInstrument };

  /** Feeds one scan and answers the chart's steady levels. */
  observe(levels: ChartLevels): ChartLevels {
    return this.chart.observe(levels);
  }

  get steady(): ChartLevels {
    return this.chart.current();
  }

  type(session: TradeSession, levels: ManualLevels): ManualLevelsAnswer {
    const instrument = classifyInstrument(session.symbol);
    if (toClipLevelsInstrument(instrument).pointValue === undefined)
      return { applied: false, reason: describeInstrument(instrument) };
    const { id: sessionId, currentDirection, currentQuantity } = session;
    const amounts = manualLevelAmounts(instrument, levels, currentDirection, currentQuantity);
    if (!amounts.takeProfit && !amounts.stopLoss)
      return {
        applied: false,
        reason: "Enter a take-profit or a stop-loss price, and the entry price they are measured from.",
      };
    this.typed = { sessionId, levels, instrument, currentDirection, currentQuantity };
    return { applied: true, ...amounts };
  }

  forgetChart(): void {
    this.chart.reset();
  }

  /** Typed prices never carry over to another trade. */
  forgetTrade(sessionId: string): void {
    if (this.typed?.sessionId === sessionId) this.typed = null;
  }

  /** The id of the trade whose typed levels were dropped. */
  clearTyped(): string | undefined {
    const sessionId = this.typed?.sessionId;
    this.typed = null;
    return sessionId;
  }

  /** What the levels are worth now; typed prices follow the position's side and size. */
  resolve(sessionId: string, steady: ChartLevels, sizing?: Sizing): ChartLevels {
    if (this.typed?.sessionId !== sessionId) return steady;
    if (sizing) {
      this.typed.currentDirection = sizing.currentDirection;
      this.typed.currentQuantity = sizing.currentQuantity;
    }
    const { instrument, levels, currentDirection, currentQuantity } = this.typed;
    return manualLevelAmounts(instrument, levels, currentDirection, currentQuantity);
  }

  /** As the clip stores it. */
  describe(session: TradeSession): StoredLevels {
    const typed = this.typed?.sessionId === session.id ? this.typed : null;
    return {
      source: typed ? "manual" : "chart",
      ...typed?.levels,
      instrument: this.instrumentOf(session.symbol),
    };
  }

  /** As the status pill's level editor shows it. */
  overlayFields(session: TradeSession, entryPrice: number | undefined): Partial<CaptureOverlayState> {
    const typed = this.typed?.sessionId === session.id ? this.typed : null;
    return {
      levelsSource: typed ? "manual" : "chart",
      manualLevels: typed?.levels,
      entryPrice,
      currentDirection: session.currentDirection,
      currentQuantity: session.currentQuantity,
      instrument: this.instrumentOf(session.symbol),
    };
  }

  reset(): void {
    this.chart.reset();
    this.typed = null;
    this.lastInstrument = undefined;
  }

  /** Asked on every scan, so the last answer is kept. */
  private instrumentOf(symbol: string): StoredInstrument {
    if (this.lastInstrument?.symbol !== symbol)
      this.lastInstrument = { symbol, stored: toClipLevelsInstrument(classifyInstrument(symbol)) };
    return this.lastInstrument.stored;
  }
}
