import type { ClipRecord, ClipTemplate } from "#model/clip.ts";
import { cameraUse, effectiveEdit, type SourceRange } from "#model/effectiveEdit.ts";
import {
  assertTemplate,
  effectiveRegion,
  exportFramingFor,
  framedPixels,
  resolveExportCanvas,
} from "#model/exporting/exportCanvas.ts";
import { resolveWebcamPlacement } from "#model/webcamPlacement.ts";
import { type CameraPicture, cameraFit, cameraPicture, drawCameraPicture } from "../drawing/cameraPicture.ts";
import { buildCaptions } from "../drawing/captions.ts";
import { chartShapeFilters } from "../drawing/chartShape.ts";
import { rectToPixels } from "../drawing/fitPicture.ts";
import { drawRegions, regionsShown } from "../drawing/regionElements.ts";
import { playsAnyOf } from "../playing/pieces.ts";
import { playVideo } from "../playing/playback.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import { type ExportComposition, exportClip, type RenderRequest, type RenderResult } from "./exportClip.ts";
import { cameraCutOut, type ExportScene } from "./exportScene.ts";
import { cameraSound } from "./exportSound.ts";

/** Exports a clip in one of the built-in shapes: the chart, the camera's inset, magnified regions, captions. */
export async function exportWithTemplate(
  runtime: RenderRuntime,
  template: ClipTemplate,
  request: RenderRequest,
): Promise<RenderResult> {
  assertTemplate(template);
  const { aspect } = effectiveEdit(request.clip);
  const { warnings, ...result } = await exportClip(runtime, request, {
    baseCanvas: resolveExportCanvas(template, aspect),
    framing: exportFramingFor(template),
    requirement: requirementOf(template, request.clip),
    compose: (scene) => composeTemplate(runtime, template, scene),
  });
  return warnings?.length ? { ...result, warnings } : result;
}

function requirementOf(template: ClipTemplate, clip: ClipRecord): string {
  const { aspect } = effectiveEdit(clip);
  if (aspect !== "original") return aspect ? `the ${aspect} export shape` : `the ${template} template`;
  return `an original-size export of ${effectiveRegion(clip.region) ? "the framed region" : "this recording"}`;
}

async function composeTemplate(
  runtime: RenderRuntime,
  template: ClipTemplate,
  scene: ExportScene,
): Promise<ExportComposition> {
  const { clip, recording, canvas } = scene;
  const { userEdit, region } = clip;
  const { aspect, camera: lane } = effectiveEdit(clip);
  const recorded = framedPixels(recording.picture, region);
  const shape = chartShapeFilters(template, aspect, recorded, canvas);
  const keepRight = exportFramingFor(template) === "fill-right" && aspect !== "original";
  const { seen, heard } = cameraUse(clip, lane);
  const camera = cameraOfLane(scene, seen);
  const sound = cameraSound(scene, heard);
  const { draw: drawCaptions, warnings } = await buildCaptions(runtime, scene);
  const placement = resolveWebcamPlacement(lane?.placement, canvas.width / canvas.height);
  const inset = rectToPixels(placement.frame, canvas);

  return {
    warnings: [...warnings, camera, sound].filter((each) => typeof each === "string"),
    sound: typeof sound === "object" ? sound : undefined,
    picture: (graph, piece) => {
      let picture = playVideo(graph, recording, piece, { region, keepRight, shape });
      if (typeof camera === "object")
        picture = drawCameraPicture(graph, picture, camera, inset, cameraFit(placement), piece);
      picture = drawRegions(graph, picture, regionsShown(userEdit?.elements, piece), canvas);
      return drawCaptions(graph, picture, piece);
    },
  };
}

/** The camera as the editor's lane shows it; an edit without the lane shows none. */
function cameraOfLane(scene: ExportScene, seen: readonly SourceRange[]): CameraPicture | string | undefined {
  const { camera, edit } = scene;
  if (!camera || seen.length === 0) return undefined;
  const picture = cameraPicture(camera, seen);
  return typeof picture === "string" || playsAnyOf(edit, seen)
    ? picture
    : cameraCutOut(scene, "the export draws no camera");
}
