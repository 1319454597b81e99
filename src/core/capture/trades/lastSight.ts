import type { ChartObservation } from "#contract/capture.ts";

/** What a position was worth may have changed so long after it was read. A chart is usually read at least every second. */
const CURRENT_MS = 1500;
/** Whatever a position was worth longer ago than this says nothing of what its contracts were closed at. */
const TELLING_MS = 5000;
/** After this it is no ground for an estimate either. */
const ESTIMATING_MS = 15_000;

/** Tells whether the chart showed how a position ended. Only then its last P&L is the trade's result. */
export class LastSight {
  private seenAt = 0;
  /** Since when the chart has not shown whether the position is there. */
  private lostAt?: number;
  /** Since when it has not shown the position's size: what a covered row is worth is told by the price alone. */
  private sizeLostAt?: number;
  private lastRead?: { pnl: number; at: number };
  /** The P&L has moved since the size was last seen, so a part may have been closed at any amount between. */
  private hasDrifted = false;
  private goneAt?: number;

  look(seen: ChartObservation, at: number): void {
    const { detected, pnl, positionLinePresent, positionOffScreen } = seen;
    if (detected) this.see(at);
    else if (pnl === undefined && positionLinePresent === false && !positionOffScreen) this.goneAt ??= at;
    else {
      this.sizeLostAt ??= at;
      if (pnl === undefined) this.lostAt ??= at;
      else {
        this.lostAt = this.goneAt = undefined;
        this.hasDrifted ||= pnl !== this.lastRead?.pnl;
      }
    }
    if (pnl !== undefined) this.lastRead = { pnl, at };
  }

  see(at: number): void {
    this.seenAt = at;
    this.lostAt = this.sizeLostAt = this.goneAt = undefined;
    this.hasDrifted = false;
  }

  /** The helper that has watched the position is lost. */
  lose(): void {
    this.lostAt ??= this.seenAt;
    this.sizeLostAt ??= this.seenAt;
  }

  leave(at: number): void {
    this.goneAt = at;
  }

  /** Whether the position's P&L was last read long before this moment, as on a slow computer or under the pointer. */
  isOutdated(at: number): boolean {
    return isLongAgo(this.lastRead?.at, at, CURRENT_MS);
  }

  /** Whether a part that is found closed may have been closed at another P&L than the last one. */
  isStale(at: number): boolean {
    const { sizeLostAt, goneAt: until = at } = this;
    return this.hasDrifted || isLongAgo(sizeLostAt, until) || this.isOutdated(sizeLostAt ?? until);
  }

  /** Whether nothing tells what a position made that is found to be over. */
  hasMissedEnd(at: number): boolean {
    return isLongAgo(this.lostAt, this.goneAt ?? at, ESTIMATING_MS);
  }

  get hasShownEnd(): boolean {
    return this.goneAt !== undefined && !isLongAgo(this.lostAt, this.goneAt);
  }

  /** When the position was first missing, if the chart has shown its end. */
  get endedAt(): number | undefined {
    const { goneAt = Infinity, lostAt = Infinity } = this;
    return this.hasShownEnd ? Math.min(goneAt, lostAt) : undefined;
  }
}

const isLongAgo = (lostAt: number | undefined, now: number, most = TELLING_MS): boolean =>
  lostAt !== undefined && now - lostAt > most;
