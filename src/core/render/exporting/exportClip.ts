import { stat } from "node:fs/promises";
import type { ClipRecord } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import {
  type ExportFraming,
  framedSourceGeometry,
  resolveExportResolution,
} from "#model/exporting/exportCanvas.ts";
import type { ExportPipeline } from "#model/exporting/exportEstimate.ts";
import {
  type ExportResolutionOutcome,
  type ExportSettings,
  normalizeExportSettings,
} from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { TextPainter } from "../drawing/textPictures.ts";
import type { Video } from "../playing/media.ts";
import { placeOnOutput } from "../playing/pieces.ts";
import { WorkFiles } from "../programs/filterGraph.ts";
import type { MediaProbe } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { openCameraRecording } from "../recording/cameraRecording.ts";
import { openRecording } from "../recording/recordingJoin.ts";
import { keepThumbnail } from "../recording/stills.ts";
import { RenderFailure } from "../renderFailure.ts";
import { type ExportPicture, runExport, runWithFallback } from "./exportRun.ts";
import type { ExportScene } from "./exportScene.ts";
import type { CameraSound } from "./exportSound.ts";
import { assertNotCutOff, explainFailure, prepareExport } from "./prepareExport.ts";
import { verifyExport } from "./verifyExport.ts";

export interface RenderResult {
  outputPath: string;
  estimatedDurationSeconds: number;
  /** The finished file as it was measured. */
  verified: MediaProbe;
  resolution: ExportResolutionOutcome;
  settings: ExportSettings;
  fileBytes: number;
  thumbnailPath?: string;
  pipeline: ExportPipeline;
  /** What was not drawn or not used, in whole sentences. */
  warnings?: string[];
}

export interface ExportRequest {
  clip: ClipRecord;
  outputPath: string;
  settings?: Partial<ExportSettings>;
  onProgress?: ProgressListener;
}

/** What a template or a layout makes of a clip. */
export interface ExportDesign {
  /** Absent for an export at the recording's own size. */
  baseCanvas?: Size;
  framing: ExportFraming;
  /** Names what asks for the size when a finished file misses it. */
  requirement: string;
  compose(scene: ExportScene): Promise<ExportComposition>;
}

export interface ExportComposition {
  picture: ExportPicture;
  sound?: CameraSound;
}

export async function exportClip(
  runtime: RenderRuntime,
  { clip, outputPath, settings: wished, onProgress }: ExportRequest,
  design: ExportDesign,
): Promise<RenderResult> {
  const settings = normalizeExportSettings(wished);
  const prepared = await prepareExport(clip, outputPath);
  const { plan, footage, resolvedOutputPath } = prepared;
  const warnings: string[] = [];

  return inWorkingFolder(runtime, "render", async (folder) => {
    const openingCamera = openCameraRecording(runtime.tools, clip, folder, warnings);
    // Nothing may still write into the folder when a failure removes it.
    const recording = await openRecording(runtime, footage, plan.sourceDurationSeconds, folder).finally(
      () => openingCamera,
    );
    const camera = await openingCamera;
    const { picture } = recording;
    const { baseCanvas, framing, requirement } = design;
    const source = framedSourceGeometry(picture, clip.region);
    const resolution = resolveExportResolution({ ...settings, baseCanvas, framing, source });
    const canvas = { width: resolution.width, height: resolution.height };
    const frameRate = settings.frameRate === "source" ? picture.frameRate : settings.frameRate;
    const edit = placeOnOutput(segmentsWithFootage(plan.segments, recording), frameRate);

    const compose = async (pipeline: ExportPipeline, staging: string) => {
      const files = new WorkFiles(folder);
      const { includeCameraAudio, quality } = settings;
      const painter = new TextPainter(runtime.shell);
      const scene = { clip, recording, edit, canvas, camera, includeCameraAudio, files, painter, warnings };
      const composition = await design.compose(scene).finally(() => painter.close());
      const { colors } = picture;
      const run = { ...composition, edit, canvas, colors, quality, files, outputPath: staging, onProgress };
      const still = await runExport(runtime, run, pipeline).catch((failure: unknown) =>
        explainFailure(prepared, failure),
      );
      await assertNotCutOff(prepared);
      const expected = { ...canvas, requirement };
      return {
        still,
        verified: await verifyExport(runtime, staging, expected, plan.estimatedDurationSeconds),
      };
    };
    const { pipeline, value } = await runWithFallback(
      runtime,
      (mode) => placeWhenComplete(resolvedOutputPath, (staging) => compose(mode, staging)),
      warnings,
    );

    const { still, verified } = value;
    const thumbnailPath =
      still && (await keepThumbnail(runtime, clip, still, resolvedOutputPath).catch(() => undefined));
    return {
      outputPath: resolvedOutputPath,
      estimatedDurationSeconds: plan.estimatedDurationSeconds,
      verified,
      resolution,
      settings,
      fileBytes: await fileSize(resolvedOutputPath),
      thumbnailPath,
      pipeline,
      warnings,
    };
  });
}

const fileSize = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );

/** A plan may reach a little past the recording; segments that begin there have nothing to show. */
function segmentsWithFootage(segments: readonly EditSegment[], { durationSeconds }: Video): EditSegment[] {
  const shown = segments.filter(({ start }) => start < durationSeconds);
  if (shown.length > 0) return shown;
  throw new RenderFailure(
    "validate",
    `The recording is ${durationSeconds.toFixed(2)}s, and no part of the plan falls inside it. There is nothing to export.`,
  );
}
