import type { JsonObject } from "#contract/helperProtocol.ts";
import { chance, dollars, type Market, type Position } from "./market.ts";

const ABSENT_SCANS_BEFORE_FLAT = 4;

export interface Scan {
  status: JsonObject;
  /** The reading of the position, only when its size has changed. */
  position?: JsonObject;
}

const level = (value: number | undefined) =>
  value === undefined ? undefined : { value, unit: "USD", text: dollars(value) };

/** Reads the chart as text recognition would: now and then it misses the position's label. */
export class ScriptedWatcher {
  private scansCompleted = 0;
  private positiveScans = 0;
  private present = 0;
  private absent = 0;
  private scansWithoutLine = 0;
  private lineGoneAt = 0;
  private reported = 0;
  private lastMatchAt: number | undefined;

  constructor(
    private readonly market: Market,
    private readonly sourceId: string,
    private readonly scanIntervalMilliseconds: number,
  ) {}

  /** `misread` is a size that only this one scan believes to see. */
  scan(now: number, seconds: number, misread?: number): Scan {
    this.scansCompleted += 1;
    const { scenario, position, positionHidden } = this.market;
    const lineVisible = position !== null && !positionHidden;
    const legible = lineVisible && chance(scenario.seed + 1, this.scansCompleted) < scenario.legibility;
    const detected = legible || misread !== undefined;
    const quantity = misread ?? position?.quantity ?? 0;

    if (detected) {
      this.positiveScans += 1;
      this.lastMatchAt = now;
    }
    this.present = detected ? this.present + 1 : 0;
    this.absent = detected ? 0 : this.absent + 1;
    this.scansWithoutLine = position || detected ? 0 : this.scansWithoutLine + 1;
    if (this.scansWithoutLine === 1) this.lineGoneAt = now;

    const wentFlat = this.reported !== 0 && this.scansWithoutLine >= ABSENT_SCANS_BEFORE_FLAT;
    const changed = wentFlat || (detected && quantity !== this.reported);
    if (changed) this.reported = wentFlat ? 0 : quantity;

    // The end of a position is told late, but dated to the scan that first showed it.
    const occurredAt = wentFlat ? this.lineGoneAt : now;
    const reading = detected ? this.reading(position, seconds) : {};
    return {
      status: {
        ...this.status(now),
        lastObservation: {
          observedAt: now,
          detected,
          ...(detected ? { position: quantity } : {}),
          ...reading,
          evidence: detected ? [String(Math.abs(quantity)), dollars(this.market.profit(seconds))] : [],
          textSnippets: [scenario.symbol, scenario.name],
          recognizedTextCount: detected ? 24 : 21,
          priceAxisReadable: true,
          ...this.visiblePrices(seconds),
          // Nobody misses a position that was never seen.
          ...(this.reported !== 0 && { positionOffScreen: positionHidden, positionLinePresent: lineVisible }),
        },
      },
      ...(changed
        ? { position: { symbol: scenario.symbol, position: this.reported, occurredAt, ...reading } }
        : {}),
    };
  }

  status(now: number): JsonObject {
    return {
      phase: this.reported === 0 ? "watching" : "position-open",
      supported: true,
      sourceEligible: true,
      sourceId: this.sourceId,
      sourceAppName: "TradingView",
      scanIntervalMilliseconds: this.scanIntervalMilliseconds,
      openConfirmations: 1,
      changeConfirmations: 1,
      closeConfirmations: ABSENT_SCANS_BEFORE_FLAT,
      scansCompleted: this.scansCompleted,
      positiveScans: this.positiveScans,
      ocrErrors: 0,
      consecutivePresent: this.present,
      consecutiveAbsent: this.absent,
      positionOpen: this.reported !== 0,
      currentPosition: this.reported,
      lastScanAt: now,
      lastMatchAt: this.lastMatchAt,
      lastScanDurationMilliseconds: 38,
      message: `Watching ${this.market.scenario.symbol} for a position`,
    };
  }

  /** The chart is scrolled away from a hidden position. */
  private visiblePrices(seconds: number): JsonObject {
    const { position, positionHidden, scenario } = this.market;
    const reach = scenario.startPrice / 100;
    const { entryPrice = this.market.priceAt(seconds) } = position ?? {};
    const middle = positionHidden ? entryPrice + 2 * reach : entryPrice;
    return { visiblePriceLow: middle - reach, visiblePriceHigh: middle + reach };
  }

  private reading(position: Position | null, seconds: number): JsonObject {
    if (!position) return { confidence: 0.61 };
    return {
      ...(position.entryPrice ? { entryPrice: position.entryPrice, price: position.entryPrice } : {}),
      entryPriceTolerance: this.market.scenario.tickSize * 4,
      pnl: this.market.profit(seconds),
      currency: "USD",
      confidence: 0.94,
      takeProfit: level(position.takeProfit),
      stopLoss: level(position.stopLoss),
    };
  }
}
