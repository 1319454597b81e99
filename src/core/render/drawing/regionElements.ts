import type { RegionElement, StoredElement } from "#model/clip.ts";
import { parseCssColor } from "#model/colors.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { framesShowing, type Piece } from "../playing/pieces.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { duringFrames } from "../programs/filterText.ts";
import { drawBorder, roundCorners } from "./corners.ts";
import { layOver } from "./fitPicture.ts";

/** Region elements magnify a part of the finished picture. */

/**
 * While a region is not shown, every sixth frame is magnified all the same. The overlay waits for the region's next
 * frame, and would hold all frames until then in memory.
 */
const IDLE_FRAMES = 6;

interface ShownRegion extends RegionElement {
  /** The filter expression that is true in the frames that show it. */
  during: string;
}

export const regionsShown = (elements: readonly StoredElement[] = [], piece: Piece): ShownRegion[] =>
  elements.flatMap((element) => {
    const frames = framesShowing(piece, { start: element.startSeconds, end: element.endSeconds });
    return element.kind === "region" && frames ? [{ ...element, during: duringFrames(frames) }] : [];
  });

export function drawRegions(
  graph: FilterGraph,
  picture: string,
  regions: readonly ShownRegion[],
  canvas: Size,
): string {
  const [base, ...copies] = graph.copies(picture, 1 + regions.length);
  return regions.reduce((below, region, index) => {
    const { frame, source, during } = region;
    const { x, y, ...box } = toPixels(frame, canvas);
    const from = toPixels(source, canvas);
    const magnified = graph.chain(
      [copies[index]!],
      [
        `select='${during}+not(mod(n,${IDLE_FRAMES}))'`,
        `crop=w=${from.width}:h=${from.height}:x=${from.x}:y=${from.y}`,
        `scale=w=${box.width}:h=${box.height}:flags=lanczos+accurate_rnd`,
        "setsar=1",
      ],
    );
    // A region that is not shown is moved out of the picture: "enable" would go by the time of the wrong frame.
    return layOver(graph, below, finishRegion(graph, magnified, region, box, canvas), {
      x: `'if(${during},${x},W)'`,
      y,
    });
  }, base!);
}

/** Draws the region's border and rounds its corners. */
function finishRegion(
  graph: FilterGraph,
  magnified: string,
  { style: { cornerRadius, borderColor, borderWidth } }: RegionElement,
  box: Size,
  canvas: Size,
): string {
  const pixels = Math.round(borderWidth * canvas.height);
  const color = parseCssColor(borderColor);
  const bordered =
    pixels > 0 && color && color.a > 0
      ? drawBorder(graph, magnified, box, cornerRadius, { pixels, color })
      : magnified;
  return roundCorners(graph, bordered, box, cornerRadius);
}

const toPixels = (rect: Rect, canvas: Size) => {
  const atLeastOne = (value: number) => Math.max(1, Math.round(value));
  return {
    x: Math.round(rect.x * canvas.width),
    y: Math.round(rect.y * canvas.height),
    width: atLeastOne(rect.width * canvas.width),
    height: atLeastOne(rect.height * canvas.height),
  };
};
