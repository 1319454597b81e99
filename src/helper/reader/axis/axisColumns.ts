import { contrast, heightOf, widthOf } from "../picture/surface.ts";
import type { Phrase } from "../text/phrases.ts";
import { MIN_LABELS, SURE_LABELS } from "./priceScale.ts";

const MAX_COLUMNS = 6;

/** The columns that may be the labels of an axis, the highest first. Only reading them tells whether they are. */
export const findColumns = (phrases: Phrase[]): Phrase[][] =>
  columnsOf(phrases)
    .filter(
      (column) =>
        column.length >= MIN_LABELS || column.length + tagsBeside(column, phrases).length >= SURE_LABELS,
    )
    .sort((a, b) => reachOf(b) - reachOf(a))
    .slice(0, MAX_COLUMNS);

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
        Math.min(Math.abs(last.left - phrase.left), Math.abs(last.right - phrase.right)) <= size * 0.35 &&
        Math.abs(widthOf(last) - widthOf(phrase)) <= size * 1.6 &&
        Math.abs(heightOf(last) - size) <= size * 0.25 &&
        contrast(last.ground, phrase.ground) < 24
      );
    });
    if (column) column.push(phrase);
    else columns.push([phrase]);
  }
  return columns.filter(({ length }) => length > 1);
}

/** The tags of an axis: aligned with its labels, each on a ground of its own. */
export function tagsBeside([label]: Phrase[], phrases: Phrase[]): Phrase[] {
  const { left, right, ground } = label!;
  const size = heightOf(label!);
  return phrases.filter(
    (phrase) =>
      Math.min(Math.abs(phrase.left - left), Math.abs(phrase.right - right)) <= size * 0.35 &&
      Math.abs(heightOf(phrase) - size) <= size * 0.25 &&
      contrast(phrase.ground, ground) >= 24,
  );
}

/** How high a column is. An indicator's pane may have more labels than its chart, but is lower. */
const reachOf = (column: Phrase[]): number => column.at(-1)!.top - column[0]!.top;
