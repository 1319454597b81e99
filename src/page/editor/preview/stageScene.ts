import type { ClipRecord, ClipTemplate, PictureShape } from "#model/clip.ts";
import type { CameraLane } from "#model/effectiveEdit.ts";
import { canvasRatioOf, chartIn } from "#model/exporting/chartPlace.ts";
import { anchorOf, effectiveRegion, exportFramingFor } from "#model/exporting/exportCanvas.ts";
import {
  FULL_SOURCE,
  fitPicture,
  type Rect,
  ratioOf,
  rectWithin,
  type Sample,
  type Size,
  type WebcamPlacement,
} from "#model/geometry.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { composeLayoutForCamera } from "#model/layouts/layoutCamera.ts";
import { resolveWebcamPlacement } from "#model/webcamPlacement.ts";
import type { EditorState } from "../model/document.ts";

/** Where the stage draws what, by the rules that the export follows. */

/**
 * Finds a region of the recording's first picture in a later one of another size, as after the recorded window was
 * resized. The export fits such a picture into the first one's size so that the region stays in view. The region may
 * then reach beyond the picture.
 */
function regionIn(shown: Size, first: Size, region: Rect, keepRight: boolean): Rect {
  const scale = Math.min(first.width / shown.width, first.height / shown.height);
  const [width, height] = [(shown.width * scale) / first.width, (shown.height * scale) / first.height];
  const anchor = anchorOf(region, keepRight);
  const [x, y] = [(1 - width) * anchor.x, (1 - height) * anchor.y];
  return {
    x: (region.x - x) / width,
    y: (region.y - y) / height,
    width: region.width / width,
    height: region.height / height,
  };
}

export interface StageScene {
  /** The strategy and shape that an export without a layout has. */
  picture: PictureShape;
  /** Width over height of the export's canvas. */
  ratio: number;
  /** The part of the shown picture that the trader chose to record. */
  region: Rect;
  /** Width over height of that part. */
  recordedRatio: number;
  /** The chart in the editor's own composition. */
  chart: Sample;
  /** The chosen layout with the editor's camera in it. */
  layout?: ClipLayout;
  /** Absent while the edit does not show the camera. */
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
  const keepRight = !layout && aspect !== "original" && exportFramingFor(template) === "fill-right";
  const framed = effectiveRegion(clip.region) ?? FULL_SOURCE;
  const region = showsExport ? FULL_SOURCE : regionIn(shownSize, firstSize, framed, keepRight);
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
    region,
    recordedRatio,
    chart: showsExport
      ? fitPicture(shownSize, region, ratio, "contain")
      : { source: rectWithin(region, source), destination },
    layout: composed,
    camera:
      camera && !camera.hidden ? resolveWebcamPlacement(inLayout ?? camera.placement, ratio) : undefined,
  };
}
