import type { SegmentRef } from "#model/clip.ts";
import type { ChartPosition } from "../trades/readings.ts";
import { TradeTimelines } from "../trades/timelines.ts";
import { TradeEngine } from "../trades/tradeEngine.ts";
import type { TradeMetadata } from "../trades/tradeMetadata.ts";

/** Footage that a helper wrote for a trade before it died. */
export interface RetainedFootage {
  segments: SegmentRef[];
  openedAt: string;
  hasGaps: boolean;
}

/** What this session's trades were. Everything is kept by the trade's session id, and emptied with the session. */
export class TradeBook {
  engine = new TradeEngine();
  readonly metadata = new Map<string, TradeMetadata>();
  readonly clipIds = new Map<string, string>();
  readonly retained = new Map<string, RetainedFootage>();
  readonly timelines = new TradeTimelines();
  /** The last reading of the position that was believed. */
  lastReading?: ChartPosition;

  reset(): void {
    this.engine = new TradeEngine();
    this.metadata.clear();
    this.clipIds.clear();
    this.retained.clear();
    this.timelines.clear();
    this.lastReading = undefined;
  }
}
