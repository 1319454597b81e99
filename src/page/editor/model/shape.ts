import type { ExportAspect } from "#model/clip.ts";
import { carriedRegion, type PictureShape } from "#model/editing/pinnedRegion.ts";
import { type EditResult, findElement, type RegionElement } from "./document.ts";
import { sameData } from "./equality.ts";
import type { EditorHistory } from "./history.ts";
import { setAspect } from "./segments.ts";

/** Another shape for the export. Pinned regions go on showing their part of the chart. */
export function chooseShape(
  history: EditorHistory,
  aspect: ExportAspect,
  picture: Omit<PictureShape, "aspect">,
): EditResult {
  const { present } = history;
  const elements = present.elements.map((element) => {
    if (element.kind !== "region") return element;
    const placed = lastPlaced(history, element);
    return carriedRegion(placed.region, { ...picture, aspect: placed.aspect }, { ...picture, aspect });
  });
  return setAspect({ ...present, elements }, aspect);
}

/** Where the user last placed a region, and in which shape: from there it finds its way back after any others. */
function lastPlaced({ past, present }: EditorHistory, region: RegionElement) {
  let { source, frame } = region;
  let { aspect } = present;
  for (const state of past.toReversed()) {
    const before = findElement(state, region.id);
    if (before?.kind !== "region") break;
    const wasMoved = !sameData([before.source, before.frame], [source, frame]);
    if (wasMoved && state.aspect === aspect) break;
    ({ source, frame } = before);
    ({ aspect } = state);
  }
  return { region: { ...region, source, frame }, aspect };
}
