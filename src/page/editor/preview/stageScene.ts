import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import type { CameraLane } from "#model/effectiveEdit.ts";
import {
  anchorOf,
  effectiveRegion,
  exportFramingFor,
  layoutCanvas,
  resolveExportCanvas,
} from "#model/exporting/exportCanvas.ts";
import {
  FULL_SOURCE,
  fitPicture,
  type Rect,
  ratioOf,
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
 * A region of the first picture, found in one of another size, as after the recorded window was resized. The export fits
 * such a picture into the first one so that the region stays in view; it may reach beyond the picture.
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
  /** Width over height of the export's canvas. */
  ratio: number;
  /** The part of the shown picture that the clip was framed with. */
  region: Rect;
  /** Width over height of that part. */
  recordedRatio: number;
  /** The chart in the editor's own composition. */
  chart: Sample;
  /** The chosen layout with the editor's camera in it. */
  layout?: ClipLayout;
  /** While the edit has a camera lane. */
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
  const { firstSize = clip.recordedSize ?? { width: 16, height: 9 }, shownSize: picture = firstSize } = input;
  const framing = exportFramingFor(template);
  const keepRight = !layout && aspect !== "original" && framing === "fill-right";
  const framed = effectiveRegion(clip.region) ?? FULL_SOURCE;
  const region = showsExport ? FULL_SOURCE : regionIn(picture, firstSize, framed, keepRight);
  const canvas = layout ? layoutCanvas(layout.aspect) : resolveExportCanvas(template, aspect);
  const recordedRatio = ratioOf(picture, region);
  const ratio = canvas ? canvas.width / canvas.height : recordedRatio;
  const composed = layout && composeLayoutForCamera(layout, clip, camera);
  const block = composed?.elements.find(({ kind }) => kind === "webcam");
  const inLayout = block && {
    frame: block.rect,
    source: block.crop,
    cornerRadius: block.cornerRadius ?? 0,
    fit: block.fit,
  };
  return {
    ratio,
    region,
    recordedRatio,
    chart: fitPicture(picture, region, ratio, showsExport || framing === "fit" ? "contain" : framing),
    layout: composed,
    camera:
      camera && !camera.hidden ? resolveWebcamPlacement(inLayout ?? camera.placement, ratio) : undefined,
  };
}
