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
