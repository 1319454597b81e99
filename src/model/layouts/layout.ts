import type { Rect, Size } from "../geometry.ts";

/** A user's design for exported clips of one shape, as it is stored. */

export const LAYOUT_CANVAS = {
  desktop: { width: 1920, height: 1080 },
  mobile: { width: 1080, height: 1920 },
  square: { width: 1080, height: 1080 },
} as const satisfies Record<string, Size>;
export type LayoutAspect = keyof typeof LAYOUT_CANVAS;
export const LAYOUT_ASPECTS = Object.keys(LAYOUT_CANVAS) as LayoutAspect[];

export const LAYOUT_ELEMENT_KINDS = [
  "chart",
  "webcam",
  "symbol",
  "side",
  "quantity",
  "unrealizedPnl",
  "finalPnl",
  "takeProfit",
  "stopLoss",
  "elapsed",
  "text",
] as const;
export type LayoutElementKind = (typeof LAYOUT_ELEMENT_KINDS)[number];

/** Every other kind is a text. */
export const isMediaKind = (kind: LayoutElementKind): kind is "chart" | "webcam" =>
  kind === "chart" || kind === "webcam";

export interface LayoutElement {
  id: string;
  kind: LayoutElementKind;
  /** Fractions of the canvas. */
  rect: Rect;
  /** Lower values are drawn first. */
  z: number;
  hidden?: true;
  /** The part of the chart's or camera's picture that is shown. */
  crop?: Rect;
  fit?: "cover" | "contain";
  /** Fraction of the box's shorter side; 0.5 draws an ellipse. */
  cornerRadius?: number;
  label?: string;
  text?: string;
  /** Fraction of the canvas height. */
  fontSize?: number;
  color?: string;
  background?: string;
  align?: "left" | "center" | "right";
  bold?: true;
}

export interface ClipLayout {
  id: string;
  name: string;
  aspect: LayoutAspect;
  background: string;
  elements: LayoutElement[];
  createdAt: string;
  updatedAt: string;
}
