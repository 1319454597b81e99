import { plainNumber } from "#model/tradeFigures.ts";

export const CLOSE_HOLD_SECONDS = 12;

const MISREAD_MIN_QUANTITY = 1000;
const MISREAD_QUANTITY_RATIO = 50;

/** A reading that may reach the trade engine; `reason` is set when the guard itself ends the trade. */
export interface GuardRelease {
  position: number;
  /** Epoch milliseconds. */
  timestamp: number;
  reason?: "confirmed-flat" | "manual";
}

export type GuardVerdict =
  | { type: "pass"; release: GuardRelease }
  /** A flat reading that has not stood long enough yet. */
  | { type: "hold" }
  /** The instrument's price taken for the position's size. */
  | { type: "misread" };

/** Stands between the chart and the trade engine, so that one misread frame never ends or inflates a trade. */
export class TradeCloseGuard {
  private readonly holdMs: number;
  /** The size believed open; 0 while flat. */
  private openSize = 0;
  private flatSince: number | null = null;

  constructor(
    holdSeconds: number,
    private readonly onMisread: (message: string) => void,
  ) {
    this.holdMs = Math.max(0, holdSeconds) * 1000;
  }

  observe(position: number, timestamp: number, isSure = false): GuardVerdict {
    if (!isSure && this.isMisread(position)) {
      this.onMisread(misreadMessage(position, this.openSize));
      return { type: "misread" };
    }
    if (position !== 0) {
      this.flatSince = null;
      this.openSize = Math.abs(position);
      return { type: "pass", release: { position, timestamp } };
    }
    if (!this.isOpen()) return { type: "pass", release: { position: 0, timestamp } };
    this.flatSince ??= timestamp;
    const release = this.tick(timestamp);
    return release ? { type: "pass", release } : { type: "hold" };
  }

  /** Ends the trade once the chart has shown no position for the whole hold. */
  tick(now: number): GuardRelease | undefined {
    if (this.flatSince === null || now - this.flatSince < this.holdMs) return undefined;
    return this.close(this.flatSince, "confirmed-flat");
  }

  /** The recording of the trade ends, whatever the chart shows. */
  release(now: number): GuardRelease | undefined {
    return this.isOpen() ? this.close(this.flatSince ?? now, "manual") : undefined;
  }

  isOpen(): boolean {
    return this.openSize > 0;
  }

  isHolding(): boolean {
    return this.flatSince !== null;
  }

  /** Since when the chart has shown no position, while the end of the trade is not confirmed yet. */
  get heldSince(): number | undefined {
    return this.flatSince ?? undefined;
  }

  /** What is left of the hold; absent while nothing is held. */
  remainingSeconds(now: number): number | undefined {
    if (this.flatSince === null) return undefined;
    const heldMs = Math.max(0, now - this.flatSince);
    return Math.max(0, this.holdMs - heldMs) / 1000;
  }

  private isMisread(position: number): boolean {
    const size = Math.abs(position);
    return this.isOpen() && size >= MISREAD_MIN_QUANTITY && size >= MISREAD_QUANTITY_RATIO * this.openSize;
  }

  private close(timestamp: number, reason: "confirmed-flat" | "manual"): GuardRelease {
    this.openSize = 0;
    this.flatSince = null;
    return { position: 0, timestamp, reason };
  }
}

const misreadMessage = (position: number, openSize: number) =>
  `[trade-close-guard] implausible position reading: ignored ${plainNumber(position)} against an open position of ${plainNumber(openSize)}. ` +
  `A reading is dismissed when it is at least ${MISREAD_MIN_QUANTITY} AND at least ${MISREAD_QUANTITY_RATIO}x the ` +
  "open size, which is the chart OCR reading the instrument price rather than the position label.";
