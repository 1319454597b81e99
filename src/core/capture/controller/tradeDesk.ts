import type { ChartWatcherStatus } from "#contract/capture.ts";
import type { TradeSession } from "#model/trade.ts";
import { CLOSE_HOLD_SECONDS, type GuardRelease, TradeCloseGuard } from "../trades/closeGuard.ts";
import type { ChartLevels } from "../trades/levelChanges.ts";
import type { ChartPosition } from "../trades/readings.ts";
import type { PositionUpdate } from "../trades/tradeEngine.ts";
import type { TradeMetadata } from "../trades/tradeMetadata.ts";
import type { LevelWatch } from "./levelWatch.ts";
import type { Parts } from "./parts.ts";
import type { TradeLife } from "./tradeLife.ts";

interface BelievedReading {
  release: GuardRelease;
  reading?: ChartPosition;
}

/** Decides which of the chart's readings are believed, and hands them to the trade engine. */
export class TradeDesk {
  private readonly guard: TradeCloseGuard;
  /** The position was really gone from the chart since the last reading that showed one. */
  private wasAbsent = false;
  /** While capture is being reopened on a new helper: a confirmed close, and what was read after it. */
  private deferred: BelievedReading[] | null = null;

  constructor(
    private readonly parts: Parts<"options" | "board" | "book" | "levels" | "view" | "now">,
    private readonly life: TradeLife,
    private readonly levelWatch: LevelWatch,
  ) {
    this.guard = new TradeCloseGuard(parts.options.closeHoldSeconds ?? CLOSE_HOLD_SECONDS, (message) =>
      parts.board.recordError(message),
    );
  }

  get openTrade(): TradeSession | undefined {
    return this.parts.book.engine.getActiveSession();
  }

  get isTradeOpen(): boolean {
    return this.guard.isOpen() || this.openTrade !== undefined;
  }

  get isHoldingClose(): boolean {
    return this.guard.isHolding();
  }

  async onPosition(reading: ChartPosition): Promise<void> {
    const wasFlat = this.guard.isHolding();
    const verdict = this.guard.observe(reading.position, reading.occurredAt);
    if (verdict.type === "misread") return;
    this.parts.book.lastReading = reading;
    if (verdict.type === "hold") return this.showConfirmingExit();
    if (wasFlat && verdict.release.position !== 0) this.wasAbsent = true;
    await this.believe(verdict.release, reading);
  }

  async onScan(status: ChartWatcherStatus): Promise<void> {
    const observation = status.lastObservation;
    if (observation?.positionOffScreen) this.wasAbsent = true;
    await this.recognisePosition(status);
    await this.noticeMissedClose(status);
    if (observation) this.levelWatch.follow(observation);
    this.parts.view.showOffScreen(observation);
    await this.expireHeldClose();
  }

  async expireHeldClose(): Promise<void> {
    const release = this.guard.tick(this.parts.now());
    if (release) await this.believe(release, this.parts.book.lastReading);
  }

  /** The user ends the trade; false when there was none. */
  async stopTrade(): Promise<boolean> {
    const now = this.parts.now();
    const release = this.guard.release(now) ?? (this.openTrade && { position: 0, timestamp: now });
    if (release) await this.believe(release, this.parts.book.lastReading);
    return release !== undefined;
  }

  /** Until `resumeCloses` the open trade cannot close or be replaced: its footage is not pinned again yet. */
  deferCloses(): void {
    this.wasAbsent = false;
    this.deferred = [];
  }

  async resumeCloses(): Promise<void> {
    const deferred = this.deferred ?? [];
    this.deferred = null;
    for (const { release, reading } of deferred) await this.believe(release, reading);
  }

  reset(): void {
    this.guard.reset();
    this.wasAbsent = false;
    this.deferred &&= [];
  }

