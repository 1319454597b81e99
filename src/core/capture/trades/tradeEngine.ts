import type { Side } from "#model/clip.ts";
import { NO_SYMBOL, type TradeCloseReason, type TradeEvent, type TradeSession } from "#model/trade.ts";
import { isSameTrade, type Sighting } from "./sameTrade.ts";

/** One reading of the position that the chart shows; its size is 0 when flat. */
export interface PositionUpdate extends Sighting {
  /** The position was really gone from the chart since the last reading that showed one. */
  afterAbsence?: boolean;
  /** When the position went, in epoch milliseconds, if that was seen. A trade that another one replaces ended then. */
  goneSince?: number;
  /** Epoch milliseconds; the engine's clock when absent. */
  timestamp?: number;
}

export interface TradeEngineResult {
  symbol: string;
  events: TradeEvent[];
  closedSessions: TradeSession[];
  activeSession?: TradeSession;
}

export type TradeIdFactory = (kind: "session" | "event", timestamp: number) => string;

/** A size may be as fine as the smallest part of a bitcoin. */
const SIZE_DECIMALS = 8;

interface Reading extends Required<Sighting> {
  timestamp: number;
}

/** Turns signed position readings into trades, at most one open at a time. It trusts what it is given. */
export class TradeEngine {
  private active: TradeSession | null = null;
  /** The trade's position with the entry price measured last, which differs from the trade's own after an add. */
  private seen: Required<Sighting> | null = null;
  private readonly usedIds = new Set<string>();

  constructor(
    private readonly clock: () => number = Date.now,
    private readonly createId: TradeIdFactory = countedIds(),
  ) {}

  ingestPosition(update: PositionUpdate): TradeEngineResult {
    const reading = this.normalise(update);
    const session = this.active;
    const result: TradeEngineResult = {
      symbol: session?.symbol ?? reading.symbol,
      events: [],
      closedSessions: [],
    };

    if (!session) {
      if (reading.position !== 0) this.open(reading, result);
    } else if (reading.position === 0) {
      this.close(session, reading, "position-flat", result);
    } else if (isSameTrade(this.seen!, reading, update.afterAbsence === true ? "gone" : "in sight")) {
      this.follow(session, reading, result);
    } else {
      const { goneSince = reading.timestamp } = update;
      this.close(session, { ...reading, timestamp: goneSince }, "replaced", result);
      result.symbol = reading.symbol;
      this.open(reading, result);
    }

    if (this.active) result.activeSession = copySession(this.active);
    return result;
  }

  getActiveSession(): TradeSession | undefined {
    return this.active ? copySession(this.active) : undefined;
  }

  /** The open trade's average entry price, as the chart showed it last. Its session's `entryPrice` is the first one. */
  getObservedEntryPrice(): number | undefined {
    return this.seen?.price ?? this.active?.entryPrice ?? undefined;
  }

  /** The open trade's position as it was last seen. */
  getSighting(): Sighting | undefined {
    return this.seen ? { ...this.seen } : undefined;
  }

  private open(reading: Reading, result: TradeEngineResult): void {
    const { symbol, position, price, entryPriceTolerance, timestamp } = reading;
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
      entryPriceTolerance,
      exitPrice: null,
      initialQuantity: quantity,
      maxQuantity: quantity,
      currentQuantity: quantity,
      closeReason: null,
      events: [],
    };
    this.active = session;
    this.record(session, reading, { type: "entry", direction: side, quantity }, result);
    this.seen = { symbol, position, price, entryPriceTolerance };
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
        quantity: Math.abs(this.seen!.position),
        closeReason: reason,
      },
      result,
    );
    session.status = "closed";
    session.closedAt = reading.timestamp;
    session.exitPrice = price;
    session.currentQuantity = 0;
    session.closeReason = reason;
    this.active = this.seen = null;
    result.closedSessions.push(copySession(session));
  }

  /** Takes in a reading of the open trade, which may show another size or the other side. */
  private follow(session: TradeSession, reading: Reading, result: TradeEngineResult): void {
    const seen = this.seen!;
    const { symbol, position, price, entryPriceTolerance } = reading;
    // The trade began before its symbol could be read.
    if (session.symbol === NO_SYMBOL) session.symbol = seen.symbol = symbol;
    if (price !== null && entryPriceTolerance !== null) Object.assign(seen, { price, entryPriceTolerance });
    if (position === seen.position) return;

    const side = sideOf(position);
    const size = Math.abs(position);
    const change = size - Math.abs(seen.position);
    const reversed = side !== sideOf(seen.position);
    this.record(
      session,
      reading,
      {
        type: reversed ? "reversal" : change > 0 ? "add" : "partial",
        direction: side,
        // 0.3 less 0.1 is 0.2, and not 0.19999999999999998.
        quantity: reversed ? size : Number(Math.abs(change).toFixed(SIZE_DECIMALS)),
      },
      result,
    );
    session.currentDirection = side;
    session.currentQuantity = size;
    session.maxQuantity = Math.max(session.maxQuantity, size);
    seen.position = position;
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
      positionBefore: this.seen?.position ?? 0,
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
    const entryPriceTolerance = update.entryPriceTolerance ?? null;
    for (const measured of [price, entryPriceTolerance])
      if (measured !== null && !Number.isFinite(measured))
        throw new TypeError("Price must be a finite number when provided");
    const timestamp = update.timestamp ?? this.clock();
    if (!Number.isFinite(timestamp)) throw new TypeError("Timestamp must be a finite number");
    return { symbol, position: update.position || 0, price, entryPriceTolerance, timestamp };
  }

  private newId(kind: "session" | "event", timestamp: number): string {
    const id = this.createId(kind, timestamp).trim();
    if (!id) throw new Error(`The id factory returned an empty ${kind} id`);
    if (this.usedIds.has(id)) throw new Error(`The id factory returned a duplicate id: ${id}`);
    this.usedIds.add(id);
    return id;
  }
}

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
