import type { ChartObservation } from "#contract/capture.ts";
import type { TradeSession } from "#model/trade.ts";
import { type ChartLevels, type LevelChange, LevelChangeReporter } from "../trades/levelChanges.ts";
import type { ManualLevels } from "../trades/manualLevels.ts";
import { mergeMetadata, sameMetadata } from "../trades/tradeMetadata.ts";
import type { Parts } from "./parts.ts";
import type { ManualLevelsAnswer } from "./tradeLevels.ts";

/** Follows the open trade's P&L and protective levels from scan to scan, and takes the prices the trader types. */
export class LevelWatch {
  private readonly changes = new LevelChangeReporter();

  constructor(
    private readonly parts: Parts<
      "options" | "board" | "book" | "levels" | "view" | "snapshots" | "clips" | "now"
    >,
  ) {}

  begin(opening: ChartLevels): void {
    this.changes.begin(opening, this.parts.now());
  }

  end(): void {
    this.changes.reset();
  }

  follow(observation: ChartObservation): void {
    const { book, levels, view, snapshots, now } = this.parts;
    const trade = book.engine.getActiveSession();
    if (!trade || !observation.detected) return;
    const atMs = observation.observedAt ?? now();
    const { pnl, currency: pnlUnit, confidence, evidence, takeProfit, stopLoss } = observation;
    const shown = levels.resolve(trade.id, levels.observe({ takeProfit, stopLoss }), trade);
    book.timelines.recordPnl(trade, pnl, pnlUnit, atMs);
    book.timelines.recordLevels(trade, shown, atMs);

    const last = book.metadata.get(trade.id);
    const metadata = mergeMetadata(last, { pnl, pnlUnit, confidence, evidence, ...shown }, "live");
    book.metadata.set(trade.id, metadata);
    for (const change of this.changes.observe(shown, atMs)) void this.record(trade, change);
    if (sameMetadata(last, metadata)) return;
    snapshots.write(trade, "sampled");
    view.refreshFigures(trade);
  }

  type(typed: ManualLevels): ManualLevelsAnswer {
    const { board, book, levels } = this.parts;
    const trade = book.engine.getActiveSession();
    if (!trade || board.overlay.mode !== "in-trade")
      return {
        applied: false,
        reason: "Velmora is not recording a trade, so there is nothing to set levels on.",
      };
    const answer = levels.type(trade, typed);
    if (answer.applied) this.show(trade, { takeProfit: answer.takeProfit, stopLoss: answer.stopLoss });
    return answer;
  }

  clearTyped(): void {
    const { book, levels } = this.parts;
    const typedFor = levels.clearTyped();
    const trade = book.engine.getActiveSession();
    if (trade && trade.id === typedFor) this.show(trade, levels.steady);
  }

  private show(trade: TradeSession, levels: ChartLevels): void {
    const { book, view, snapshots } = this.parts;
    book.metadata.set(trade.id, mergeMetadata(book.metadata.get(trade.id), levels, "live"));
    view.refreshFigures(trade);
    snapshots.write(trade, "immediate");
  }

  private async record(trade: TradeSession, change: LevelChange): Promise<void> {
    const { options, board, clips } = this.parts;
    try {
      await options.recordLevelActivity?.(trade, clips.describe(trade), change);
    } catch {
      board.recordError("The level change event could not be saved; recording is continuing.");
    }
  }
}
