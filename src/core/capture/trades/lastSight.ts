import type { ChartObservation } from "#contract/capture.ts";

/** Whatever a position was worth longer ago than this says nothing of what its contracts were closed at. */
const TELLING_MS = 5000;

/** Tells whether the chart showed how a position ended. Only then its last P&L is the trade's result. */
export class LastSight {
  private seenAt = 0;
  /** Since when the chart has not shown whether the position is there. No picture at all is no look at the chart. */
  private lostAt?: number;
  private goneAt?: number;

  look({ detected, positionLinePresent, positionOffScreen }: ChartObservation, at: number): void {
    if (detected) this.see(at);
    else if (positionLinePresent === false && !positionOffScreen) this.goneAt ??= at;
    else this.lostAt ??= at;
  }

  see(at: number): void {
    this.seenAt = at;
    this.lostAt = this.goneAt = undefined;
  }

  /** The helper that has watched the position is lost. */
  lose(): void {
    this.lostAt ??= this.seenAt;
  }

  leave(at: number): void {
    this.goneAt = at;
  }

  isStale(at: number): boolean {
    return this.lostAt !== undefined && at - this.lostAt > TELLING_MS;
  }

  get hasShownEnd(): boolean {
    return this.goneAt !== undefined && !this.isStale(this.goneAt);
  }
}
