import type { RegionElement, StoredElement } from "#model/clip.ts";
import { parseCssColor } from "#model/colors.ts";
import { regionFrame } from "#model/editing/regionFrame.ts";
import type { Rect, Size } from "#model/geometry.ts";
import type { Video } from "../playing/media.ts";
import { framesShowing, type Piece } from "../playing/pieces.ts";
import { shapeFrames } from "../playing/playback.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { duringFrames } from "../programs/filterText.ts";
import { drawBorder, roundCorners } from "./corners.ts";
import { layOver, type PixelBox, rectToPixels } from "./fitPicture.ts";

/** Region elements magnify a part of the recording, and those of earlier edits a part of the finished picture. */

/** While a region is not shown, one frame in so many is still magnified: the picture below waits for the next one. */
const IDLE_FRAMES = 6;

interface ShownRegion extends RegionElement {
  /** The filter expression of its frames. */
  during: string;
}

export const regionsShown = (elements: readonly StoredElement[] = [], piece: Piece): ShownRegion[] =>
  elements.flatMap((element) => {
    const frames = framesShowing(piece, { start: element.startSeconds, end: element.endSeconds });
    return element.kind === "region" && frames ? [{ ...element, during: duringFrames(frames) }] : [];
  });

export interface RegionSources {
  /** The finished picture. */
  picture: string;
  /** The framed part of the recording, which is named when a region shows a part of it. */
  frames: string | undefined;
  recording: Video;
  /** Of the framed part. */
  recorded: Size;
}

export function drawRegions(
  graph: FilterGraph,
  { picture, frames, recording, recorded }: RegionSources,
  regions: readonly ShownRegion[],
  canvas: Size,
): string {
  const parts = regions.filter(({ part }) => part).length;
  const recordedCopies = frames ? graph.copies(frames, parts) : [];
  const [base, ...pictureCopies] = graph.copies(picture, 1 + regions.length - parts);
  return regions.reduce((below, region) => {
    const { part, source, during } = region;
    const frame = regionFrame(region, recorded.width / recorded.height, canvas.width / canvas.height);
    const { x, y, ...box } = toPixels(frame, canvas);
    const cut = (from: PixelBox) => [
      `select='${during}+not(mod(n,${IDLE_FRAMES}))'`,
      `crop=w=${from.width}:h=${from.height}:x=${from.x}:y=${from.y}`,
    ];
    const small = part
      ? shapeFrames(graph, recordedCopies.shift()!, recording, cut(rectToPixels(part, recorded)))
      : graph.chain([pictureCopies.shift()!], cut(toPixels(source, canvas)));
    const scale = `scale=w=${box.width}:h=${box.height}:flags=lanczos+accurate_rnd`;
    const magnified = graph.chain([small], [scale, "setsar=1"]);
    // Moved out of the picture while it is not shown: "enable" would go by the time of the frame waited for.
    return layOver(graph, below, finishRegion(graph, magnified, region, box, canvas), {
      x: `'if(${during},${x},W)'`,
      y,
    });
  }, base!);
}

/** Its border and its corners. */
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
