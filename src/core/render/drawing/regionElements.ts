import type { StoredElement } from "#model/clip.ts";
import { parseCssColor } from "#model/colors.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { framesShowing, type Piece } from "../playing/pieces.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { duringFrames } from "../programs/filterText.ts";
import { drawBorder, roundCorners } from "./corners.ts";
import { layOver } from "./fitPicture.ts";

/** Region elements magnify a part of the finished picture. */

type RegionElement = Extract<StoredElement, { kind: "region" }>;

/** While a region is not shown, one frame in so many is still magnified: the picture below waits for the next one. */
const IDLE_FRAMES = 6;

export function drawRegions(
  graph: FilterGraph,
  picture: string,
  elements: readonly StoredElement[],
  canvas: Size,
  piece: Piece,
): string {
  const shown = elements.flatMap((element) => {
    const frames = framesShowing(piece, { start: element.startSeconds, end: element.endSeconds });
    return element.kind === "region" && frames ? [{ element, during: duringFrames(frames) }] : [];
  });
  const [base, ...sources] = graph.copies(picture, shown.length + 1);
  return shown.reduce((below, { element, during }, index) => {
    const source = graph.chain([sources[index]!], [`select='${during}+not(mod(n,${IDLE_FRAMES}))'`]);
    const magnified = magnify(graph, source, element, canvas);
    const { x, y } = toPixels(element.frame, canvas);
    // Moved out of the picture while it is not shown: "enable" would go by the time of the frame waited for.
    return layOver(graph, below, magnified, { x: `'if(${during},${x},W)'`, y });
  }, base!);
}

function magnify(graph: FilterGraph, picture: string, element: RegionElement, canvas: Size): string {
  const { cornerRadius, borderColor, borderWidth } = element.style;
  const from = toPixels(element.source, canvas);
  const box = toPixels(element.frame, canvas);
  const magnified = graph.chain(
    [picture],
    [
      `crop=w=${from.width}:h=${from.height}:x=${from.x}:y=${from.y}`,
      `scale=w=${box.width}:h=${box.height}:flags=lanczos+accurate_rnd`,
      "setsar=1",
    ],
  );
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
