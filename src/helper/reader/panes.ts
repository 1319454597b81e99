import type { Line } from "./lines.ts";
import type { PriceAxis } from "./priceAxis.ts";
import { type Box, contrast, type Surface } from "./surface.ts";

/** In heights of the text. */
const AXIS_MARGIN = 3;
const BORDER_LENGTH = 16;

/** The part of the picture that a line's row may stand in. Nothing for a line outside the chart. */
export type PaneOf = (line: Line) => Box | undefined;

/** A list of quotes beside the chart, a table below it and a neighbouring chart have rows level with its lines. */
export function panesAround(surface: Surface, size: number, axis?: PriceAxis): PaneOf {
  if (!axis)
    return ({ y, left, length }) => {
      const band = { top: y - (BORDER_LENGTH / 2) * size, bottom: y + (BORDER_LENGTH / 2) * size };
      return {
        left: borderBetween(surface, left - 1, 0, band) ?? 0,
        right: borderBetween(surface, left + length, surface.width, band) ?? surface.width,
        top: 0,
        bottom: surface.height,
      };
    };

  const middles = axis.ticks.map(({ middle }) => middle);
  const labelled = { top: Math.min(...middles), bottom: Math.max(...middles) };
  const margin = size * AXIS_MARGIN;
  const { top, bottom } = axis;
  const before = {
    left: borderBetween(surface, axis.left - margin, 0, labelled) ?? 0,
    right: axis.left,
    top,
    bottom,
  };
  const behind = {
    left: axis.right,
    right: borderBetween(surface, axis.right + margin, surface.width, labelled) ?? surface.width,
    top,
    bottom,
  };
  return ({ y, left, length }) => {
    const middle = left + length / 2;
    return [before, behind].find(
      (pane) => middle > pane.left && middle < pane.right && y > pane.top && y < pane.bottom,
    );
  };
}

/** The first column on the way that nothing crosses. */
function borderBetween(
  surface: Surface,
  from: number,
  to: number,
  height: Pick<Box, "top" | "bottom">,
): number | undefined {
  const step = Math.sign(to - from);
  for (let x = Math.round(from); (to - x) * step > 0; x += step) if (isBorder(surface, x, height)) return x;
  return undefined;
}

function isBorder(surface: Surface, x: number, { top, bottom }: Pick<Box, "top" | "bottom">): boolean {
  for (let y = Math.max(0, Math.round(top)); y < Math.min(surface.height - 1, bottom); y++) {
    const colour = surface.at(x, y);
    const standsOut = [x - 1, x + 1].some((beside) => contrast(colour, surface.at(beside, y)) > 4);
    // Where the lines of a table end at it, a soft border is a little paler.
    if (!standsOut || contrast(colour, surface.at(x, y + 1)) > 24) return false;
  }
  return true;
}
