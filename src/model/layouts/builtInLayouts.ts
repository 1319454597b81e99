import type { ClipLayout, LayoutAspect, LayoutElement, LayoutElementKind } from "./layout.ts";

/** The starter layouts: the chart fills the canvas, everything else floats on it, the camera in a circle. */

const BUILT_IN_TIMESTAMP = "2026-01-01T00:00:00.000Z";
export const DEFAULT_LAYOUT_BACKGROUND = "#0a0b0d";

const LIGHT = "#f5f7fa";
const MUTED = "#9aa4b2";
const SOFT = "#c8d1dc";

type Box = [x: number, y: number, width: number, height: number];
type Style = Pick<LayoutElement, "fontSize" | "bold" | "color" | "align" | "label">;

const toRect = ([x, y, width, height]: Box) => ({ x, y, width, height });

function readout(kind: LayoutElementKind, box: Box, style: Style): LayoutElement {
  const id = kind.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  return { id, kind, rect: toRect(box), z: 30, ...style };
}

function overlayLayout(
  id: string,
  name: string,
  aspect: LayoutAspect,
  camera: Box,
  readouts: LayoutElement[],
): ClipLayout {
  return {
    id,
    name,
    aspect,
    background: DEFAULT_LAYOUT_BACKGROUND,
    elements: [
      { id: "chart", kind: "chart", rect: toRect([0, 0, 1, 1]), z: 0, fit: "cover" },
      { id: "webcam", kind: "webcam", rect: toRect(camera), z: 40, fit: "cover", cornerRadius: 0.5 },
      ...readouts,
    ],
    createdAt: BUILT_IN_TIMESTAMP,
    updatedAt: BUILT_IN_TIMESTAMP,
  };
}

// biome-ignore format: one read-out a line
export const BUILT_IN_LAYOUTS: readonly ClipLayout[] = [
  overlayLayout("builtin-desktop-chart-focus", "Chart focus", "desktop", [0.026, 0.618, 0.2, 0.3556], [
    readout("symbol", [0.026, 0.046, 0.36, 0.062], { fontSize: 0.05, bold: true, color: LIGHT, align: "left" }),
    readout("side", [0.026, 0.115, 0.18, 0.042], { fontSize: 0.03, color: MUTED, align: "left" }),
    readout("quantity", [0.206, 0.115, 0.18, 0.042], { fontSize: 0.03, color: MUTED, align: "left" }),
    readout("unrealizedPnl", [0.62, 0.046, 0.354, 0.1], { fontSize: 0.083, bold: true, align: "right" }),
    readout("elapsed", [0.62, 0.152, 0.354, 0.042], { fontSize: 0.03, color: MUTED, align: "right" }),
    readout("takeProfit", [0.62, 0.206, 0.17, 0.038], { fontSize: 0.026, color: MUTED, align: "right", label: "TP" }),
    readout("stopLoss", [0.804, 0.206, 0.17, 0.038], { fontSize: 0.026, color: MUTED, align: "right", label: "SL" }),
  ]),
  overlayLayout("builtin-mobile-vertical", "Vertical trade", "mobile", [0.055, 0.045, 0.33, 0.1856], [
    readout("symbol", [0.06, 0.79, 0.88, 0.05], { fontSize: 0.038, bold: true, color: LIGHT, align: "center" }),
    readout("side", [0.06, 0.846, 0.42, 0.032], { fontSize: 0.024, color: SOFT, align: "left" }),
    readout("quantity", [0.52, 0.846, 0.42, 0.032], { fontSize: 0.024, color: SOFT, align: "right" }),
    readout("unrealizedPnl", [0.06, 0.888, 0.88, 0.066], { fontSize: 0.055, bold: true, align: "center" }),
    readout("elapsed", [0.06, 0.957, 0.4, 0.028], { fontSize: 0.021, color: SOFT, align: "left" }),
    readout("takeProfit", [0.46, 0.957, 0.24, 0.028], { fontSize: 0.021, color: SOFT, align: "center", label: "TP" }),
    readout("stopLoss", [0.72, 0.957, 0.22, 0.028], { fontSize: 0.021, color: SOFT, align: "right", label: "SL" }),
  ]),
  overlayLayout("builtin-square-post", "Square post", "square", [0.045, 0.045, 0.22, 0.22], [
    readout("symbol", [0.06, 0.706, 0.88, 0.066], { fontSize: 0.06, bold: true, color: LIGHT, align: "center" }),
    readout("side", [0.06, 0.782, 0.4, 0.042], { fontSize: 0.038, color: SOFT, align: "left" }),
    readout("quantity", [0.54, 0.782, 0.4, 0.042], { fontSize: 0.038, color: SOFT, align: "right" }),
    readout("unrealizedPnl", [0.06, 0.834, 0.88, 0.092], { fontSize: 0.088, bold: true, align: "center" }),
    readout("elapsed", [0.06, 0.934, 0.28, 0.038], { fontSize: 0.033, color: SOFT, align: "left" }),
    readout("takeProfit", [0.36, 0.934, 0.28, 0.038], { fontSize: 0.033, color: SOFT, align: "center", label: "TP" }),
    readout("stopLoss", [0.66, 0.934, 0.28, 0.038], { fontSize: 0.033, color: SOFT, align: "right", label: "SL" }),
  ]),
];

/** The version of the layouts file that first held each starter; older files receive it when they are read. */
export const BUILT_IN_SINCE_SCHEMA: Readonly<Record<string, number>> = {
  "builtin-desktop-chart-focus": 1,
  "builtin-mobile-vertical": 1,
  "builtin-square-post": 2,
};

export const builtInLayouts = (): ClipLayout[] => JSON.parse(JSON.stringify(BUILT_IN_LAYOUTS));
