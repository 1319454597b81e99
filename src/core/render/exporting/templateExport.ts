import type { ClipTemplate } from "#model/clip.ts";
import { assertTemplate, exportFramingFor, resolveExportCanvas } from "#model/exportCanvas.ts";
import { mapSourceRangeToOutputSpans } from "#model/outputTime.ts";
import { resolveWebcamPlacement } from "#model/webcamPlacement.ts";
import {
  type CameraPicture,
  cameraFit,
  drawCameraPicture,
  measureCameraPicture,
} from "../drawing/cameraPicture.ts";
import { buildCaptions, captionFilters } from "../drawing/captions.ts";
import { chartShapeFilters, regionCropFilters } from "../drawing/chartShape.ts";
import { rectToPixels } from "../drawing/fitPicture.ts";
import { drawRegions, planRegions } from "../drawing/regionElements.ts";
import type { RenderRuntime } from "../programs/runtime.ts";
import {
  cameraSoundOfLane,
  type ExportComposition,
  type ExportRequest,
  type ExportScene,
  exportClip,
  type RenderResult,
} from "./exportClip.ts";
import { playRecording } from "./playback.ts";

/** Exports a clip in one of the built-in shapes: the chart, the camera's inset, magnified regions, captions. */
export async function exportWithTemplate(
  runtime: RenderRuntime,
  template: ClipTemplate,
  request: ExportRequest,
): Promise<RenderResult> {
  assertTemplate(template);
  const aspect = request.clip.userEdit?.aspect;
  const { warnings, ...result } = await exportClip(runtime, request, {
    baseCanvas: resolveExportCanvas(template, aspect),
    framing: exportFramingFor(template),
    requirement: aspect ? `the ${aspect} export shape` : `the ${template} template`,
    compose: (scene) => composeTemplate(runtime, template, scene),
  });
  return warnings?.length ? { ...result, warnings } : result;
}

async function composeTemplate(
  runtime: RenderRuntime,
  template: ClipTemplate,
  scene: ExportScene,
): Promise<ExportComposition> {
  const { clip, recordingPath, segments, canvas } = scene;
  const { userEdit, region } = clip;
  const aspect = userEdit?.aspect;
  const shape =
    aspect === "original" ? chartShapeFilters(template, aspect) : chartShapeFilters(template, aspect, canvas);
  const captions = await buildCaptions(runtime, scene);
  const regions = planRegions(userEdit?.elements, segments);
  const camera = await cameraOfLane(runtime, scene);
  const placement = resolveWebcamPlacement(userEdit?.webcam?.placement, canvas.width / canvas.height);
  const inset = rectToPixels(placement.frame, canvas);

  return {
    sound: cameraSoundOfLane(scene),
    picture: (graph, piece) => {
      let picture = playRecording(graph, recordingPath, piece, [...regionCropFilters(region), ...shape]);
      if (camera) picture = drawCameraPicture(graph, picture, camera, inset, cameraFit(placement), piece);
      picture = drawRegions(graph, picture, regions, canvas, piece);
      const texts = captionFilters(captions, piece);
      return texts.length > 0 ? graph.chain([picture], texts) : picture;
    },
  };
}

/** The camera as the editor's lane shows it; an edit without the lane shows none. */
async function cameraOfLane(
  { tools }: RenderRuntime,
  { clip, camera, segments, warnings }: ExportScene,
): Promise<CameraPicture | undefined> {
  const lane = clip.userEdit?.webcam;
  if (!camera || !lane || lane.hidden) return undefined;
  const windows = mapSourceRangeToOutputSpans(segments, lane.startSeconds, lane.endSeconds);
  if (windows.length > 0) return measureCameraPicture(tools, camera, windows, warnings);
  warnings.push("The camera lane falls in footage this edit removed, so the export draws no camera.");
  return undefined;
}
