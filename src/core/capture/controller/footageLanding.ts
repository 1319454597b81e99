import { Lane } from "#core/common/index.ts";
import { clipIdForSession } from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { Delivery } from "../trades/footage.ts";
import type { Trade } from "../trades/trade.ts";
import type { Announcer } from "./announcer.ts";
import type { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import { findOrphanedFootage, lastHelperToFinish, readManifests } from "./orphanedManifests.ts";
import type { SessionSettings } from "./sessionSettings.ts";
import type { TradeClips } from "./tradeClips.ts";

const SAVED_SHOWN_MS = 6000;

const NO_FOOTAGE = {
  "on-trade":
    "The capture engine reported a completed trade but wrote no video segments. Recording starts when a position is detected, so the trade may have closed before the encoder produced its first segment, or capture stopped first.",
  rolling:
    "The capture engine reported a completed trade but retained no video segments. The rolling buffer may have been too short, or capture stopped before the pre-roll was recorded.",
};

/** What became of the last trade, for as long as that is news. */
export type Outcome = { type: "saved"; clip: ClipRecord } | { type: "no-footage" };

/** Holds every trade until its footage has landed, whether a helper delivers it or it is found on disk. */
export class FootageLanding {
  outcome?: Outcome;
  private readonly trades = new Map<string, Trade>();
  /** Copying footage takes long, so it has a queue of its own and never delays the next reading. */
  private readonly lane = new Lane();
  private outcomeTimer?: NodeJS.Timeout;

  constructor(
    private readonly manifestFolder: string,
    private readonly clips: TradeClips,
    private readonly snapshots: OpenTradeSnapshots,
    private readonly settings: SessionSettings,
    private readonly announcer: Announcer,
  ) {}

  expect(trade: Trade): void {
    this.trades.set(trade.id, trade);
    this.outcome = undefined;
  }

  deliver(delivery: Delivery): void {
    this.lane
      .run(() => this.land(delivery))
      .catch((error) =>
        this.announcer.notice(
          "error",
          "Could not save the completed recording",
          this.announcer.recordError(error),
        ),
      );
  }

  /** No footage is coming for the trade, as far as anyone knows now. */
  async giveUp(trade: Trade, reason: string): Promise<void> {
    trade.stage = "failed";
    await this.clips.fail(trade.id, reason);
    await this.snapshots.clear(trade.id);
  }

  /** At start-up: brings in what an interrupted run recorded. */
  async recoverLastRun(): Promise<number> {
    await lastHelperToFinish(this.manifestFolder);
    return this.recover();
  }

  /**
   * No helper will deliver what it recorded before now: takes what lies on disk, and settles every closed trade with
   * what it has then. Answers how many clips grew. One that fails stops none behind it; the first failure is thrown.
   */
  recover(): Promise<number> {
    return this.lane.run(async () => {
      const found = await findOrphanedFootage(this.manifestFolder, (delivery) => this.clips.wants(delivery));
      const leftWaiting = this.waitingTrades()
        .filter((id) => !found.some(({ sessionId }) => sessionId === id))
        .map((sessionId) => ({ sessionId, segments: [], hasGaps: false, isOrphan: true }));
      const failures: unknown[] = [];
      for (const delivery of [...found, ...leftWaiting])
        await this.land(delivery).catch((error) => failures.push(error));
      if (failures.length > 0) throw failures[0];
      return found.length;
    });
  }

  /** The trade whose footage the capture cache holds for this clip; the clip's id does not tell. */
  async findTrade(clipId: string): Promise<string | undefined> {
    for await (const { delivery } of readManifests(this.manifestFolder))
      if (clipIdForSession(delivery.sessionId) === clipId) return delivery.sessionId;
    return undefined;
  }

  /** The session ends: what was delivered lands, and a trade that is left looks for its manifests. */
  async finish(): Promise<void> {
    await this.lane.run(async () => {});
    try {
      if (this.trades.size > 0) await this.recover();
    } finally {
      this.trades.clear();
      this.outcome = undefined;
    }
  }

  /** Closed trades, and one that an ended run left open with some footage on its clip. */
  private waitingTrades(): string[] {
    const closed = [...this.trades.values()]
      .filter(({ stage }) => stage === "awaiting-footage")
      .map(({ id }) => id);
    const left = this.snapshots.sessionId;
    return left && !this.trades.has(left) && this.clips.hasFootage(left) ? [...closed, left] : closed;
  }

  private async land(delivery: Delivery): Promise<void> {
    const trade = this.trades.get(delivery.sessionId);
    // The helper has ended, but the trade goes on: this is its footage so far.
    const goesOn = trade?.stage === "open";
    const isNews = trade !== undefined || this.clips.wants(delivery);
    try {
      const clip = await this.clips.land(delivery, trade);
      if (goesOn) trade.hasEarlierFootage = this.clips.hasFootage(trade.id);
      else if (trade && clip?.segments.length === 0) await this.failWithoutFootage(trade);
      else {
        if (trade) trade.stage = "landed";
        this.trades.delete(delivery.sessionId);
        await this.snapshots.clear(delivery.sessionId);
        if (clip && isNews) this.announce(clip);
      }
    } catch (error) {
      if (trade && !goesOn) trade.stage = "failed";
      throw error;
    } finally {
      this.announcer.stateChanged();
    }
  }

  private async failWithoutFootage(trade: Trade): Promise<void> {
    const reason = trade.trouble ?? NO_FOOTAGE[this.settings.current.recordMode];
    await this.giveUp(trade, reason);
    this.announcer.notice("error", "No footage retained for this trade", reason);
    this.show({ type: "no-footage" });
  }

  private announce(clip: ClipRecord): void {
    const [level, news] = clip.hasGaps
      ? ([
          "warning",
          "was recorded, but the retained footage has a gap. Export it to see what was kept.",
        ] as const)
      : (["success", "is ready to export from your library."] as const);
    this.announcer.notice(level, "Trade recorded", `${clip.symbol} ${news}`);
    this.show({ type: "saved", clip });
  }

  private show(outcome: Outcome): void {
    this.outcome = outcome;
    clearTimeout(this.outcomeTimer);
    this.outcomeTimer = setTimeout(() => {
      if (!this.outcome) return;
      this.outcome = undefined;
      this.announcer.stateChanged();
    }, SAVED_SHOWN_MS).unref();
  }
}
