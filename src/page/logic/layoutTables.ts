/*
 * Holds the lookup tables that name, describe, place and size layout elements, and the functions
 * that read them. `LAYOUT_PALETTE` is built once at load from the kinds, their labels and their
 * descriptions. For a new element, `defaultRectFor` picks a box by aspect and then by kind, while
 * `defaultFontSizeFor` starts from one desktop table and converts it through `fontScaleBetween`.
 * Boxes are therefore written by hand for each aspect, but font sizes only once.
 */
import type { Rect } from "#model/geometry.ts";
import {
  LAYOUT_CANVAS,
  LAYOUT_ELEMENT_KINDS,
  type LayoutAspect,
  type LayoutElementKind,
} from "#model/layouts/layout.ts";
import { round4 } from "./layoutGeometry.ts";

/** What each kind of layout element is called, and where and how large a new one starts. */

export const LAYOUT_ASPECT_LABELS: Record<LayoutAspect, string> = {
  desktop: "Desktop 16:9",
  mobile: "Mobile 9:16",
  square: "Square 1:1",
};

/**
 * A kind without an entry here does not compile, so the palette can look up a label without a
 * fallback. The name may differ from the caption put on the canvas: `finalPnl` is "Final P&L" here
 * and "P&L" in `DEFAULT_ELEMENT_CAPTION`.
 */
export const LAYOUT_ELEMENT_LABELS: Record<LayoutElementKind, string> = {
  chart: "TradingView chart",
  webcam: "Webcam",
  symbol: "Symbol",
  side: "Side",
  quantity: "Quantity",
  unrealizedPnl: "Unrealized P&L",
  finalPnl: "Final P&L",
  takeProfit: "Take profit",
  stopLoss: "Stop loss",
  elapsed: "Elapsed",
  text: "Text",
};

/** What a new readout is labelled with, so that its figure says what it is. */
export const DEFAULT_ELEMENT_CAPTION: Partial<Record<LayoutElementKind, string>> = {
  unrealizedPnl: "Unrealized P&L",
  finalPnl: "P&L",
  takeProfit: "Take profit",
  stopLoss: "Stop loss",
  elapsed: "Elapsed",
};

/** Why a readout shows a dash for a trade. */
export const NEVER_READ: Partial<Record<LayoutElementKind, string>> = {
  finalPnl: "No P&L was read off the chart for this trade.",
  unrealizedPnl: "No P&L samples were recorded while this position was open.",
  takeProfit: "No take-profit was visible on the chart for this trade.",
  stopLoss: "No stop-loss was visible on the chart for this trade.",
};

export interface PaletteEntry {
  kind: LayoutElementKind;
  label: string;
  description: string;
}

/**
 * `undefined` has to be written out, so a new kind cannot be left out of the palette by oversight:
 * the compiler asks for an entry either way.
 */
const DESCRIPTIONS: Record<LayoutElementKind, string | undefined> = {
  chart: "The recorded chart window",
  webcam: "The camera recorded with the trade",
  symbol: "Ticker read off the chart",
  side: "Long or short",
  quantity: "Signed position size",
  // Stored layouts may hold it, but it is no longer offered.
  unrealizedPnl: undefined,
  finalPnl: "Last P&L before the position closed",
  takeProfit: "Take-profit level seen on the chart",
  stopLoss: "Stop-loss level seen on the chart",
  elapsed: "Time since entry, counting up",
  text: "Free text you type",
};

/** The kinds offered for adding. */
export const LAYOUT_PALETTE: readonly PaletteEntry[] = LAYOUT_ELEMENT_KINDS.flatMap((kind) => {
  const description = DESCRIPTIONS[kind];
  // An empty array adds nothing in `flatMap`, so a kind without a description drops out while the
  // others keep the order of `LAYOUT_ELEMENT_KINDS`.
  return description ? { kind, label: LAYOUT_ELEMENT_LABELS[kind], description } : [];
});

/** How a picture comes into a box of another shape. */
export const FIT_OPTIONS = [
  { value: "cover", label: "Cover — fill the box, crop the overflow" },
  { value: "contain", label: "Contain — fit the whole frame inside" },
] as const;

/**
 * Fractions of the canvas, from its top left corner. Width and height refer to different sides, so
 * equal numbers make a square only on a square canvas.
 */
type Box = readonly [x: number, y: number, width: number, height: number];

/**
 * `unrealizedPnl` and `finalPnl` share one box, here and in the other two tables, so a layout
 * holding both at their defaults has them on top of each other. The webcam's 0.18 by 0.32 is
 * square at 16:9, as 0.18 × 16 and 0.32 × 9 are both 2.88.
 */
