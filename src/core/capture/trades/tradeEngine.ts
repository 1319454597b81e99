import type { Side } from "#model/clip.ts";
import { NO_SYMBOL, type TradeCloseReason, type TradeEvent, type TradeSession } from "#model/trade.ts";

/** One reading of the position that the chart shows. */
export interface PositionUpdate {
  symbol: string;
  /** Signed size; 0 when flat. */
  position: number;
  /** Where the position's line stands: its average entry price. */
  price?: number | null;
  /** How far that price may be off. */
  entryPriceTolerance?: number | null;
  /** The position was really gone from the chart since the last reading that showed one. */
  afterAbsence?: boolean;
  /** When it went, if that was seen: a trade that this reading replaces ended then. */
  absentSince?: number;
  /** Epoch milliseconds; the engine's clock when absent. */
  timestamp?: number;
}

export interface TradeEngineResult {
  symbol: string;
  positionBefore: number;
  positionAfter: number;
  events: TradeEvent[];
  openedSessions: TradeSession[];
  updatedSessions: TradeSession[];
  closedSessions: TradeSession[];
  activeSession?: TradeSession;
}

export type TradeIdFactory = (kind: "session" | "event", timestamp: number) => string;

interface Reading {
  symbol: string;
  position: number;
  price: number | null;
  tolerance: number | null;
  afterAbsence: boolean;
  timestamp: number;
}

interface MeasuredEntry {
  price: number | null;
  tolerance: number | null;
}

/** Turns signed position readings into trades, at most one open at a time. It trusts what it is given. */
export class TradeEngine {
  private active: TradeSession | null = null;
  private position = 0;
  /** The latest measured entry price; adds move it away from where the trade began. */
  private baseline: MeasuredEntry | null = null;
  private readonly usedIds = new Set<string>();

  constructor(
    private readonly clock: () => number = Date.now,
    private readonly createId: TradeIdFactory = countedIds(),
  ) {}

  ingestPosition(update: PositionUpdate): TradeEngineResult {
    const reading = this.normalise(update);
    const before = this.position;
    const session = this.active;
    const result: TradeEngineResult = {
      symbol: session?.symbol ?? reading.symbol,
      positionBefore: before,
      positionAfter: reading.position,
      events: [],
      openedSessions: [],
      updatedSessions: [],
      closedSessions: [],
    };

    if (!session) {
      if (reading.position !== 0) this.open(reading, result);
    } else if (reading.position === 0) {
      this.close(session, reading, "position-flat", result);
    } else if (
      (update.absentSince !== undefined && isOtherInstrument(session, reading)) ||
      (sideOf(reading.position) === sideOf(before) && this.isOtherTrade(reading))
    ) {
      const timestamp = update.absentSince ?? reading.timestamp;
      this.close(session, { ...reading, timestamp }, "replaced", result);
      result.symbol = reading.symbol;
      this.open(reading, result);
    } else {
      this.follow(session, reading, result);
    }

    if (this.active) result.activeSession = copySession(this.active);
    return result;
  }

  /** The chart may have named its instrument only after the trade had begun. */
  nameTrade(symbol: string): void {
    if (this.active?.symbol === NO_SYMBOL) this.active.symbol = symbol.trim().toUpperCase() || NO_SYMBOL;
  }

  getActiveSession(): TradeSession | undefined {
    return this.active ? copySession(this.active) : undefined;
  }

  /** The price the open trade stands at now, where its `entryPrice` is the one it began at. */
  getObservedEntryPrice(): number | undefined {
    return this.baseline?.price ?? this.active?.entryPrice ?? undefined;
  }

  private open(reading: Reading, result: TradeEngineResult): void {
    const { symbol, position, price, tolerance, timestamp } = reading;
    const side = sideOf(position);
    const quantity = Math.abs(position);
    const session: TradeSession = {
      id: this.newId("session", timestamp),
      symbol,
      direction: side,
      currentDirection: side,
      status: "open",
      openedAt: timestamp,
      closedAt: null,
      entryPrice: price,
      entryPriceTolerance: tolerance,
      exitPrice: null,
      initialQuantity: quantity,
      maxQuantity: quantity,
      currentQuantity: quantity,
      closeReason: null,
      events: [],
    };
    this.active = session;
    this.position = 0;
    this.record(session, reading, { type: "entry", direction: side, quantity }, result);
    this.position = position;
    this.baseline = { price, tolerance };
    result.openedSessions.push(copySession(session));
  }

