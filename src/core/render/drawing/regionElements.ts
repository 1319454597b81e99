import type { StoredElement } from "#model/clip.ts";
import { parseCssColor } from "#model/colors.ts";
import type { EditSegment } from "#model/editSegments.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { mapSourceRangeToOutputSpans, type OutputWindow } from "#model/outputTime.ts";
import { type ExportPiece, windowsInPiece } from "../exporting/exportPieces.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { enableExpression, escapeFilterArgument } from "../programs/filterText.ts";
import { drawBorder, roundCorners } from "./corners.ts";

/** Region elements magnify a part of the finished picture. */

export type RegionElement = Extract<StoredElement, { kind: "region" }>;

export interface PlannedRegion {
  element: RegionElement;
  windows: OutputWindow[];
}

export const planRegions = (
  elements: readonly StoredElement[] | undefined,
  segments: readonly EditSegment[],
): PlannedRegion[] =>
  (elements ?? [])
    .filter((element) => element.kind === "region")
    .map((element) => ({
      element,
      windows: mapSourceRangeToOutputSpans(segments, element.startSeconds, element.endSeconds),
    }))
    .filter(({ windows }) => windows.length > 0);

export function drawRegions(
  graph: FilterGraph,
  picture: string,
  regions: readonly PlannedRegion[],
  canvas: Size,
  piece: ExportPiece,
): string {
  const shown = regions
    .map((region) => ({ ...region, windows: windowsInPiece(region.windows, piece) }))
    .filter(({ windows }) => windows.length > 0);
  if (shown.length === 0) return picture;
  const [base, ...sources] = graph.copies(picture, shown.length + 1);
  return shown.reduce((below, { element, windows }, index) => {
    const magnified = magnify(graph, sources[index]!, element, canvas);
    const { x, y } = toPixels(element.frame, canvas);
    const enable = escapeFilterArgument(enableExpression(windows));
    return graph.chain([below, magnified], [`overlay=x=${x}:y=${y}:format=auto:enable=${enable}`]);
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
