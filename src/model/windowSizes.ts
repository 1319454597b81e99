import type { ListedClip } from "./clip.ts";
import { framedSourceGeometry } from "./exporting/exportCanvas.ts";
import type { Size } from "./geometry.ts";

/** The sizes, in points, of the windows that clips were recorded from. */

type Recorded = Pick<ListedClip, "windowSizes" | "region" | "recordedSize">;

/** Each size once; nothing when there is none. */
export function differentSizes(sizes: readonly Size[]): Size[] | undefined {
  const found = new Map(sizes.map((size) => [`${size.width}x${size.height}`, size]));
  return found.size > 0 ? [...found.values()] : undefined;
}

/** The sizes of the chart, as the capture region frames it. None: nobody knows. */
export const chartSizesOf = ({ windowSizes = [], region }: Recorded): Size[] =>
  windowSizes.map((size) => framedSourceGeometry(size, region));

/** In points, a line of text. What moves by no more uncovers no figure that could be read. */
const SAME_PLACE = 20;

/** Whether the clip's chart has its things in places where the other clip's has them, too. */
export function haveSameChart(clip: Recorded, other: Recorded): boolean {
  const [sizes, others] = [clip, other].map(({ recordedSize, windowSizes, region }) =>
    // Clips of libraries up to schema 4 tell only the size of their pictures.
    chartSizesOf({ windowSizes: windowSizes ?? (recordedSize && [recordedSize]), region }),
  ) as [Size[], Size[]];
  // The first size is that of the pictures, into which the others are fitted.
  const isAmong = (size: Size, index: number) =>
    (index === 0 ? others.slice(0, 1) : others).some((known) => isClose(size, known));
  return sizes.every(isAmong);
}

const isClose = (one: Size, other: Size): boolean =>
  Math.abs(one.width - other.width) <= SAME_PLACE && Math.abs(one.height - other.height) <= SAME_PLACE;
