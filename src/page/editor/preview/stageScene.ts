import type { ClipRecord, ClipTemplate, PictureShape } from "#model/clip.ts";
import type { CameraLane } from "#model/effectiveEdit.ts";
import { canvasRatioOf, chartIn } from "#model/exporting/chartPlace.ts";
import { effectiveRegion, exportFramingFor } from "#model/exporting/exportCanvas.ts";
import {
  containedIn,
  FULL_SOURCE,
  fitPicture,
  type Rect,
  ratioOf,
  rectRelativeTo,
  rectWithin,
  type Sample,
  type Size,
  sampleWithin,
  type WebcamPlacement,
} from "#model/geometry.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { composeLayoutForCamera, showsCamera } from "#model/layouts/layoutCamera.ts";
import { resolveWebcamPlacement } from "#model/webcamPlacement.ts";
import type { EditorState } from "../model/document.ts";

/** Where the stage draws what, by the rules that the export follows. */

/**
 * The framed part of a picture with the bars that the export puts beside it when the recorded window was resized. It may
 * reach beyond the picture.
 */
function withBars(shown: Size, first: Size, framed: Rect, keepRight: boolean): Rect {
  const middle = containedIn(FULL_SOURCE, ratioOf(shown, framed), ratioOf(first, framed));
  const place = keepRight ? { ...middle, x: 1 - middle.width } : middle;
  return rectWithin(framed, rectRelativeTo(place, FULL_SOURCE));
}

export interface StageScene {
  /** The strategy and shape that an export without a layout has. */
  picture: PictureShape;
  /** Width over height of the export's canvas. */
  ratio: number;
  /** The part of the shown picture that the trader chose to record. */
  framed: Rect;
  /** The same with the bars beside it. */
  region: Rect;
  /** Width over height of that. */
  recordedRatio: number;
  /** The chart in the editor's own composition. */
  chart: Sample;
  /** The chosen layout with the editor's camera in it. */
  layout?: ClipLayout;
  /** Absent while the edit or its layout leaves the camera out. */
  camera?: Required<WebcamPlacement>;
}

export interface SceneInput {
  clip: ClipRecord;
  aspect: EditorState["aspect"];
  template: ClipTemplate;
  layout: ClipLayout | undefined;
  camera: CameraLane | undefined;
  firstSize: Size | undefined;
  shownSize: Size | undefined;
  showsExport: boolean | undefined;
}

export function stageScene(input: SceneInput): StageScene {
  const { clip, aspect, template, layout, camera, showsExport } = input;
  const { firstSize = clip.recordedSize ?? { width: 16, height: 9 }, shownSize = firstSize } = input;
  const picture = { template, aspect };
  const keepRight = !!layout || (aspect !== "original" && exportFramingFor(template) === "fill-right");
  const framed = (!showsExport && effectiveRegion(clip.region)) || FULL_SOURCE;
  const region = showsExport ? FULL_SOURCE : withBars(shownSize, firstSize, framed, keepRight);
  const recordedRatio = ratioOf(shownSize, region);
  const ratio = canvasRatioOf(layout, picture, recordedRatio);
  const { source, destination } = chartIn(picture, recordedRatio);
  const composed = layout && composeLayoutForCamera(layout, clip, camera);
  const block = composed?.elements.find(({ kind }) => kind === "webcam");
  const inLayout = block && {
    frame: block.rect,
    source: block.crop,
    cornerRadius: block.cornerRadius ?? 0,
    fit: block.fit,
  };
  return {
    picture,
    ratio,
    framed,
    region,
    recordedRatio,
    chart: showsExport
      ? fitPicture(shownSize, region, ratio, "contain")
      : sampleWithin({ source: rectWithin(region, source), destination }, framed),
    layout: composed,
    camera:
      camera && !camera.hidden && (!composed || showsCamera(composed))
        ? resolveWebcamPlacement(inLayout ?? camera.placement, ratio)
        : undefined,
  };
}