const DESKTOP_RECTS: Record<LayoutElementKind, Box> = {
  chart: [0, 0, 1, 1],
  webcam: [0.77, 0.6, 0.18, 0.32],
  symbol: [0.04, 0.06, 0.26, 0.1],
  side: [0.04, 0.17, 0.13, 0.07],
  quantity: [0.18, 0.17, 0.16, 0.07],
  unrealizedPnl: [0.7, 0.06, 0.26, 0.14],
  finalPnl: [0.7, 0.06, 0.26, 0.14],
  takeProfit: [0.04, 0.74, 0.2, 0.09],
  stopLoss: [0.04, 0.84, 0.2, 0.09],
  elapsed: [0.45, 0.06, 0.11, 0.08],
  text: [0.3, 0.82, 0.4, 0.1],
};

/**
 * The chart is a band from 0.22 to 0.68 of the height, with the readouts above and below it. Only
 * `text`, from 0.63 to 0.69, reaches into the band.
 */
const MOBILE_RECTS: Record<LayoutElementKind, Box> = {
  chart: [0, 0.22, 1, 0.46],
  webcam: [0.62, 0.035, 0.33, 0.186],
  symbol: [0.06, 0.04, 0.5, 0.05],
  side: [0.06, 0.1, 0.2, 0.035],
  quantity: [0.28, 0.1, 0.26, 0.035],
  unrealizedPnl: [0.06, 0.71, 0.88, 0.09],
  finalPnl: [0.06, 0.71, 0.88, 0.09],
  takeProfit: [0.06, 0.83, 0.42, 0.05],
  stopLoss: [0.52, 0.83, 0.42, 0.05],
  elapsed: [0.06, 0.9, 0.42, 0.045],
  text: [0.06, 0.63, 0.88, 0.06],
};

/**
 * The bottom row holds three boxes 0.28 wide with gaps of 0.04: `elapsed` from 0.04, `takeProfit`
 * from 0.36 and `stopLoss` from 0.68 to 0.96. Widening one means moving the others.
 */
const SQUARE_RECTS: Record<LayoutElementKind, Box> = {
  chart: [0, 0, 1, 1],
  webcam: [0.72, 0.045, 0.23, 0.23],
  symbol: [0.04, 0.05, 0.4, 0.07],
  side: [0.04, 0.135, 0.16, 0.05],
  quantity: [0.21, 0.135, 0.2, 0.05],
  unrealizedPnl: [0.04, 0.79, 0.92, 0.1],
  finalPnl: [0.04, 0.79, 0.92, 0.1],
  takeProfit: [0.36, 0.905, 0.28, 0.045],
  stopLoss: [0.68, 0.905, 0.28, 0.045],
  elapsed: [0.04, 0.905, 0.28, 0.045],
  text: [0.15, 0.68, 0.7, 0.07],
};

const RECTS_BY_ASPECT: Record<LayoutAspect, Record<LayoutElementKind, Box>> = {
  desktop: DESKTOP_RECTS,
  mobile: MOBILE_RECTS,
  square: SQUARE_RECTS,
};

/**
 * Builds a new object on each call, so a caller may change the result without touching the tables.
 */
export function defaultRectFor(kind: LayoutElementKind, aspect: LayoutAspect): Rect {
  const [x, y, width, height] = RECTS_BY_ASPECT[aspect][kind];
  return { x, y, width, height };
}

/** Fractions of the desktop canvas's height. */
const DESKTOP_FONT: Partial<Record<LayoutElementKind, number>> = {
  symbol: 0.075,
  side: 0.045,
  quantity: 0.045,
  unrealizedPnl: 0.085,
  finalPnl: 0.085,
  takeProfit: 0.042,
  stopLoss: 0.042,
  elapsed: 0.05,
  text: 0.055,
};

export function defaultFontSizeFor(kind: LayoutElementKind, aspect: LayoutAspect): number | undefined {
  const size = DESKTOP_FONT[kind];
  // The chart and the webcam have no font size and stay `undefined`. Desktop sizes are returned as
  // they stand in the table, without rounding.
  if (size === undefined || aspect === "desktop") return size;
  return round4(size * fontScaleBetween("desktop", aspect));
}

/** Keeps a text's size relative to the canvas width, although font sizes are fractions of its height. */
export function fontScaleBetween(from: LayoutAspect, to: LayoutAspect): number {
  const source = LAYOUT_CANVAS[from];
  const target = LAYOUT_CANVAS[to];
  // The pixel width is size × height, so its share of the width stays equal when the size is
  // multiplied by the ratio of the two aspects. From 16:9 to 1:1 that is 9/16, and a symbol's
  // 0.075 becomes 0.0422 after rounding.
  return (target.width / source.width) * (source.height / target.height);
}
