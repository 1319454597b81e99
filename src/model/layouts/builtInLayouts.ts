import { rectsMatch, type WebcamPlacement } from "../geometry.ts";
import { asOldestDesign, hasDesignOf } from "./designAge.ts";
import type { ClipLayout, LayoutAspect, LayoutElement, LayoutElementKind } from "./layout.ts";

/**
 * The starter layouts: a dark panel beside or above the chart tells the trade, and has the camera in a circle. So it can
 * be read whatever colours the chart has, and nothing lies over a position's label or the last bars.
 */

const BUILT_IN_TIMESTAMP = "2026-01-01T00:00:00.000Z";
export const DEFAULT_LAYOUT_BACKGROUND = "#0a0b0d";

const LIGHT = "#f5f7fa";
const SOFT = "#c8d1dc";
/** Dark on light, so that the trade's direction is seen first. */
const BADGE = { bold: true, color: DEFAULT_LAYOUT_BACKGROUND, background: LIGHT };
/** Goes on with the panel under a text that is too long for it. */
const PANEL = { background: DEFAULT_LAYOUT_BACKGROUND };

type Box = [x: number, y: number, width: number, height: number];
type Style = Pick<LayoutElement, "fontSize" | "bold" | "color" | "background" | "align" | "label">;

const toRect = ([x, y, width, height]: Box) => ({ x, y, width, height });

function readout(kind: LayoutElementKind, box: Box, style: Style): LayoutElement {
  const id = kind.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  return { id, kind, rect: toRect(box), z: 30, align: "left", ...style };
}

function panelLayout(
  id: string,
  name: string,
  aspect: LayoutAspect,
  { chart, camera }: { chart: Box; camera: Box },
  readouts: LayoutElement[],
): ClipLayout {
  return {
    id,
    name,
    aspect,
    background: DEFAULT_LAYOUT_BACKGROUND,
    elements: [
      { id: "chart", kind: "chart", rect: toRect(chart), z: 0, fit: "cover" },
      { id: "webcam", kind: "webcam", rect: toRect(camera), z: 40, fit: "cover", cornerRadius: 0.5 },
      ...readouts,
    ],
    createdAt: BUILT_IN_TIMESTAMP,
    updatedAt: BUILT_IN_TIMESTAMP,
  };
}

// biome-ignore format: one read-out a line
export const BUILT_IN_LAYOUTS: readonly ClipLayout[] = [
  panelLayout("builtin-desktop-chart-focus", "Chart focus", "desktop", {
    chart: [0.2625, 0, 0.7375, 1],
    camera: [0.025, 0.375, 0.18, 0.32],
  }, [
    readout("symbol", [0.025, 0.045, 0.2125, 0.076], { fontSize: 0.062, bold: true, color: LIGHT, ...PANEL }),
    readout("side", [0.0315, 0.149, 0.0925, 0.056], { fontSize: 0.046, ...BADGE }),
    readout("quantity", [0.143, 0.149, 0.0945, 0.056], { fontSize: 0.046, color: LIGHT, ...PANEL }),
    readout("unrealizedPnl", [0.025, 0.235, 0.2125, 0.088], { fontSize: 0.07, bold: true, color: LIGHT, ...PANEL }),
    readout("takeProfit", [0.025, 0.757, 0.2125, 0.056], { fontSize: 0.046, color: SOFT, label: "TP", ...PANEL }),
    readout("stopLoss", [0.025, 0.827, 0.2125, 0.056], { fontSize: 0.046, color: SOFT, label: "SL", ...PANEL }),
    readout("elapsed", [0.025, 0.897, 0.2125, 0.056], { fontSize: 0.046, color: SOFT, ...PANEL }),
  ]),
  panelLayout("builtin-mobile-vertical", "Vertical trade", "mobile", {
    chart: [0, 0.275, 1, 0.725],
    camera: [0.67, 0.06, 0.27, 0.1519],
  }, [
    readout("symbol", [0.06, 0.058, 0.58, 0.042], { fontSize: 0.034, bold: true, color: LIGHT }),
    readout("side", [0.071, 0.115, 0.19, 0.03], { fontSize: 0.024, ...BADGE }),
    readout("quantity", [0.262, 0.115, 0.378, 0.03], { fontSize: 0.024, color: LIGHT }),
    readout("unrealizedPnl", [0.06, 0.157, 0.58, 0.062], { fontSize: 0.052, bold: true, color: LIGHT }),
    readout("takeProfit", [0.06, 0.2295, 0.3, 0.026], { fontSize: 0.021, color: SOFT, label: "TP" }),
    readout("stopLoss", [0.385, 0.2295, 0.33, 0.026], { fontSize: 0.021, color: SOFT, label: "SL" }),
    readout("elapsed", [0.74, 0.2295, 0.2, 0.026], { fontSize: 0.021, color: SOFT, align: "right" }),
  ]),
  panelLayout("builtin-square-post", "Square post", "square", {
    chart: [0, 0.35, 1, 0.65],
    camera: [0.72, 0.045, 0.22, 0.22],
  }, [
    readout("symbol", [0.06, 0.036, 0.62, 0.066], { fontSize: 0.054, bold: true, color: LIGHT }),
    readout("side", [0.07, 0.123, 0.16, 0.046], { fontSize: 0.038, ...BADGE }),
    readout("quantity", [0.242, 0.123, 0.438, 0.046], { fontSize: 0.038, color: LIGHT }),
    readout("unrealizedPnl", [0.06, 0.184, 0.62, 0.096], { fontSize: 0.08, bold: true, color: LIGHT }),
    readout("takeProfit", [0.06, 0.288, 0.3, 0.042], { fontSize: 0.034, color: SOFT, label: "TP" }),
    readout("stopLoss", [0.385, 0.288, 0.33, 0.042], { fontSize: 0.034, color: SOFT, label: "SL" }),
    readout("elapsed", [0.74, 0.288, 0.2, 0.042], { fontSize: 0.034, color: SOFT, align: "right" }),
  ]),
];

