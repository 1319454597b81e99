import type { ChartObservation } from "#contract/capture.ts";
import type { TradeSession } from "#model/trade.ts";
import { signedQuantity } from "../trades/tradeClip.ts";
import { POSITION_OFF_SCREEN_MESSAGE } from "./captureStatus.ts";
import type { Parts } from "./parts.ts";

/** What the status pill shows of the trade. */
export class TradeView {
  constructor(private readonly parts: Parts<"board" | "book" | "levels">) {}

  showTrade(trade: TradeSession): void {
    this.parts.board.setOverlay({
      mode: "in-trade",
      symbol: trade.symbol,
      side: trade.currentDirection,
      quantity: signedQuantity(trade.currentDirection, trade.currentQuantity),
      tradeStartedAt: trade.openedAt,
      ...this.figures(trade),
    });
  }

  /** New figures only; a message about the trade stays. */
  refreshFigures(trade: TradeSession): void {
    const { board } = this.parts;
    if (board.overlay.mode === "in-trade") board.setOverlay({ ...board.overlay, ...this.figures(trade) });
  }

  showClosing(trade: TradeSession, message: string): void {
    const { pnl, pnlUnit } = this.parts.book.metadata.get(trade.id) ?? {};
    this.parts.board.setOverlay({
      mode: "processing",
      message,
      symbol: trade.symbol,
      side: trade.direction,
      quantity: signedQuantity(trade.direction, trade.maxQuantity),
      pnl,
      pnlUnit,
    });
  }

  showConfirmingExit(remainingSeconds: number | undefined): void {
    const { board } = this.parts;
    if (board.overlay.mode !== "in-trade") return;
    const count = remainingSeconds === undefined ? "" : ` — ${Math.ceil(remainingSeconds)}s`;
    const message = `Confirming the exit before finishing this clip${count}`;
    board.updateStatus({ message });
    board.setOverlay({ ...board.overlay, message });
  }

  /** Never an error: the recording goes on and the clip stays whole. */
  showOffScreen(observation: ChartObservation | undefined): void {
    const { board } = this.parts;
    const { message, ...overlay } = board.overlay;
    if (overlay.mode !== "in-trade") return;
    const isShown = message === POSITION_OFF_SCREEN_MESSAGE;
    const isOffScreen = observation?.positionOffScreen === true;
    if (isOffScreen && !isShown) board.setOverlay({ ...overlay, message: POSITION_OFF_SCREEN_MESSAGE });
    if (!isOffScreen && isShown) board.setOverlay(overlay);
  }

  private figures(trade: TradeSession) {
    const { book, levels } = this.parts;
    const { pnl, pnlUnit, takeProfit, stopLoss } = book.metadata.get(trade.id) ?? {};
    return {
      pnl,
      pnlUnit,
      takeProfit,
      stopLoss,
      ...levels.overlayFields(trade, book.engine.getObservedEntryPrice()),
    };
  }
}
