import { type Line, rowsAround } from "../picture/lines.ts";
import { alike, type Box, contrast, type Surface, widthOf } from "../picture/surface.ts";
import type { PriceAxis } from "./priceAxis.ts";

/** In heights of the text. */
const MARGIN = 3;
const BORDER_REACH = 8;
/** In points of the screen. */
const USUAL_TEXT_HEIGHT = 12;

export const textHeightBy = ({ scale }: Surface, axis?: PriceAxis): number =>
  Math.round(axis?.textHeight ?? USUAL_TEXT_HEIGHT * scale);

export type Pane = Pick<Box, "left" | "right">;

/** A chart and its price axis, from border to border. */
export interface Panes extends Pane {
  /** How far to both sides of a line its row may stand. Nothing for a line outside the chart. */
  of(line: Line): Pane | undefined;
}

/**
 * Finds the chart's borders. A list of quotes beside it, a table below it and a neighbouring chart have rows level with
 * its lines, and must not be taken for its own. Two charts may have no border between them, so `room` ends at the axis
 * of the next one.
 */
export function panesAround(
  surface: Surface,
  axis?: PriceAxis,
  room: Pane = { left: 0, right: surface.width },
): Panes {
  const size = textHeightBy(surface, axis);
  const margin = size * MARGIN;
  // The line itself may run over the border, and its tag touch it.
  const besideLine = ({ y }: Line): Band[] => [
    { top: y - size * BORDER_REACH, bottom: y - size },
    { top: y + size, bottom: y + size * BORDER_REACH },
  ];
  if (!axis)
    return {
      left: 0,
      right: surface.width,
      of: (line) => {
        // A stroke of a text beside the line may have passed for its end.
        const [left, right] = [line.left + margin, line.left + line.length - margin];
        return {
          left: borderBetween(surface, left, 0, besideLine(line)) ?? 0,
          right: borderBetween(surface, right, surface.width, besideLine(line)) ?? surface.width,
        };
      },
    };

  // The axis has room for wider labels than it shows, up to a border between it and the chart.
  const reach = Math.max(margin, widthOf(axis) * 1.5);
  const side = sideOfChart(surface, axis);
  const before = side > 0 ? axis.left : Math.max(room.left, axis.left - reach);
  const behind = side < 0 ? axis.right : Math.min(room.right, axis.right + reach);
  // A candle may be nearly as high, but not as high as the chart.
  const labelled = { top: axis.top + size, bottom: axis.bottom - size, hiddenShare: 0.05 };
  const left = borderBetween(surface, before, room.left, [labelled]) ?? room.left;
  const right = borderBetween(surface, behind, room.right, [labelled]) ?? room.right;
  const of = (line: Line) => {
    // The line may run on through the chart beside this one.
    const middle = (Math.max(line.left, left) + Math.min(line.left + line.length, right)) / 2;
    if (line.y <= axis.top || line.y >= axis.bottom) return undefined;
    if (middle > left && middle < axis.left)
      return { left, right: borderBetween(surface, axis.left, before, besideLine(line)) ?? axis.left };
    if (middle > axis.right && middle < right)
      return { left: borderBetween(surface, axis.right, behind, besideLine(line)) ?? axis.right, right };
    return undefined;
  };
  return { left, right, of };
}

/** How far from the axis its lines are looked for, in pixels: a grid's, and those of its tags. */
const [NEAR, FAR] = [20, 220];

/** On which side of its axis a chart is: -1 for the left, 1 for the right, 0 where no level line tells. */
function sideOfChart(surface: Surface, { left, right, ticks, tags }: PriceAxis): number {
  const heights = [...ticks.map(({ middle }) => middle), ...tags.map(({ y }) => y)];
  const rows = heights.flatMap((height) => rowsAround(height, 3));
  const hasLines = (start: number, direction: number) => {
    const columns = Array.from({ length: FAR - NEAR }, (_, step) => start + (NEAR + step) * direction);
    return rows.some((y) => columns.filter((x) => isLineAt(surface, x, y)).length > columns.length / 2);
  };
  return Number(hasLines(right, 1)) - Number(hasLines(left, -1));
}

