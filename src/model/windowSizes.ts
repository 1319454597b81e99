import type { ListedClip } from "./clip.ts";
import { framedSourceGeometry } from "./exporting/exportCanvas.ts";
import type { Size } from "./geometry.ts";

/** The sizes, in points, of the windows that clips were recorded from. */

type Recorded = Pick<ListedClip, "windowSizes" | "region">;

/** Each size once; nothing when there is none. */
export function differentSizes(sizes: readonly Size[]): Size[] | undefined {
  const found = new Map(sizes.map((size) => [`${size.width}x${size.height}`, size]));
  return found.size > 0 ? [...found.values()] : undefined;
}

/** The sizes of the chart, as the capture region frames it. None: nobody knows. */
export const chartSizesOf = ({ windowSizes = [], region }: Recorded): Size[] =>
  windowSizes.map((size) => framedSourceGeometry(size, region));

/** Whether charts of these sizes have the same things in the same places. */
export const areAlike = (some: readonly Size[], others: readonly Size[]): boolean =>
  some.length === others.length &&
  some.every(({ width, height }, index) => {
    const other = others[index]!;
    return isClose(width, other.width) && isClose(height, other.height);
  });

/** In points, a line of text. What moves by no more uncovers no figure that could be read. */
const SAME_PLACE = 20;

const isClose = (one: number, other: number): boolean => Math.abs(one - other) <= SAME_PLACE;
