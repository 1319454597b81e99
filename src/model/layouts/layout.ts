import { z } from "zod";
import { boundedRectSchema, type Fit, type Size, sizeSchema } from "../geometry.ts";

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

const shortText = z.string().max(64);

/**
 * Everything that a layout holds, within the bounds of a cloud export. `sanitiseLayout` reads what is stored, and repairs
 * where these refuse.
 */
export const layoutElementSchema = z.strictObject({
  id: z.string().max(100),
  kind: z.enum(LAYOUT_ELEMENT_KINDS),
  /** Fractions of the canvas. */
  rect: boundedRectSchema,
  /** Lower values are drawn first. */
  z: z.number().min(-10_000).max(10_000),
  hidden: z.boolean().optional(),
  /**
   * The part of the chart's or camera's picture that is shown. Of a chart it notes the size in points that it was set in:
   * what it leaves out there, such as a panel with the balance, it leaves out in windows of other sizes, too.
   */
  crop: boundedRectSchema.extend({ framedIn: sizeSchema.optional() }).optional(),
  fit: z.enum(["cover", "contain"]).optional(),
  /** Fraction of the box's shorter side; 0.5 draws an ellipse. */
  cornerRadius: z.number().min(0).max(0.5).optional(),
  label: z.string().optional(),
  text: z.string().optional(),
  /** Fraction of the canvas height. */
  fontSize: z.number().min(0.005).max(0.5).optional(),
  color: shortText.optional(),
  background: shortText.optional(),
  align: z.enum(["left", "center", "right"]).optional(),
  bold: z.boolean().optional(),
});
export type LayoutElement = z.infer<typeof layoutElementSchema>;

/** A chart that is cut keeps its right edge: the current bar, the position's label and the price axis. */
export const fitOf = ({ kind, fit = "cover" }: Pick<LayoutElement, "kind" | "fit">): Fit =>
  kind === "chart" && fit === "cover" ? "fill-right" : fit;

export const layoutSchema = z.strictObject({
  id: z.string().max(100),
  name: z.string().max(200),
  aspect: z.enum(LAYOUT_ASPECTS),
  background: shortText,
  elements: z.array(layoutElementSchema).max(64),
  createdAt: shortText,
  updatedAt: shortText,
});
export type ClipLayout = z.infer<typeof layoutSchema>;
