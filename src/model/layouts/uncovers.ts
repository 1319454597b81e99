import { isWholeFrame } from "../exporting/exportCanvas.ts";
import { commonRect, FULL_SOURCE, isWithin } from "../geometry.ts";
import type { ClipLayout, LayoutElement } from "./layout.ts";

/** Whether a clip that leaves its own layout for this one may show what that crops away, or lays a box over. */
export function uncovers({ id, elements }: ClipLayout, own: ClipLayout): boolean {
  if (id === own.id) return false;
  const shown = elements.filter(isChart);
  return own.elements
    .filter(isChart)
    .some(
      (chart) =>
        isCovered(chart, own) ||
        shown.some(({ crop = FULL_SOURCE }) => !isWithin(crop, chart.crop ?? FULL_SOURCE)),
    );
}

/** Whether the layout crops a part of the chart away, or lays a box over it. */
export const hidesOfChart = (layout: ClipLayout): boolean =>
  layout.elements
    .filter(isChart)
    .some((chart) => isCovered(chart, layout) || !isWholeFrame(chart.crop ?? FULL_SOURCE));

const isChart = ({ kind, hidden }: LayoutElement): boolean => kind === "chart" && !hidden;

const isCovered = (chart: LayoutElement, { elements }: ClipLayout): boolean =>
  elements.some((element) => covers(element, chart));

const covers = ({ background, hidden, rect, z }: LayoutElement, chart: LayoutElement): boolean =>
  background !== undefined && !hidden && z > chart.z && commonRect(rect, chart.rect) !== undefined;
