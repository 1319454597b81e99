import { describeError, type Lane } from "#core/common/index.ts";
import { manifestFolder } from "./captureFolders.ts";
import { StartCancelled, type StillWanted } from "./captureSession.ts";
import type { InterruptedRecordings } from "./interruptedRecordings.ts";
import type { Parts } from "./parts.ts";
import type { TradeDesk } from "./tradeDesk.ts";
import type { TradeLife } from "./tradeLife.ts";

/** Reopens capture on a restarted helper. A trade that was open stays the same trade, under the same clip. */
export class RestartRestore {
  constructor(
    private readonly parts: Parts<"options" | "board" | "book">,
    private readonly desk: TradeDesk,
    private readonly life: TradeLife,
    private readonly recordings: InterruptedRecordings,
    private readonly events: Lane,
  ) {}

  async run(reopen: () => Promise<unknown>, stillWanted: StillWanted): Promise<void> {
    const { board } = this.parts;
    const tradeId = this.desk.openTrade?.id;
    this.desk.deferCloses();
    const recovered = await this.recoverFootage();
    board.notice("warning", "Capture helper restarted", this.describe(tradeId, recovered));
    try {
      stillWanted();
      board.returnToIdleSilently();
      await reopen();
      await this.events.run(async () => {
        const trade = this.desk.openTrade;
        if (trade && trade.id === tradeId) await this.life.pinAgain(trade);
      });
    } catch (error) {
      if (!(error instanceof StartCancelled))
        board.updateStatus({ phase: "error", message: board.recordError(error) });
    }
    await this.events
      .run(() => this.desk.resumeCloses())
      .catch((error) =>
        board.notice(
          "error",
          "Could not finish the trade that was open during the restart",
          board.recordError(error),
        ),
      );
  }

  private async recoverFootage(): Promise<number> {
    const { options, board } = this.parts;
    try {
      return await this.recordings.recover(manifestFolder(options.videosFolder));
    } catch (error) {
      board.recordError(error);
      board.notice(
        "warning",
        "Interrupted recordings will be checked again later",
        `Velmora could not scan the capture cache after the helper restarted: ${describeError(error)}`,
      );
      return 0;
    }
  }

  private describe(openTradeId: string | undefined, recovered: number): string {
    if (openTradeId) {
      const fate = this.parts.book.retained.has(openTradeId)
        ? "and the footage from before the restart is already in its clip."
        : "but the footage from before the restart could not be recovered.";
      return `The native capture helper was restarted while a trade was open. The trade is still recording, ${fate}`;
    }
    return recovered > 0
      ? `The native capture helper was restarted. ${recovered} interrupted recording(s) were preserved in the library before capture resumed.`
      : "The native capture helper was restarted; reopening capture now.";
  }
}