  private close(
    session: TradeSession,
    reading: Reading,
    reason: TradeCloseReason,
    result: TradeEngineResult,
  ): void {
    const price = reason === "replaced" ? null : reading.price;
    this.record(
      session,
      { ...reading, position: 0, price },
      {
        type: "close",
        direction: session.currentDirection,
        quantity: Math.abs(this.position),
        closeReason: reason,
      },
      result,
    );
    session.status = "closed";
    session.closedAt = reading.timestamp;
    session.exitPrice = price;
    session.currentQuantity = 0;
    session.closeReason = reason;
    this.active = null;
    this.position = 0;
    this.baseline = null;
    result.closedSessions.push(copySession(session));
  }

  /** The same trade, at the same or another size, or on the other side. */
  private follow(session: TradeSession, reading: Reading, result: TradeEngineResult): void {
    if (reading.price !== null && reading.tolerance !== null)
      this.baseline = { price: reading.price, tolerance: reading.tolerance };
    if (reading.position === this.position) return;

    const side = sideOf(reading.position);
    const size = Math.abs(reading.position);
    const change = size - Math.abs(this.position);
    const reversed = side !== sideOf(this.position);
    this.record(
      session,
      reading,
      {
        type: reversed ? "reversal" : change > 0 ? "add" : "partial",
        direction: side,
        quantity: reversed ? size : Math.abs(change),
      },
      result,
    );
    session.currentDirection = side;
    session.currentQuantity = size;
    session.maxQuantity = Math.max(session.maxQuantity, size);
    this.position = reading.position;
    result.updatedSessions.push(copySession(session));
  }

  /**
   * A position that was gone and is back at another price is another trade. Without a gap it is the same one
   * whatever its price: adding to a position moves its average entry, and with it the line on the chart.
   */
  private isOtherTrade(reading: Reading): boolean {
    const last = this.baseline;
    if (!reading.afterAbsence || !last) return false;
    if (last.price === null || last.tolerance === null) return false;
    if (reading.price === null || reading.tolerance === null) return false;
    return Math.abs(reading.price - last.price) > Math.max(last.tolerance, reading.tolerance);
  }

  private record(
    session: TradeSession,
    reading: Reading,
    change: Pick<TradeEvent, "type" | "direction" | "quantity"> & { closeReason?: TradeCloseReason },
    result: TradeEngineResult,
  ): void {
    const event: TradeEvent = {
      id: this.newId("event", reading.timestamp),
      sessionId: session.id,
      symbol: session.symbol,
      timestamp: reading.timestamp,
      price: reading.price,
      positionBefore: this.position,
      positionAfter: reading.position,
      closeReason: null,
      ...change,
    };
    session.events.push(event);
    result.events.push({ ...event });
  }

  private normalise(update: PositionUpdate): Reading {
    const symbol = update.symbol.trim().toUpperCase();
    if (!symbol) throw new TypeError("Trade symbol must not be empty");
    if (!Number.isFinite(update.position)) throw new TypeError("Position must be a finite number");
    const price = update.price ?? null;
    const tolerance = update.entryPriceTolerance ?? null;
    for (const measured of [price, tolerance])
      if (measured !== null && !Number.isFinite(measured))
        throw new TypeError("Price must be a finite number when provided");
    const timestamp = update.timestamp ?? this.clock();
    if (!Number.isFinite(timestamp)) throw new TypeError("Timestamp must be a finite number");
    const afterAbsence = update.afterAbsence === true;
    return { symbol, position: update.position || 0, price, tolerance, afterAbsence, timestamp };
  }

  private newId(kind: "session" | "event", timestamp: number): string {
    const id = this.createId(kind, timestamp).trim();
    if (!id) throw new Error(`The id factory returned an empty ${kind} id`);
    if (this.usedIds.has(id)) throw new Error(`The id factory returned a duplicate id: ${id}`);
    this.usedIds.add(id);
    return id;
  }
}

const isOtherInstrument = (one: { symbol: string }, other: { symbol: string }): boolean =>
  one.symbol !== other.symbol && one.symbol !== NO_SYMBOL && other.symbol !== NO_SYMBOL;

const sideOf = (position: number): Side => (position > 0 ? "long" : "short");

const copySession = (session: TradeSession): TradeSession => ({
  ...session,
  events: session.events.map((event) => ({ ...event })),
});

/** "<kind>-<timestamp>-<n>", one count for sessions and events. */
function countedIds(): TradeIdFactory {
  let count = 0;
  return (kind, timestamp) => `${kind}-${timestamp}-${++count}`;
}