interface Band extends Pick<Box, "top" | "bottom"> {
  /** The share of a border that may be hidden, as grid lines of its own colour end at it. */
  hiddenShare?: number;
}

/** The first column on the way that nothing crosses. */
function borderBetween(surface: Surface, from: number, to: number, bands: Band[]): number | undefined {
  const step = Math.sign(to - from);
  const isBorder = (x: number, band: Band) =>
    isUnbroken(surface, x, band) && !isCrossed(surface, x, band) && !isOfGrid(surface, x, band);
  for (let x = Math.round(from); (to - x) * step > 0; x += step)
    if (bands.some((band) => isBorder(x, band))) return x;
  return undefined;
}

/** Whether the column is a grid line: others of its colour stand beside it at even distances. */
function isOfGrid(surface: Surface, x: number, { top, bottom }: Band): boolean {
  const rows = Array.from({ length: 16 }, (_, at) => Math.round(top + ((bottom - top) * (at + 0.5)) / 16));
  const ground = surface.at(x - 5, rows[0]!);
  const colour = [x - 1, x, x + 1].map((each) => surface.at(each, rows[0]!)).find((each) => each !== ground);
  // Lines that fall between two columns of pixels are paler, and not all mixed alike.
  const play = Math.max(3, contrast(colour ?? 0, ground) / 2);
  const isColour = (column: number, y: number) => contrast(surface.at(column, y), colour ?? 0) < play;
  const isLine = (column: number) =>
    rows.filter((y) => isColour(column, y) && !isColour(column - 4, y)).length > 9;
  const steps: number[] = [];
  for (let column = 4; column < surface.width; column++)
    if (Math.abs(column - x) > 8 && isLine(column)) steps.push(column - x);
  // Months are not equally long. A border has another ground on its other side.
  const unevenness = contrast(ground, surface.at(x + 5, rows[0]!)) < 3 ? 0.1 : 0;
  const isEven = (a: number, b: number) => Math.abs(a - b) <= Math.max(2, Math.abs(a) * unevenness);
  return steps.some(
    (step) =>
      Math.abs(step) < surface.width / 5 &&
      steps.some((other) => isEven(2 * step, other) || isEven(-step, other)),
  );
}

/** Whether a thin level line runs there. */
function isLineAt(surface: Surface, x: number, y: number): boolean {
  const [above, below] = [surface.at(x, y - 4), surface.at(x, y + 4)];
  return x >= 0 && x < surface.width && contrast(above, below) < 4 && contrast(surface.at(x, y), above) > 4;
}

/** Whether level lines go on beyond the column, as behind a crosshair or a line of the grid. At a border they end. */
function isCrossed(surface: Surface, x: number, { top, bottom }: Band): boolean {
  let [ending, crossing] = [0, 0];
  for (let y = Math.max(0, Math.round(top)); y < Math.min(surface.height - 1, bottom); y++) {
    const [left, right] = [isLineAt(surface, x - 4, y), isLineAt(surface, x + 4, y)];
    if (left && right && alike(surface.at(x - 4, y), surface.at(x + 4, y))) crossing++;
    else if (left || right) ending++;
  }
  return crossing > ending;
}

function isUnbroken(surface: Surface, x: number, band: Band): boolean {
  const [top, bottom] = [Math.max(0, Math.round(band.top)), Math.min(surface.height - 1, band.bottom)];
  let hidden = (bottom - top) * (band.hiddenShare ?? 0);
  for (let y = top; y < bottom; y++) {
    const colour = surface.at(x, y);
    const standsOut =
      contrast(colour, surface.at(x - 1, y)) > 4 || contrast(colour, surface.at(x + 1, y)) > 4;
    // Where the lines of a table end at it, a soft border is a little paler.
    if ((!standsOut && --hidden < 0) || contrast(colour, surface.at(x, y + 1)) > 24) return false;
  }
  return true;
}
