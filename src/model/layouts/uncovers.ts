import { commonRect, FULL_SOURCE, type Rect, rectsMatch } from "../geometry.ts";
import type { ClipLayout, LayoutElement } from "./layout.ts";

const SAME_PLACE = 1e-6;

/** Whether a clip that leaves its own layout for this one may show what that crops away, or lays a box over. */
export function uncovers({ id, elements }: ClipLayout, own: ClipLayout): boolean {
  if (id === own.id) return false;
  const shown = elements.filter(isChart);
  return own.elements
    .filter(isChart)
    .some(
      (chart) =>
        own.elements.some((element) => covers(element, chart)) ||
        shown.some(({ crop = FULL_SOURCE }) => !isWithin(crop, chart.crop ?? FULL_SOURCE)),
    );
}

const isChart = ({ kind, hidden }: LayoutElement): boolean => kind === "chart" && !hidden;

const covers = ({ background, hidden, rect, z }: LayoutElement, chart: LayoutElement): boolean =>
  background !== undefined && !hidden && z > chart.z && commonRect(rect, chart.rect) !== undefined;

function isWithin(part: Rect, whole: Rect): boolean {
  const common = commonRect(part, whole);
  return common !== undefined && rectsMatch(common, part, SAME_PLACE);
}
