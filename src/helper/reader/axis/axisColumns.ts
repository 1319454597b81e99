import { contrast, heightOf, median, middleOf, type Surface, widthOf } from "../picture/surface.ts";
import { type Phrase, shareGround } from "../text/phrases.ts";
import { MIN_LABELS, SURE_LABELS } from "./priceScale.ts";

/** In heights of the text. The labels of an axis stand further apart, and further from other texts beside them. */
const [ROW_HEIGHT, CELL_DISTANCE, PART_DISTANCE] = [2.8, 14, 2.5];

/** The columns that may be the labels of an axis, the highest first. Only reading them tells whether they are. */
export const findColumns = (surface: Surface, phrases: Phrase[]): Phrase[][] =>
  columnsOf(phrases)
    .filter(
      (column) =>
        column.length >= MIN_LABELS || column.length + tagsBeside(column, phrases).length >= SURE_LABELS,
    )
    .filter((column) => (isOnStrip(surface, column) || isEven(column)) && !isOfTable(column, phrases))
    .sort((a, b) => reachOf(b) - reachOf(a));

/** Phrases of one size, one below the other, flush on one side; top first. */
function columnsOf(phrases: Phrase[]): Phrase[][] {
  const columns: Phrase[][] = [];
  for (const phrase of phrases.toSorted((a, b) => a.top - b.top)) {
    const size = heightOf(phrase);
    if (widthOf(phrase) < size * 1.1 || widthOf(phrase) > size * 10) continue;
    // A label that is cut off at the top begins a column of its own.
    const column = columns.findLast((others) => {
      const last = others.at(-1)!;
      return (
        isFlushWith(phrase, last) &&
        Math.abs(widthOf(last) - widthOf(phrase)) <= size * 1.6 &&
        shareGround(last, phrase)
      );
    });
    if (column) column.push(phrase);
    else columns.push([phrase]);
  }
  return columns.filter(({ length }) => length > 1);
}

/** The tags of an axis: each has a ground of its own, in which its text may stand a little aside. */
export const tagsBeside = (labels: Phrase[], phrases: Phrase[]): Phrase[] =>
  phrases.filter(
    (phrase) =>
      isFlushWith(labels[0]!, phrase, 0.8) && !shareGround(phrase, labels[0]!) && !labels.includes(phrase),
  );

/** Whether two texts of one size begin or end in the same column. `play` is in heights of the text. */
const isFlushWith = (one: Phrase, other: Phrase, play = 0.35): boolean =>
  Math.min(Math.abs(other.left - one.left), Math.abs(other.right - one.right)) <= heightOf(one) * play &&
  Math.abs(heightOf(other) - heightOf(one)) <= heightOf(one) * 0.25;

/** How high a column is. An indicator's pane may have more labels than its chart, but is lower. */
const reachOf = (column: Phrase[]): number => column.at(-1)!.top - column[0]!.top;

/** Whether the ground of a label goes on below it. Each tag has its own. */
export const isOnStrip = (surface: Surface, column: Phrase[]): boolean =>
  column.some(({ left, right, top, bottom, ground }) => {
    const below = surface.at((left + right) >> 1, 2 * bottom - top);
    return contrast(below, ground) < 24;
  });

/** The height of its texts. */
export const sizeOf = (column: Phrase[]): number => median(column.map(heightOf));

/** From one text to the next. */
export const stepOf = (column: Phrase[]): number =>
  median(column.slice(1).map(({ top }, index) => top - column[index]!.top));

/** Whether its texts stand at even steps. Tags do not. */
const isEven = (column: Phrase[], step = stepOf(column)): boolean =>
  column.slice(1).filter(({ top }, index) => Math.abs(top - column[index]!.top - step) <= 1).length >=
  SURE_LABELS;

/** Whether it is a column of a table, as of an order book, or a part of texts that go on beside it, as of a position's row. */
function isOfTable(column: Phrase[], phrases: Phrase[]): boolean {
  const size = sizeOf(column);
  const reach = stepOf(column) < size * ROW_HEIGHT ? CELL_DISTANCE : PART_DISTANCE;
  const hasNeighbour = (label: Phrase) =>
    phrases.some((phrase) => {
      const distance = Math.max(phrase.left - label.right, label.left - phrase.right);
      return (
        distance > 0 &&
        distance < size * reach &&
        Math.abs(middleOf(phrase) - middleOf(label)) < size * 0.25 &&
        Math.abs(heightOf(phrase) - size) < size * 0.4
      );
    });
  return column.filter(hasNeighbour).length > column.length * 0.7;
}
