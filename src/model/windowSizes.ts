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

/** Whether charts of these sizes have their things in places where charts of the others have them, too. */
export const areAmong = (some: readonly Size[], others: readonly Size[]): boolean =>
  // The first size is that of the pictures, into which the others are fitted.
  some.every((size, index) =>
    (index === 0 ? others.slice(0, 1) : others).some((other) => isClose(size, other)),
  );

/** In points, a line of text. What moves by no more uncovers no figure that could be read. */
const SAME_PLACE = 20;

const isClose = (one: Size, other: Size): boolean =>
  Math.abs(one.width - other.width) <= SAME_PLACE && Math.abs(one.height - other.height) <= SAME_PLACE;
