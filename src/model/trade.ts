import type { ProtectiveLevel, Side } from "./clip.ts";

/** The symbol of a trade whose chart does not name its instrument. The trader can name the clip afterwards. */
export const NO_SYMBOL = "UNKNOWN";

export type TradeCloseReason = "position-flat" | "replaced";

/** One change of a trade. Positions are signed: negative for a short. */
export interface TradeEvent {
  id: string;
  sessionId: string;
  symbol: string;
  type: "entry" | "add" | "partial" | "reversal" | "close";
  /** The side the change happened on; for a reversal the side the position flipped to. */
  direction: Side;
  /** Epoch milliseconds. */
  timestamp: number;
  price: number | null;
  /** The size of the change; for a reversal the whole new size. */
  quantity: number;
  positionBefore: number;
  positionAfter: number;
  closeReason: TradeCloseReason | null;
}

/** One trade as the chart showed it, from its entry to its close. */
export interface TradeSession {
  id: string;
  symbol: string;
  /** The side the trade opened on. */
  direction: Side;
  /** The side the position is on now; a reversal changes it. */
  currentDirection: Side;
  status: "open" | "closed";
  /** Epoch milliseconds. */
  openedAt: number;
  closedAt: number | null;
  entryPrice: number | null;
  entryPriceTolerance: number | null;
  exitPrice: number | null;
  initialQuantity: number;
  maxQuantity: number;
  currentQuantity: number;
  closeReason: TradeCloseReason | null;
  /** In the order they happened: first the entry, last the close. */
  events: TradeEvent[];
}

export const LEVEL_NAMES = ["take_profit", "stop_loss"] as const;
export type LevelName = (typeof LEVEL_NAMES)[number];

/** One move of a protective level that has stood long enough to be worth recording. */
export interface LevelChange {
  level: LevelName;
  kind: `${LevelName}_${"set" | "moved" | "cleared"}`;
  from?: ProtectiveLevel;
  to?: ProtectiveLevel;
  /** Epoch milliseconds of the scan that showed it. */
  atMs: number;
}
