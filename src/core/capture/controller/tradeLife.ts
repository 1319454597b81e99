import type { ClipRecord } from "#model/clip.ts";
import type { TradeSession } from "#model/trade.ts";
import type { ChartLevels } from "../trades/levelChanges.ts";
import { mergeMetadata, type TradeMetadata } from "../trades/tradeMetadata.ts";
import type { LevelWatch } from "./levelWatch.ts";
import type { Parts } from "./parts.ts";

const PIN_TIMEOUT_MS = 20_000;

/** Everything that follows from a trade's opening, change and close. */
export class TradeLife {
  constructor(
    private readonly parts: Parts<
      | "options"
      | "backend"
      | "library"
      | "board"
      | "session"
      | "book"
      | "levels"
      | "view"
      | "snapshots"
      | "clips"
    >,
    private readonly levelWatch: LevelWatch,
  ) {}

  async opened(trade: TradeSession, seen: TradeMetadata): Promise<void> {
    const { board, book, view, snapshots, clips } = this.parts;
    book.metadata.set(trade.id, seen);
    // Recording must not wait for the activity to reach the disk.
    const activity = this.recordActivity("trade_started", trade, clips.describe(trade));
    this.levelWatch.begin(seen);
    const side = trade.direction === "long" ? "Long" : "Short";
    board.updateStatus({
      phase: "in-trade",
      activeTradeId: trade.id,
      message: `${side} ${trade.symbol} detected`,
    });
    view.showTrade(trade);
    await this.pin(
      trade,
      "Trade detected but not pinned",
      "saw the position open but could not pin the footage",
    );
    snapshots.write(trade, "immediate");
    await activity;
  }

  updated(trade: TradeSession, seen: TradeMetadata, change: "size" | "figures"): void {
    const { book, levels, view, snapshots } = this.parts;
    const shown = pickLevels(levels.resolve(trade.id, seen, trade));
    book.metadata.set(trade.id, mergeMetadata(book.metadata.get(trade.id), { ...seen, ...shown }, "live"));
    view.showTrade(trade);
    snapshots.write(trade, change === "size" ? "immediate" : "sampled");
  }

  /** `seen` is absent when the reading already speaks of the next trade. */
  async closed(trade: TradeSession, seen: TradeMetadata | undefined): Promise<void> {
    const { library, board, session, book, levels, view, clips } = this.parts;
    if (seen) {
      const shown = pickLevels(levels.resolve(trade.id, seen));
      book.metadata.set(
        trade.id,
        mergeMetadata(book.metadata.get(trade.id), { ...seen, ...shown }, "closing"),
      );
    }
    const message = `Keeping ${session.current.postRollSeconds}s after the exit`;
    board.updateStatus({ phase: "post-roll", activeTradeId: trade.id, message });
    view.showClosing(trade, message);

    const clip = clips.describeClosed(trade);
    await this.recordActivity("trade_exited", trade, clip);
    this.levelWatch.end();
    book.clipIds.set(trade.id, clip.id);
    await this.save(clip);
    if (!library.isClipDeleted(clip.id)) board.publish({ type: "clip-created", payload: clip });
    await this.endRecording(trade, clip);
    book.metadata.delete(trade.id);
    levels.forgetTrade(trade.id);
  }

  /** A restarted helper learns of the trade that was running, under its own opening time. */
  async pinAgain(trade: TradeSession): Promise<void> {
    const { board, view } = this.parts;
    await this.pin(
      trade,
      "The restarted helper is not pinning this trade",
      "reopened capture but could not re-pin the trade that was already running",
    );
    board.updateStatus({
      phase: "in-trade",
      activeTradeId: trade.id,
      message: `${trade.symbol} is still recording after the capture helper restarted`,
    });
    view.showTrade(trade);
  }

  /** Asks the helper to keep the trade's footage, from the pre-roll on. The trade goes on without it. */
  private async pin(trade: TradeSession, failure: string, whatFailed: string): Promise<void> {
    const { backend, board, session } = this.parts;
    if (backend.getStatus().health !== "ready") return;
    const { preRollSeconds } = session;
    try {
      await backend.request(
        "markTrade",
        { sessionId: trade.id, occurredAt: trade.openedAt, preRollSeconds },
        PIN_TIMEOUT_MS,
      );
    } catch (error) {
      board.notice("error", failure, `Velmora ${whatFailed}: ${board.recordError(error)}`);
    }
  }

  private async endRecording(trade: TradeSession, clip: ClipRecord): Promise<void> {
    const { backend, library, board, session, snapshots } = this.parts;
    if (backend.getStatus().health !== "ready") return;
    const { postRollSeconds } = session.current;
    try {
      await backend.request(
        "endTrade",
        { sessionId: trade.id, occurredAt: trade.closedAt, postRollSeconds },
        PIN_TIMEOUT_MS,
      );
    } catch (error) {
      const failureReason = board.recordError(error);
      const failed: ClipRecord = { ...(library.getClip(clip.id) ?? clip), status: "failed", failureReason };
      await this.save(failed);
      board.publish({ type: "clip-updated", payload: failed });
      board.notice("error", "Could not finalize the trade recording", `${trade.symbol}: ${failureReason}`);
      await snapshots.clear(trade.id);
    }
  }

  /** A library that cannot be written must not leave the helper recording or the next trade unseen. */
  private async save(clip: ClipRecord): Promise<void> {
    const { library, board } = this.parts;
    await library.upsertClip(clip).catch((error) => board.reportFailedEvent(error));
  }

  private async recordActivity(
    type: "trade_started" | "trade_exited",
    trade: TradeSession,
    clip: ClipRecord,
  ): Promise<void> {
    const { options, board } = this.parts;
    try {
      await options.recordTradeActivity?.(type, trade, clip);
    } catch {
      board.recordError("The trade activity event could not be saved; recording is continuing.");
    }
  }
}

const pickLevels = ({ takeProfit, stopLoss }: ChartLevels): ChartLevels => ({ takeProfit, stopLoss });
