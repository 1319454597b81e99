import { type Box, contrast, heightOf, type Surface, widthOf } from "../picture/surface.ts";
import type { Phrase } from "../text/phrases.ts";
import type { Page } from "./priceScale.ts";

const TIME = /^(\d\d? )?(\d\d?:\d\d|20\d\d$|(Jan|Feb|Mar|Apr|May|Ju[nl]|Aug|Sep|Oct|Nov|Dec)\b)/;
/** Or a day. Where the labels of a chart show nothing else, there are several. */
const HOUR = /^[0-3]?\d$/;

/**
 * The first place on the way where a border crosses both the axis and the chart on either side. The chart is looked at
 * further away from the axis than a position's label is wide.
 */
export function paneEdge(surface: Surface, strip: Phrase, from: number, to: number): number {
  const { scale } = surface;
  const direction = Math.sign(to - from);
  const sides = [-1, 1]
    .map((side) => [60, 120, 170, 230, 290].map((far) => Math.round(strip.left + far * scale * side)))
    .filter((beside) => beside.every((x) => x >= 0 && x < surface.width))
    .map((beside) => [strip.left + 2, strip.right - 2, ...beside]);
  const isGroundAt = (row: number) => contrast(surface.at(strip.left + 2, row), strip.ground) <= 24;
  let y = Math.round(from);
  for (; (to - y) * direction > 0 && y > 0 && y < surface.height; y += direction) {
    const changes = (x: number) => contrast(surface.at(x, y), surface.at(x, y + direction)) > 4;
    const isOneColour = (x: number) =>
      contrast(surface.at(x, y + direction), surface.at(strip.left, y + direction)) < 8;
    // The end of a tag may be level with a line of the grid, which does not cross the axis.
    const isInTag = !isGroundAt(y) && (isGroundAt(y + direction) || !isGroundAt(y + direction * 4));
    if (!isInTag && sides.some((columns) => columns.every((x) => isOneColour(x) && changes(x)))) break;
  }
  return y;
}

/**
 * Where the chart ends and the strip with its times begins. The times tell: the border above them seldom crosses the
 * price axis, and looks like a line of the grid.
 */
export function timeAxisTop(page: Page, below: Box, size: number): number | undefined {
  const { surface, phrases, reader } = page;
  const labels = phrases
    .filter(({ top }) => top > below.top && top < below.bottom)
    .filter(({ left, right }) => right < below.left || left > below.right)
    .filter((phrase) => Math.abs(heightOf(phrase) - size) < size * 0.4 && widthOf(phrase) > size);
  const textOf = (label: Phrase) => reader.read(surface, label)?.text ?? "";
  // A list of trades has times, too, one below the other.
  const isInList = ({ left, top }: Phrase) =>
    labels
      .filter((other) => Math.abs(other.left - left) < size && Math.abs(other.top - top) < size * 3)
      .some((other) => other.top !== top && /\d:\d\d/.test(textOf(other)));
  const time = labels.find((label) => {
    const row = labels.filter(({ top }) => Math.abs(top - label.top) <= 1);
    // Where they stand close together, they are one text.
    const isSpread = row.at(-1)!.right - row[0]!.left > size * 20;
    const isTime = () => TIME.test(textOf(label)) || row.filter((each) => HOUR.test(textOf(each))).length > 2;
    return isSpread && isTime() && !isInList(label);
  });
  return time && Math.round(time.top - size * 0.8);
}
