import type { OpenPosition, OpenTradeSnapshot } from "#model/clip.ts";
import { type LeftTrade, leftTrade } from "../trades/recoveredClip.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";

const SAMPLED_WRITE_SPACING_MS = 5000;

/**
 * Keeps on disk what the open trade is, so that a crash or a power cut does not turn it into an anonymous recording.
 * Nobody waits for it, and a failed write costs durability only.
 */
export class OpenTradeSnapshots {
  private nextSampledMs = 0;
  /**
   * The trade that was open when the application last ended. It is kept here, too, as the next trade may take its place
   * on disk before its footage has arrived.
   */
  left?: LeftTrade;

  constructor(
    private readonly library: CaptureLibrary,
    private readonly announcer: Announcer,
  ) {
    const trade = library.getOpenTrade();
    this.left = trade && leftTrade(trade, library.getOpenPosition());
  }

  /** With "sampled" nothing is written soon after the last write. */
  write(
    snapshot: OpenTradeSnapshot,
    position: OpenPosition | undefined,
    leftPositions: readonly OpenPosition[],
    cadence: "immediate" | "sampled",
  ): void {
    const now = Date.parse(snapshot.updatedAt);
    if (cadence === "sampled" && now < this.nextSampledMs) return;
    this.nextSampledMs = now + SAMPLED_WRITE_SPACING_MS;
    this.library
      .setOpenTrade(snapshot, position, leftPositions)
      .catch((error) => this.announcer.recordError(error));
  }

  /** The position that an earlier session left open on the chart. It counts until a session has looked for it there. */
  get position(): OpenPosition | undefined {
    return this.library.getOpenPosition();
  }

  get leftPositions(): readonly OpenPosition[] {
    return this.library.getLeftPositions();
  }

  forgetPosition(): void {
    this.library.forgetOpenPosition();
  }

  /** Called once it is settled what became of the trade: a stale snapshot would rebuild a trade that has its clip. */
  async clear(sessionId: string): Promise<void> {
    if (this.left?.sessionId === sessionId) this.left = undefined;
    if (this.library.getOpenTrade()?.sessionId === sessionId)
      await this.library.clearOpenTrade().catch((error) => this.announcer.recordError(error));
  }
}
