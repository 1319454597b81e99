import type { Line } from "../picture/lines.ts";
import { alike, type Box, type Colour, contrast, middleOf } from "../picture/surface.ts";
import { findFaintTexts, type Phrase, shareGround } from "../text/phrases.ts";
import { findColumns, isOnStrip, sizeOf, stepOf, tagsBeside } from "./axisColumns.ts";
import { paneEdge, timeAxisTop } from "./axisEnds.ts";
import { MAX_LABELS, MIN_LABELS, type Page, priceReader, readScale, type Scale } from "./priceScale.ts";

/** How far a label, or a line, may stand from its price's true place, in heights of the labels' text. */
const PLAY = 0.17;
/** How far tags that crowd each other are pushed off their prices. */
const TAG_REACH = 3;

/** A price on a ground of its own; other tags may have pushed it off its place. */
export interface Tag {
  price: number;
  y: number;
  ground: Colour;
}

export interface PriceAxis extends Scale, Box {
  tags: Tag[];
  textHeight: number;
  /** From one label to the next. */
  step: number;
  /** How far a price that is told by its place may be off. */
  toleranceAt(y: number): number;
}

/** A page on which no symbol tells yet how prices are written. */
export type Texts = Omit<Page, "priceOf">;

/** Columns of numbers that rise evenly upwards: one for each chart, the rightmost first. */
export function readPriceAxes(page: Texts, symbol?: string): PriceAxis[] {
  const priceOf = priceReader(symbol);
  const axes = axesOn({ ...page, priceOf });
  if (axes.some(isClear)) return axes;
  // The edges of large labels are soft, and those of pale ones faint, so that only single digits may have been found.
  const faint = axesOn({ ...page, phrases: findFaintTexts(page.surface), priceOf });
  const textOf = (some: PriceAxis[]) => some.flatMap(({ ticks }) => ticks.map(({ text }) => text)).join("");
  return faint.some(isClear) || textOf(faint).length > textOf(axes).length ? faint : axes;
}

/** Whether it has a tag at its price, as a chart's own axis has, and not only tags. */
function isClear({ ticks, tags }: PriceAxis): boolean {
  const labels = ticks.filter((tick) => !tags.some((tag) => shareGround(tag, tick)));
  return tags.length > 0 && labels.length >= MIN_LABELS;
}

function axesOn(page: Page): PriceAxis[] {
  const { surface, phrases } = page;
  const axes: PriceAxis[] = [];
  const columns = findColumns(surface, phrases);
  for (const column of columns) {
    // Beside an axis, levels that are drawn onto the chart may have boxes, too.
    const isLikely = mayBeAnother(column, axes) && (axes.length === 0 || isOnStrip(surface, column));
    const axis = isLikely && readAxis(column, page);
    if (!axis) continue;
    axes.push(axis);
    // Charts above each other may have their labels in one column.
    const above = column.filter(({ bottom }) => bottom < axis.top);
    const below = column.filter(({ top }) => top > axis.bottom);
    columns.push(...[above, below].filter(({ length }) => length >= MIN_LABELS && length < column.length));
  }
  return axes.sort((a, b) => b.left - a.left);
}

/** Whether a column may be the axis of another chart. An indicator's pane above or below a chart is much lower. */
const mayBeAnother = (column: Phrase[], axes: PriceAxis[]): boolean => {
  const [first, last] = [column[0]!, column.at(-1)!];
  return axes.every(
    ({ left, right, top, bottom }) =>
      first.right < left ||
      first.left > right ||
      ((first.top > bottom || last.bottom < top) && last.bottom - first.top > (bottom - top) / 3),
  );
};

/** The axis of a row, whose text ends at `x`: the nearest to its right, among those that tag it if there are any. */
export function axisOfRow(axes: PriceAxis[], { x, line }: { x: number; line: Line }): PriceAxis | undefined {
  // A row may stand just beyond an end of its axis, where a label would begin to be cut off.
  const levelWithin = (play: number) =>
    axes.filter(({ top, bottom, step }) => line.y > top - step * play && line.y < bottom + step * play);
  const level = [0, 1].map(levelWithin).find(({ length }) => length > 0) ?? [];
  const tagging = level.filter((axis) => isTagged(axis, line.y, [line.colour]));
  const mayBeIts = tagging.length > 0 ? tagging : level;
  return mayBeIts.findLast(({ left }) => left >= x) ?? mayBeIts[0];
}

