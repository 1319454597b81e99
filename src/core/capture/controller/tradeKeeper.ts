import type { ChartObservation, ChartWatcherStatus } from "#contract/capture.ts";
import { clipIdForSession } from "#core/library/index.ts";
import type { ClipRecord, OpenPosition } from "#model/clip.ts";
import type { TradeSession } from "#model/trade.ts";
import { tickerOf } from "#model/trades.ts";
import { CLOSE_HOLD_SECONDS } from "../trades/closeGuard.ts";
import type { ManualLevels } from "../trades/manualLevels.ts";
import type { ChartPosition } from "../trades/readings.ts";
import { isOtherInstrument } from "../trades/sameTrade.ts";
import { type ManualLevelsAnswer, Trade } from "../trades/trade.ts";
import { openPosition, openTradeSnapshot } from "../trades/tradeClip.ts";
import { type Ruling, TradeDesk } from "../trades/tradeDesk.ts";
import { sameMetadata } from "../trades/tradeMetadata.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureControllerOptions } from "./collaborators.ts";
import type { FootageKeeper } from "./footageKeeper.ts";
import type { NativeSession } from "./nativeSession.ts";
import type { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import type { TradeClips } from "./tradeClips.ts";

type KeeperOptions = Pick<
  CaptureControllerOptions,
  "closeHoldSeconds" | "recordTradeActivity" | "recordLevelActivity"
> & { now: () => number };

/** Obeys the trade desk: everything that follows from a trade's opening, change and close. */
export class TradeKeeper {
  /** The session's newest trade, at whatever stage. */
  latest?: Trade;
  desk: TradeDesk;

  constructor(
    private readonly native: NativeSession,
    private readonly clips: TradeClips,
    private readonly footage: FootageKeeper,
    private readonly snapshots: OpenTradeSnapshots,
    private readonly announcer: Announcer,
    private readonly options: KeeperOptions,
  ) {
    this.desk = this.createDesk();
  }

  get open(): Trade | undefined {
    return this.latest?.stage === "open" ? this.latest : undefined;
  }

  onPosition(reading: ChartPosition): Promise<void> {
    const { open: trade, desk } = this;
    const { position: before } = desk;
    // A restarted helper does not know of the open trade, and may first see another instrument's position.
    const isOther = reading.position !== 0 && before !== undefined && isOtherInstrument(before, reading);
    const { occurredAt, leftAt = isOther ? occurredAt : undefined } = reading;
    // The reading of an exit tells what the position was last worth. That is noted at once, as the next trade may begin
    // before the exit is certain.
    if (reading.position === 0) trade?.leaveChart(reading);
    if (leftAt === undefined) return this.obey(() => desk.onPosition(reading));
    if (reading.position === 0) {
      trade?.sight.leave(occurredAt);
      this.snapshots.forgetPosition();
    }
    return this.obey(() => desk.leave(leftAt, this.position, reading));
  }

  async onScan(status: ChartWatcherStatus): Promise<void> {
    const { desk } = this;
    const { leftOpen } = desk;
    await this.obey(() => desk.onScan(status, this.options.now()));
    if (leftOpen && !desk.leftOpen && !this.open) this.snapshots.forgetPosition();
    const { lastObservation: seen } = status;
    // What shows while an exit is being confirmed may be the next trade.
    if (seen && desk.goneSince === undefined) this.follow(seen);
    await this.expireHeldClose();
  }

  expireHeldClose(): Promise<void> {
    return this.obey(() => this.desk.tick(this.options.now()));
  }

  /** Ends the recording of the trade, whose position may still be open. */
  async stop(): Promise<void> {
    const { open: trade } = this;
    const occurredAt = trade?.sight.endedAt;
    // The helper tells an exit only once it is sure.
    if (trade && occurredAt !== undefined)
      await this.onPosition({ symbol: trade.session.symbol, position: 0, occurredAt });
    await this.obey(() => this.desk.stop(this.options.now()));
  }

  /** A restarted helper learns of the trade that was running, under its own opening time. */
  async resume(): Promise<void> {
    this.desk.watcherRestarted();
    const trade = this.open;
    if (!trade) return;
    trade.wasResumed = true;
    trade.sight.lose();
    await this.pin(
      trade,
      "The restarted helper is not pinning this trade",
      "reopened capture but could not re-pin the trade that was already running",
    );
  }

  /** A session begins, with a look at what the last one has left on the chart. */
  begin(): void {
    this.latest = undefined;
    const { position, leftPositions } = this.snapshots;
    this.desk = this.createDesk(position, leftPositions);
  }

  finish(): void {
    if (this.open) this.footage.closed(this.open);
  }

  typeLevels(levels: ManualLevels): ManualLevelsAnswer {
    const answer = this.open!.typeLevels(levels);
    if (answer.applied) this.levelsTyped();
    return answer;
  }

  clearTypedLevels(): void {
    if (!this.open?.typedLevels) return;
    this.open.clearTypedLevels();
    this.levelsTyped();
  }

  private levelsTyped(): void {
    this.writeSnapshot("immediate");
    this.announcer.stateChanged();
  }

  private async obey(decide: () => Ruling | undefined): Promise<void> {
    const wasGoneSince = this.desk.goneSince;
    const ruling = decide();
    const { closedSessions: [closed] = [], activeSession, events = [] } = ruling ?? {};
    const goneSince = closed?.closeReason === "replaced" ? closed.closedAt : this.desk.goneSince;
    if (goneSince) this.open?.sight.leave(goneSince);
    const ended = closed && (await this.closed(closed));
    const isNext = activeSession && !this.open;
    // It may have begun in the footage of the last one, so it asks for its own before the helper gives that up.
    if (isNext) await this.opened(activeSession, ruling);
    if (ended) await this.endFootage(ended);
    if (isNext) return;
    if (activeSession) this.open?.update(activeSession, ruling?.reading);
    if (events.length > 0 || this.desk.goneSince !== wasGoneSince) this.writeSnapshot("immediate");
    else if (activeSession) this.writeSnapshot("sampled");
  }

  private async opened(session: TradeSession, ruling: Ruling | undefined): Promise<void> {
    const trade = new Trade(session, ruling?.reading, this.options.now(), ruling?.continues);
    this.latest = trade;
    this.footage.opened(trade);
    this.announcer.stateChanged();
    this.writeSnapshot("immediate");
    await Promise.all([
      this.pin(trade, "Trade detected but not pinned", "saw the position open but could not pin the footage"),
      this.recordActivity("trade_started", trade),
    ]);
  }

  private async closed(session: TradeSession): Promise<Trade | undefined> {
    const { open: trade } = this;
    if (!trade) return undefined;
    trade.session = session;
    this.footage.closed(trade);
    this.announcer.stateChanged();
    await Promise.all([
      this.clips.saveClosed(trade).catch((error) => this.tellUnsaved(error)),
      this.recordActivity("trade_exited", trade),
    ]);
    return trade;
  }

  private async endFootage(trade: Trade): Promise<void> {
    const { announcer } = this;
    try {
      await this.native.endTrade(trade.session);
    } catch (error) {
      const reason = announcer.recordError(error);
      await this.footage.refused(trade, reason).catch((error) => this.tellUnsaved(error));
      const message = `${tickerOf(trade.session)}: ${reason}`;
      announcer.notice("error", "Could not finalize the trade recording", message);
    }
  }

  /** A library that cannot be written must not leave the helper recording or the next trade unseen. */
  private tellUnsaved(error: unknown): void {
    const reason = this.announcer.recordError(error);
    this.announcer.notice("error", "Could not save the completed recording", reason);
  }

  private follow(observation: ChartObservation): void {
    const { open: trade, options } = this;
    if (!trade) return;
    const { observedAt = options.now(), detected, pnl } = observation;
    trade.sight.look(observation, observedAt);
    if (!detected && pnl === undefined) return;
    const before = trade.metadata;
    for (const change of trade.follow(observation, observedAt))
      void this.record("level change", () =>
        options.recordLevelActivity?.(trade.session, this.describe(trade), change),
      );
    if (!sameMetadata(before, trade.metadata)) this.writeSnapshot("sampled");
  }

  /** Asks the helper to keep the trade's footage, from the pre-roll on. If it cannot, the trade goes on all the same. */
  private async pin({ session }: Trade, failure: string, whatFailed: string): Promise<void> {
    try {
      await this.native.markTrade(session);
    } catch (error) {
      this.announcer.notice("error", failure, `Velmora ${whatFailed}: ${this.announcer.recordError(error)}`);
    }
  }

  private writeSnapshot(cadence: "immediate" | "sampled"): void {
    const { open: trade, options } = this;
    if (!trade) return;
    const snapshot = openTradeSnapshot(clipIdForSession(trade.id), trade, options.now());
    this.snapshots.write(snapshot, this.position, this.desk.left, cadence);
  }

  /** The open trade's position, by which a later trade that goes on with it is recognised. */
  private get position(): OpenPosition | undefined {
    const { open: trade, desk } = this;
    return trade && desk.position && openPosition(clipIdForSession(trade.id), trade, desk.position);
  }

  private recordActivity(type: "trade_started" | "trade_exited", trade: Trade): Promise<void> {
    return this.record("trade activity", () =>
      this.options.recordTradeActivity?.(type, trade.session, this.describe(trade)),
    );
  }

  /** The trade as it is now: while it is open, with what its position is worth. */
  private describe(trade: Trade): ClipRecord {
    return { ...this.clips.describe(trade), ...(trade.stage === "open" && trade.result.total) };
  }

  private async record(what: string, hook: () => Promise<void> | undefined): Promise<void> {
    try {
      await hook();
    } catch {
      this.announcer.recordError(`The ${what} event could not be saved; recording is continuing.`);
    }
  }

  private createDesk(leftOpen?: OpenPosition, left?: readonly OpenPosition[]): TradeDesk {
    const { closeHoldSeconds = CLOSE_HOLD_SECONDS } = this.options;
    return new TradeDesk(closeHoldSeconds, (message) => this.announcer.recordError(message), leftOpen, left);
  }
}
