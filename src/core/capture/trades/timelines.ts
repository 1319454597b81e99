import type { LevelSample, PnlSample, PnlUnit } from "#model/clip.ts";
import type { TradeSession } from "#model/trade.ts";
import type { ChartLevels } from "./levelChanges.ts";
import { sameLevel } from "./tradeMetadata.ts";

const PNL_SAMPLE_MIN_INTERVAL_MS = 500;
const PNL_SAMPLE_LIMIT = 1800;
const LEVEL_SAMPLE_LIMIT = 500;
const SESSION_LIMIT = 8;

type TradeSpan = Pick<TradeSession, "id" | "openedAt" | "closedAt">;

interface PnlBuffer {
  samples: { atSecondsFromEntry: number; pnl: number; unit: PnlUnit }[];
  minIntervalMs: number;
  /** The unit last seen; a reading without one is in the same. */
  unit: PnlUnit;
}

type LevelBuffer = ({ atSecondsFromEntry: number } & ChartLevels)[];

/** What the latest trades were worth and how they were protected, second by second. Nothing is interpolated. */
export class TradeTimelines {
  private readonly pnl = new Map<string, PnlBuffer>();
  private readonly levels = new Map<string, LevelBuffer>();

  recordPnl(trade: TradeSpan, pnl: number | undefined, unit: PnlUnit | undefined, atMs: number): void {
    const knownUnit = unit ?? this.pnl.get(trade.id)?.unit;
    if (pnl === undefined || !Number.isFinite(pnl) || !knownUnit) return;
    const buffer = bufferOf<PnlBuffer>(this.pnl, trade.id, () => ({
      samples: [],
      minIntervalMs: PNL_SAMPLE_MIN_INTERVAL_MS,
      unit: knownUnit,
    }));
    buffer.unit = knownUnit;
    const sample = { atSecondsFromEntry: secondsFromEntry(trade, atMs), pnl, unit: knownUnit };
    const last = buffer.samples.at(-1);
    if (last) {
      const sinceLastMs = Math.round((sample.atSecondsFromEntry - last.atSecondsFromEntry) * 1000);
      const unchanged = last.pnl === pnl && last.unit === sample.unit;
      if (unchanged || sinceLastMs < buffer.minIntervalMs) return;
    }
    buffer.samples.push(sample);
    if (buffer.samples.length <= PNL_SAMPLE_LIMIT) return;
    buffer.samples = buffer.samples.filter((_, index) => index % 2 === 0);
    buffer.minIntervalMs *= 2;
  }

  /** Every state that the levels settled in; a level missing from an entry was not on the chart. */
  recordLevels(trade: TradeSpan, { takeProfit, stopLoss }: ChartLevels, atMs: number): void {
    if (!takeProfit && !stopLoss && !this.levels.has(trade.id)) return;
    const buffer = bufferOf<LevelBuffer>(this.levels, trade.id, () => []);
    const last = buffer.at(-1);
    if (last && sameLevel(last.takeProfit, takeProfit) && sameLevel(last.stopLoss, stopLoss)) return;
    if (buffer.length >= LEVEL_SAMPLE_LIMIT) return;
    buffer.push({ atSecondsFromEntry: secondsFromEntry(trade, atMs), takeProfit, stopLoss });
  }

  /** On the clip's own source seconds; nothing when no P&L was legible. */
  pnlTimeline(tradeId: string, preRollSeconds: number): PnlSample[] | undefined {
    return this.pnl.get(tradeId)?.samples.map(({ atSecondsFromEntry, pnl, unit }) => ({
      atSeconds: onSource(atSecondsFromEntry, preRollSeconds),
      pnl,
      unit,
    }));
  }

  /** On the clip's own source seconds; nothing means "not recorded", not "no level". */
  levelTimeline(tradeId: string, preRollSeconds: number): LevelSample[] | undefined {
    return this.levels.get(tradeId)?.map(({ atSecondsFromEntry, takeProfit, stopLoss }) => ({
      atSeconds: onSource(atSecondsFromEntry, preRollSeconds),
      ...(takeProfit && { takeProfit }),
      ...(stopLoss && { stopLoss }),
    }));
  }

  forget(tradeId: string): void {
    this.pnl.delete(tradeId);
    this.levels.delete(tradeId);
  }

  clear(): void {
    this.pnl.clear();
    this.levels.clear();
  }
}

/** A trade whose clip never arrives must not make the map grow: the buffer made first goes. */
function bufferOf<T>(buffers: Map<string, T>, tradeId: string, create: () => T): T {
  const existing = buffers.get(tradeId);
  if (existing) return existing;
  const buffer = create();
  buffers.set(tradeId, buffer);
  for (const oldest of buffers.keys()) {
    if (buffers.size <= SESSION_LIMIT) break;
    buffers.delete(oldest);
  }
  return buffer;
}

const secondsFromEntry = ({ openedAt, closedAt }: TradeSpan, atMs: number): number =>
  Math.max(0, Math.min(atMs, closedAt ?? Number.POSITIVE_INFINITY) - openedAt) / 1000;

function onSource(atSecondsFromEntry: number, preRollSeconds: number): number {
  const offset = Number.isFinite(preRollSeconds) ? Math.max(0, preRollSeconds) : 0;
  return Math.round((offset + atSecondsFromEntry) * 1000) / 1000;
}