  /**
   * A position line that scrolled away and came back at the same size sends no reading of its own. Without this
   * look the next add, at its new average price, would pass for another trade.
   */
  private async recognisePosition(status: ChartWatcherStatus): Promise<void> {
    const trade = this.openTrade;
    const seen = status.lastObservation;
    if (!this.wasAbsent || !trade || !seen?.detected || seen.positionOffScreen || !seen.priceAxisReadable)
      return;
    const { entryPrice: price, entryPriceTolerance } = seen;
    const position = status.currentPosition ?? seen.position;
    if (price === undefined || entryPriceTolerance === undefined || !position) return;
    const occurredAt = seen.observedAt ?? this.parts.now();
    const verdict = this.guard.observe(position, occurredAt);
    if (verdict.type !== "pass") return;
    const reading = { symbol: trade.symbol, position, occurredAt, price, entryPriceTolerance };
    await this.believe(verdict.release, reading, this.parts.levels.steady);
    if (this.openTrade?.id !== trade.id) this.parts.book.lastReading = undefined;
  }

  /** A restarted watcher never reports the end of a position that was gone before it looked. */
  private async noticeMissedClose({
    positionOpen,
    lastObservation: seen,
  }: ChartWatcherStatus): Promise<void> {
    const isGone = positionOpen === false && !seen?.positionLinePresent && !seen?.positionOffScreen;
    if (!isGone || !this.openTrade || this.deferred || this.guard.isHolding()) return;
    const verdict = this.guard.observe(0, seen?.observedAt ?? this.parts.now());
    if (verdict.type === "hold") this.showConfirmingExit();
    if (verdict.type === "pass") await this.believe(verdict.release, undefined);
  }

  private showConfirmingExit(): void {
    this.parts.view.showConfirmingExit(this.guard.remainingSeconds(this.parts.now()));
  }

  private async believe(
    release: GuardRelease,
    reading: ChartPosition | undefined,
    knownLevels?: ChartLevels,
  ): Promise<void> {
    const isClose = release.position === 0;
    if (this.deferred && (this.deferred.length > 0 || (isClose && this.openTrade))) {
      this.deferred.push({ release, reading });
      return;
    }
    const symbol = reading?.symbol ?? this.openTrade?.symbol;
    if (!symbol) return;
    const levels = knownLevels ?? this.steadyLevels(isClose ? undefined : reading);
    const update = { symbol, position: release.position, timestamp: release.timestamp };
    if (isClose) {
      // The last reading before a manual stop speaks of the position as it was then, not of its end.
      const own = reading?.position === 0 ? reading : undefined;
      const { pnl, currency: pnlUnit } = own ?? {};
      await this.ingest(update, { pnl, pnlUnit, confidence: reading?.confidence, ...levels });
      return;
    }
    const { price, entryPriceTolerance, pnl, currency: pnlUnit, confidence } = reading ?? {};
    const afterAbsence = this.wasAbsent && !this.deferred;
    await this.ingest(
      { ...update, price, entryPriceTolerance, afterAbsence },
      { pnl, pnlUnit, confidence, ...levels },
    );
    this.wasAbsent = false;
  }

  private steadyLevels(reading: ChartPosition | undefined): ChartLevels {
    const { levels } = this.parts;
    // The levels of the trade before are not those of the next.
    if (reading && !this.openTrade) levels.forgetChart();
    return levels.observe({ takeProfit: reading?.takeProfit, stopLoss: reading?.stopLoss });
  }

  private async ingest(update: PositionUpdate & { timestamp: number }, seen: TradeMetadata): Promise<void> {
    const { board, book } = this.parts;
    const result = book.engine.ingestPosition(update);
    const { closedSessions, openedSessions, updatedSessions, activeSession } = result;
    // The P&L on the chart is that of the trade that is open now, else of the one that has just closed.
    const measured = activeSession ?? closedSessions[0];
    if (measured) book.timelines.recordPnl(measured, seen.pnl, seen.pnlUnit, update.timestamp);

    const isReplacement = openedSessions.length > 0;
    for (const trade of closedSessions) await this.life.closed(trade, isReplacement ? undefined : seen);
    for (const trade of openedSessions) await this.life.opened(trade, seen);
    if (activeSession && !isReplacement)
      this.life.updated(activeSession, seen, updatedSessions.length > 0 ? "size" : "figures");
    if (!activeSession && closedSessions.length === 0 && board.status.phase === "in-trade")
      board.setOverlay({ mode: "watching" });
  }
}
