import {
  type ChartObservation,
  type ChartTextCandidate,
  type ChartWatcherStatus,
  WATCHER_PHASES,
} from "#contract/capture.ts";
import type { PnlUnit, ProtectiveLevel } from "#model/clip.ts";
import {
  booleanValue,
  boundedNumber,
  finiteNumber,
  nonNegativeNumber,
  pnlUnit,
  present,
  recordValue,
  stringArray,
  stringValue,
  timestamp,
} from "./fieldChecks.ts";

/** What the helper reads on the chart, out of untrusted JSON. */

const SYMBOL_LENGTH = 24;
const CANDIDATE_LIMIT = 80;
const CANDIDATE_TEXT_LENGTH = 200;

/** One reading of the open position. */
export interface ChartPosition {
  symbol: string;
  /** Signed size: negative for a short, 0 when flat. */
  position: number;
  /** Epoch milliseconds. */
  occurredAt: number;
  price?: number;
  entryPriceTolerance?: number;
  positionOffScreen?: boolean;
  /** The chart was seen without the position before. */
  isNew?: boolean;
  /**
   * Nobody saw what became of the position that was followed before: it was last seen then. Where another one is followed in
   * its place, it may still be open.
   */
  leftAt?: number;
  pnl?: number;
  /** The unit of `pnl`. */
  currency?: PnlUnit;
  confidence?: number;
  takeProfit?: ProtectiveLevel;
  stopLoss?: ProtectiveLevel;
}

export function readChartPosition(payload: unknown): ChartPosition | undefined {
  const raw = recordValue(payload);
  const symbol = stringValue(raw?.symbol)?.slice(0, SYMBOL_LENGTH).toUpperCase();
  const position = finiteNumber(raw?.position);
  const occurredAt = timestamp(raw?.occurredAt);
  if (!raw || symbol === undefined || position === undefined || occurredAt === undefined) return undefined;
  return present({
    symbol,
    position: position || 0,
    occurredAt,
    price: finiteNumber(raw.price),
    entryPriceTolerance: finiteNumber(raw.entryPriceTolerance),
    positionOffScreen: booleanValue(raw.positionOffScreen),
    isNew: booleanValue(raw.isNew),
    leftAt: timestamp(raw.leftAt),
    pnl: finiteNumber(raw.pnl),
    currency: pnlUnit(raw.currency),
    confidence: boundedNumber(raw.confidence, 0, 1),
    takeProfit: readProtectiveLevel(raw.takeProfit),
    stopLoss: readProtectiveLevel(raw.stopLoss),
  });
}

export function readChartWatcherStatus(payload: unknown): ChartWatcherStatus | undefined {
  const raw = recordValue(payload);
  const phase =
    raw?.phase === "position-open" ? "trade-open" : WATCHER_PHASES.find((known) => known === raw?.phase);
  if (!raw || !phase) return undefined;
  return present({
    phase,
    supported: booleanValue(raw.supported),
    sourceEligible: booleanValue(raw.sourceEligible),
    sourceId: stringValue(raw.sourceId),
    sourceAppName: stringValue(raw.sourceAppName),
    scanIntervalMilliseconds: nonNegativeNumber(raw.scanIntervalMilliseconds),
    openConfirmations: nonNegativeNumber(raw.openConfirmations),
    changeConfirmations: nonNegativeNumber(raw.changeConfirmations),
    closeConfirmations: nonNegativeNumber(raw.closeConfirmations),
    scansCompleted: nonNegativeNumber(raw.scansCompleted),
    positiveScans: nonNegativeNumber(raw.positiveScans),
    ocrErrors: nonNegativeNumber(raw.ocrErrors),
    consecutivePresent: nonNegativeNumber(raw.consecutivePresent),
    consecutiveAbsent: nonNegativeNumber(raw.consecutiveAbsent),
    positionOpen: booleanValue(raw.positionOpen),
    currentPosition: finiteNumber(raw.currentPosition),
    lastScanAt: timestamp(raw.lastScanAt),
    lastMatchAt: timestamp(raw.lastMatchAt),
    lastScanDurationMilliseconds: nonNegativeNumber(raw.lastScanDurationMilliseconds),
    lastObservation: readObservation(raw.lastObservation),
    message: stringValue(raw.message),
  });
}

export function readObservation(payload: unknown): ChartObservation | undefined {
  const raw = recordValue(payload);
  if (!raw) return undefined;
  return present({
    observedAt: timestamp(raw.observedAt),
    symbol: stringValue(raw.symbol),
    detected: booleanValue(raw.detected),
    position: finiteNumber(raw.position),
    pnl: finiteNumber(raw.pnl),
    currency: pnlUnit(raw.currency),
    confidence: boundedNumber(raw.confidence, 0, 1),
    evidence: stringArray(raw.evidence),
    textSnippets: stringArray(raw.textSnippets),
    recognizedTextCount: nonNegativeNumber(raw.recognizedTextCount),
    candidates: readCandidates(raw.candidates),
    selectionLog: stringArray(raw.selectionLog),
    takeProfit: readProtectiveLevel(raw.takeProfit),
    stopLoss: readProtectiveLevel(raw.stopLoss),
    entryPrice: finiteNumber(raw.entryPrice),
    entryPriceTolerance: finiteNumber(raw.entryPriceTolerance),
    visiblePriceLow: finiteNumber(raw.visiblePriceLow),
    visiblePriceHigh: finiteNumber(raw.visiblePriceHigh),
    priceAxisReadable: booleanValue(raw.priceAxisReadable),
    positionOffScreen: booleanValue(raw.positionOffScreen),
    positionLinePresent: booleanValue(raw.positionLinePresent),
  });
}

export function readCandidates(value: unknown): ChartTextCandidate[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const candidates: ChartTextCandidate[] = [];
  for (const entry of value) {
    const raw = recordValue(entry);
    if (typeof raw?.text !== "string") continue;
    candidates.push(
      present({
        text: raw.text.slice(0, CANDIDATE_TEXT_LENGTH),
        confidence: boundedNumber(raw.confidence, 0, 1) ?? 0,
        x: finiteNumber(raw.x) ?? 0,
        y: finiteNumber(raw.y) ?? 0,
        width: finiteNumber(raw.width) ?? 0,
        height: finiteNumber(raw.height) ?? 0,
        visualRole: stringValue(raw.visualRole),
        quantityHint: finiteNumber(raw.quantityHint),
        rejectionReason: stringValue(raw.rejectionReason),
      }),
    );
    if (candidates.length === CANDIDATE_LIMIT) break;
  }
  return candidates.length > 0 ? candidates : undefined;
}

function readProtectiveLevel(value: unknown): ProtectiveLevel | undefined {
  const raw = recordValue(value);
  const amount = finiteNumber(raw?.value);
  const unit = pnlUnit(raw?.unit);
  if (amount === undefined || !unit) return undefined;
  return present({ value: amount, unit, text: stringValue(raw?.text) });
}
