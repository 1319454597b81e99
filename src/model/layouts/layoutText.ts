import {
  entrySeconds,
  levelsInForce,
  momentOf,
  nextHole,
  nextLevels,
  nextPnlReading,
  nextSecondSince,
  nextTrade,
  openPnl,
  runUntil,
  unrecordedSeconds,
} from "../captions/shownMoment.ts";
import { clamp } from "../clamp.ts";
import type { ClipRecord } from "../clip.ts";
import { parseCssColor, type RgbaColor, WHITE } from "../colors.ts";
import { inReadingOrder, setApart } from "../readingOrder.ts";
import { EM_DASH, formatAmount, formatElapsed, formatQuantity } from "../tradeFigures.ts";
import { knownTicker } from "../trades.ts";
import { isMediaKind, type LayoutElement } from "./layout.ts";

/** What a layout's readouts and texts say and how they look, in an export and in every preview of one. */

const EPSILON = 1e-9;

/** The text at a second of the recording; none while the element has nothing to draw. */
export function layoutTextAt(
  element: LayoutElement,
  clip: ClipRecord | undefined,
  sourceSeconds: number,
): string | undefined {
  const value = layoutValueAt(element, clip, sourceSeconds);
  if (value === undefined) return undefined;
  const { label } = element;
  const text = label?.trim() ? `${label} ${setApart(value, label)}` : value;
  return text.trim() ? inReadingOrder(text) : undefined;
}

/** The text without its label. A fact that was never read is the em dash. */
export function layoutValueAt(
  { kind, text }: LayoutElement,
  clip: ClipRecord | undefined,
  sourceSeconds: number,
): string | undefined {
  if (kind === "text") return text ?? "";
  if (isMediaKind(kind)) return undefined;
  if (!clip) return EM_DASH;
  const moment = momentOf(clip, sourceSeconds);
  const { trade } = moment;
  switch (kind) {
    case "symbol":
      return knownTicker(trade) || EM_DASH;
    case "side":
      return trade.side.toUpperCase();
    case "quantity":
      return formatQuantity(trade.quantity);
    case "finalPnl":
      return formatAmount(trade.pnl, trade.pnlUnit, { signed: true });
    case "takeProfit":
    case "stopLoss": {
      const level = levelsInForce(moment)[kind];
      return formatAmount(level?.value, level?.unit);
    }
    case "unrealizedPnl": {
      if (!clip.pnlTimeline?.length) return formatAmount(trade.pnl, trade.pnlUnit, { signed: true });
      const sample = openPnl(moment);
      return sample && formatAmount(sample.pnl, sample.unit, { signed: true });
    }
    case "elapsed": {
      const entry = entrySeconds(moment);
      if (entry === undefined) return EM_DASH;
      const [recorded, unrecorded] = [runUntil(moment) - entry + EPSILON, unrecordedSeconds(moment)];
      const isBefore = recorded < 0 && unrecorded === 0;
      return isBefore ? undefined : formatElapsed(Math.max(0, recorded) + unrecorded);
    }
  }
}

/**
 * The next second of the recording at which the text may read differently. A running clock is not read again before
 * `shortestSeconds` have passed.
 */
export function layoutTextChangesAt(
  { kind }: LayoutElement,
  clip: ClipRecord,
  sourceSeconds: number,
  shortestSeconds = 0,
): number {
  const moment = momentOf(clip, sourceSeconds);
  const soonest = sourceSeconds + shortestSeconds;
  const entry = kind === "elapsed" ? entrySeconds(moment) : undefined;
  return Math.min(
    nextTrade(clip, sourceSeconds),
    kind === "unrealizedPnl" ? nextPnlReading(moment) : Number.POSITIVE_INFINITY,
    kind === "takeProfit" || kind === "stopLoss" ? nextLevels(moment) : Number.POSITIVE_INFINITY,
    kind === "elapsed" ? nextHole(moment) : Number.POSITIVE_INFINITY,
    entry === undefined
      ? Number.POSITIVE_INFINITY
      : Math.max(nextSecondSince(entry, sourceSeconds), sourceSeconds < entry ? entry : soonest),
  );
}

export const LAYOUT_FONT = "Helvetica";
/** In font sizes. It is fixed, since designer and export may draw different faces, whose own line heights differ. */
export const LAYOUT_LINE_HEIGHT = 1.2;
const DEFAULT_FONT_SIZE = 0.05;

export interface LayoutTextLook {
  /** Fraction of the canvas height. */
  fontSize: number;
  color: RgbaColor;
  /** Fills a box that hugs the text. */
  background?: RgbaColor;
  bold: boolean;
  /** Which side of the text lies at `x`; it is centred on `y`, and neither wrapped nor cut by the element's box. */
  align: "left" | "center" | "right";
  /** Fractions of the canvas. */
  x: number;
  y: number;
}

export function layoutTextLook(element: LayoutElement): LayoutTextLook {
  const { rect, fontSize = 0, align = "center" } = element;
  const within = (value: number) => clamp(value, 0, 1);
  return {
    fontSize: Number.isFinite(fontSize) && fontSize > 0 ? fontSize : DEFAULT_FONT_SIZE,
    color: parseCssColor(element.color) ?? WHITE,
    background: parseCssColor(element.background),
    bold: element.bold === true,
    align,
    x: within(rect.x + rect.width * { left: 0, center: 0.5, right: 1 }[align]),
    y: within(rect.y + rect.height / 2),
  };
}
