import { clipIdForSession } from "#core/library/index.ts";
import type { OpenTradeSnapshot } from "#model/clip.ts";
import type { TradeSession } from "#model/trade.ts";
import { present } from "../trades/fieldChecks.ts";
import { isoTime, tradeMarkers } from "../trades/tradeClip.ts";
import type { Parts } from "./parts.ts";

const SAMPLED_WRITE_SPACING_MS = 5000;

/**
 * Keeps on disk what the open trade is, so that a crash or a power cut does not turn it into an anonymous recording.
 * Nobody waits for it: while one snapshot is being written only the newest is kept for afterwards.
 */
export class OpenTradeSnapshots {
  private lastWriteMs = 0;
  private waiting?: OpenTradeSnapshot;
  private isWriting = false;

  constructor(private readonly parts: Parts<"library" | "board" | "book" | "levels" | "now">) {}

  /** "sampled" writes keep their distance from the last one. */
  write(session: TradeSession, cadence: "immediate" | "sampled"): void {
    const now = this.parts.now();
    if (cadence === "sampled" && now - this.lastWriteMs < SAMPLED_WRITE_SPACING_MS) return;
    this.lastWriteMs = now;
    this.waiting = this.describe(session, now);
    if (!this.isWriting) void this.writeWaiting();
  }

  find(sessionId: string): OpenTradeSnapshot | undefined {
    const snapshot = this.parts.library.getOpenTrade();
    return snapshot?.sessionId === sessionId ? snapshot : undefined;
  }

  /** Once it is settled what became of the trade: a stale snapshot would rebuild a trade that has its clip. */
  async clear(sessionId: string): Promise<void> {
    if (this.waiting?.sessionId === sessionId) this.waiting = undefined;
    if (this.find(sessionId)) await this.guard(() => this.parts.library.clearOpenTrade());
  }

  reset(): void {
    this.lastWriteMs = 0;
  }

  private describe(session: TradeSession, now: number): OpenTradeSnapshot {
    const { pnl, pnlUnit, takeProfit, stopLoss } = this.parts.book.metadata.get(session.id) ?? {};
    return present({
      sessionId: session.id,
      clipId: clipIdForSession(session.id),
      symbol: session.symbol,
      side: session.direction,
      quantity: session.maxQuantity,
      entryPrice: session.entryPrice,
      openedAt: isoTime(session.openedAt),
      markers: tradeMarkers(session),
      pnl,
      pnlUnit,
      takeProfit,
      stopLoss,
      levels: this.parts.levels.describe(session),
      updatedAt: isoTime(now),
    });
  }

  private async writeWaiting(): Promise<void> {
    this.isWriting = true;
    while (this.waiting) {
      const snapshot = this.waiting;
      this.waiting = undefined;
      await this.guard(() => this.parts.library.setOpenTrade(snapshot));
    }
    this.isWriting = false;
  }

  /** A failed write costs durability only. */
  private async guard(write: () => Promise<unknown>): Promise<void> {
    try {
      await write();
    } catch (error) {
      this.parts.board.recordError(error);
    }
  }
}
