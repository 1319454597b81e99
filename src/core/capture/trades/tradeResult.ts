import type { ClipRecord, PositionShare } from "#model/clip.ts";
import type { PnlUnit } from "#model/pnlUnits.ts";
import { isPerContract, newness, shareOf } from "#model/positionResult.ts";

const UNREAD: PositionShare = { pnl: 0, quantity: 0, estimated: true };

/** What a trade has made in all. The chart shows only the P&L of what is still held; that of closed parts is `banked`. */
export class TradeResult {
  /** The size that was closed before the position's P&L was read. The next reading tells roughly what it made. */
  private unread = 0;
  private held?: PositionShare;
  /** The position has left the chart since its P&L was read: it may have been closed, and opened again at its price. */
  private wasGone = false;

  constructor(
    private position: number,
    public banked?: PositionShare,
  ) {}

  /** What the chart says the position is worth. A reading without a unit is in the one last seen. */
  read(pnl: number | undefined, toldUnit: PnlUnit | undefined): void {
    const unit = toldUnit ?? this.held?.unit ?? this.banked?.unit;
    if (pnl === undefined) return;
    if (this.wasGone && this.held && newness(this.held, pnl) > 1)
      this.banked = together(this.banked, this.held);
    this.wasGone = false;
    this.held = { pnl, unit, quantity: Math.abs(this.position) };
    if (this.unread > 0)
      this.banked = together(this.banked, { ...shareOf(this.held, this.unread), estimated: true });
    this.unread = 0;
  }

  /** The position has left the chart. Its result is what it was last worth: an estimate, if that was read long before. */
  leave(isOutdated = false): void {
    this.wasGone = true;
    if (this.held && isOutdated) this.held = { ...this.held, estimated: true };
  }

  /**
   * The position has another size or side from now on. What its closed part has made is banked: an estimate, if the P&L
   * was read long before.
   */
  resize(position: number, isStale = false): void {
    const held = this.held && isStale ? { ...this.held, estimated: true as const } : this.held;
    // Contracts that are added move the entry price: after a gap, more of them at the old price are another position.
    const isAnother =
      Math.sign(position) !== Math.sign(this.position) ||
      (this.wasGone && Math.abs(position) > Math.abs(this.position));
    const kept = isAnother ? 0 : Math.abs(position);
    const closed = Math.abs(this.position) - kept;
    this.position = position;
    if (isAnother) this.unread = 0;
    if (closed > 0 && !held && kept > 0) this.unread += closed;
    else if (closed > 0) this.banked = together(this.banked, held ? shareOf(held, closed) : UNREAD);
    // What has just been added has made nothing yet.
    if (closed < 0) this.held = held && together(held, { ...held, pnl: 0, quantity: -closed });
    else this.held = held && kept > 0 ? shareOf(held, kept) : undefined;
  }

  get total(): Pick<ClipRecord, "pnl" | "pnlUnit"> {
    const { pnl, unit: pnlUnit, quantity } = this.whole;
    if (quantity === 0) return {};
    return { pnl: this.banked && pnlUnit ? Math.round(pnl * 100) / 100 : pnl, pnlUnit };
  }

  get isEstimated(): boolean {
    return this.whole.quantity > 0 && this.whole.estimated === true;
  }

  private get whole(): PositionShare {
    return together(this.banked, this.held ?? UNREAD);
  }
}

function together(earlier: PositionShare | undefined, later: PositionShare): PositionShare {
  if (!earlier) return later;
  const unit = later.unit ?? earlier.unit;
  // The trader had the chart show another unit meanwhile.
  if (earlier.unit && earlier.unit !== unit) return { ...later, estimated: true };
  const quantity = earlier.quantity + later.quantity;
  const weighed = (earlier.pnl * earlier.quantity + later.pnl * later.quantity) / (quantity || 1);
  return {
    pnl: isPerContract(unit) ? weighed : earlier.pnl + later.pnl,
    unit,
    quantity,
    estimated: earlier.estimated ?? later.estimated,
  };
}