/** The version of the layouts file that first held each starter; older files receive it when they are read. */
export const BUILT_IN_SINCE_SCHEMA: Readonly<Record<string, number>> = {
  "builtin-desktop-chart-focus": 1,
  "builtin-mobile-vertical": 1,
  "builtin-square-post": 2,
};

export const isStarter = ({ id }: Pick<ClipLayout, "id">): boolean => id in BUILT_IN_SINCE_SCHEMA;

/** The starter as this version draws it, if nobody has redesigned it. */
function untouched(layout: ClipLayout): ClipLayout | undefined {
  const starter = BUILT_IN_LAYOUTS.find(({ id }) => id === layout.id);
  return starter && hasDesignOf(starter.updatedAt, layout)
    ? { ...starter, name: layout.name, updatedAt: layout.updatedAt }
    : undefined;
}

/** A starter that nobody has redesigned gets the design of this version, and keeps its name. */
export const withStarterDesign = (layout: ClipLayout): ClipLayout => untouched(layout) ?? layout;

/** The starter with which an account begins that is new to this computer. */
export const asBeginning = (layout: ClipLayout): ClipLayout => untouched(layout) ?? asOldestDesign(layout);

export const builtInLayouts = (): ClipLayout[] => JSON.parse(JSON.stringify(BUILT_IN_LAYOUTS));

/** Where the starters had the camera up to schema 4 of the library. */
const EARLIER_CAMERAS: Readonly<Record<string, Box>> = {
  "builtin-desktop-chart-focus": [0.026, 0.618, 0.2, 0.3556],
  "builtin-mobile-vertical": [0.055, 0.045, 0.33, 0.1856],
  "builtin-square-post": [0.045, 0.045, 0.22, 0.22],
};

/** An edit that changed only the camera's look noted the starter's own place for it, and follows when that moves. */
export function withStarterCamera(
  placement: WebcamPlacement,
  layout: Partial<ClipLayout> | undefined,
): WebcamPlacement {
  const earlier = EARLIER_CAMERAS[layout?.id ?? ""];
  const own = layout?.elements?.find(({ kind }) => kind === "webcam");
  const isOwnPlace = earlier && rectsMatch(placement.frame, toRect(earlier), 0.001);
  return own && isOwnPlace ? { ...placement, frame: own.rect } : placement;
}