function readAxis(column: Phrase[], page: Page): PriceAxis | undefined {
  const { surface, phrases, reader, priceOf } = page;
  const textHeight = sizeOf(column);
  const play = Math.max(1.5, textHeight * PLAY);
  const scale = readScale(column, tagsBeside(column, phrases), page, play);
  if (!scale) return undefined;
  const { ticks } = scale;
  // The axis ends are looked for from the outermost labels, as tags do not stand at even steps.
  const labels = ticks.filter((tick) => shareGround(tick, column[0]!));
  const middles = (labels.length > 0 ? labels : ticks).map(({ middle }) => middle);
  const [top, bottom] = [Math.min(...middles), Math.max(...middles)];
  // The column may go on with the labels of a chart above or below.
  const isBetween = (phrase: Phrase) => phrase.bottom > top && phrase.top < bottom;
  const own = column.some(isBetween) ? column.filter(isBetween) : column;
  const step = stepOf(own);
  const strip = { ...own[0]!, left: Math.min(...own.map(({ left }) => left)) };
  const isNear = (price: number, y: number) => Math.abs(scale.yOf(price) - y) < textHeight * TAG_REACH;
  // Beyond the labels that were read, others may be cut short or lie under a tag.
  const inStrip = phrases.filter(({ left, right }) => left < strip.right && right > strip.left);
  const goesOnAt = (y: number) =>
    inStrip.some((phrase) => {
      const distance = Math.abs(middleOf(phrase) - y);
      if (distance > step / 2) return false;
      const price = priceOf(reader.read(surface, phrase));
      if (price === undefined) return distance < textHeight * 1.5;
      // The tag of a price between two labels counts, too, as it may cover the next label.
      return [price, Math.abs(price)].some((each) => isNear(each, middleOf(phrase)));
    });
  const edge = (from: number, direction: number) => {
    let steps = 1;
    const goesOn = () => [0, 1, 2].some((more) => goesOnAt(from + direction * (steps + more) * step));
    while (steps < MAX_LABELS && goesOn()) steps++;
    return paneEdge(surface, strip, from, from + direction * (steps * step + textHeight));
  };
  const end = edge(bottom, 1);
  const below = { ...strip, top: bottom, bottom: end + textHeight };
  const axis = {
    ...scale,
    ...strip,
    textHeight,
    step,
    top: edge(top, -1),
    bottom: Math.min(end, timeAxisTop(page, below, textHeight) ?? end),
    toleranceAt: (y: number) => scale.priceAt(y - play * 1.5) - scale.priceAt(y),
  };
  const tags = readTags(inStrip, axis, page);
  // All labels in a thin font may have been read without their last digits. The tags, which are easier to read, show it.
  const fuller = tags.filter(({ price, y }) => [10, 100, 1000].some((lost) => isNear(price / lost, y)));
  if (fuller.length > tags.length / 2) return undefined;
  return { ...axis, tags: tags.filter(({ price, y }) => isNear(price, y)) };
}

/** How many steps of the axis's last digit make up one point. */
export function stepsInOne({ ticks }: PriceAxis): number {
  const tick = ticks.find(({ price }) => price !== 0);
  return tick ? Math.round(Number(tick.text.replace(/\D/g, "")) / Math.abs(tick.price)) : 1;
}

/**
 * The price of a position's row: exactly, where the axis tags it, else as near as the place of its line tells. `rise` is
 * positive when the last price has risen above it, and negative when it has fallen.
 */
export function priceOfRow(
  lines: Line[],
  axis: PriceAxis,
  { line, inks = [], cells }: { line: Line; inks?: Colour[]; cells: (Phrase & { isFilled: boolean })[] },
  rise: number,
): { price: number; tolerance: number } | undefined {
  const estimate = axis.priceAt(line.y);
  const play = axis.toleranceAt(line.y);
  const middle = middleOf(cells[0]!);
  const colours = [line.colour, ...inks, ...cells.flatMap((cell) => (cell.isFilled ? cell.ground : []))];
  const tags = tagsNear(axis, line.y, colours);
  // An axis that is turned to fewer decimals rounds its prices, but not the places of their tags.
  const rounding = 0.5 / stepsInOne(axis);
  const isAtRow = ({ y }: { y: number }) => Math.abs(y - middle) < axis.textHeight * 0.25;
  const own = tags
    .filter((each) => Math.abs(each.price - estimate) <= play + (isAtRow(each) ? rounding : 0))
    .map(({ price }) => price);
  // A row that is pushed off its price together with its tag may have come to lie on another line.
  if (own.length === 0 && tags.some(isAtRow)) return undefined;

  // The last price may be close by, and its tag have the same colour.
  const [lowest, highest] = [Math.min(...own), Math.max(...own)];
  const isTold = own.length > 0 && (lowest === highest || rise !== 0);
  const digits = Math.min(12, Math.max(0, Math.ceil(-Math.log10(play)) + 1));
  const price = !isTold ? Number(estimate.toFixed(digits)) : rise > 0 ? lowest : highest;
  // Another line may be the row's own: the last price's is never far from a fresh entry.
  const isRival = ({ y }: Line) => Math.abs(y - middle) < axis.textHeight * 1.4 && Math.abs(y - line.y) > 2;
  const rivals = line.isSolid && isAtRow(line) ? [] : lines.filter(isRival);
  const doubts = rivals.map(({ y }) => Math.abs(axis.priceAt(y) - price));
  return { price, tolerance: Math.max(play, rounding, highest - lowest) + Math.max(0, ...doubts) };
}

function readTags(inStrip: Phrase[], axis: Box & { ground: Colour }, page: Page): Tag[] {
  const { surface, reader, priceOf } = page;
  return inStrip.flatMap((phrase) => {
    const { top, right, bottom } = phrase;
    // The edges of a tag that fits its text closely are found as a part of that text, which then seems to stand on the axis.
    const isFilled = surface.covered(right - 2, top + 1, bottom - 1, axis.ground, 24) === 1;
    const inside = isFilled ? surface.at(right - 2, top + 1) : phrase.ground;
    const ground = [phrase.ground, inside].find((each) => contrast(each, axis.ground) > 24);
    const y = middleOf(phrase);
    if (ground === undefined || y <= axis.top || y >= axis.bottom) return [];
    const price = priceOf(reader.read(surface, { ...phrase, ground }));
    return price === undefined ? [] : [{ price, y, ground }];
  });
}

/** Whether one of the tags, in one of these colours, belongs to what stands at `y`. */
export const isTagged = (axis: PriceAxis, y: number, colours: Colour[]): boolean =>
  tagsNear(axis, y, colours).some(({ price }) => Math.abs(price - axis.priceAt(y)) <= axis.toleranceAt(y));

/** The tags near `y` in one of these colours. */
const tagsNear = ({ tags, textHeight }: PriceAxis, y: number, colours: Colour[]): Tag[] =>
  tags
    .filter((tag) => Math.abs(tag.y - y) < textHeight * TAG_REACH)
    .filter(({ ground }) => colours.some((each) => alike(ground, each)));
