import { stat } from "node:fs/promises";
import type { ClipRecord } from "#model/clip.ts";
import type { EditSegment } from "#model/editSegments.ts";
import { type ExportFraming, framedSourceGeometry, resolveExportResolution } from "#model/exportCanvas.ts";
import type { ExportPipeline } from "#model/exportEstimate.ts";
import {
  type ExportResolutionOutcome,
  type ExportSettings,
  normalizeExportSettings,
} from "#model/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { mapSourceRangeToOutputSpans } from "#model/outputTime.ts";
import { WorkFiles } from "../programs/filterGraph.ts";
import { type MediaProbe, measuredFrameRate } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { type CameraRecording, resolveCameraRecording } from "../recording/cameraRecording.ts";
import { withJoinedRecording } from "../recording/recordingJoin.ts";
import { writeThumbnail } from "../recording/stills.ts";
import type { CameraSound } from "./cameraSound.ts";
import { type ExportPicture, runExport, runWithFallback } from "./exportRun.ts";
import { prepareExport } from "./prepareExport.ts";
import { expectedOriginalGeometry, sizeOf, verifyExport } from "./verifyExport.ts";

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

export interface ExportScene {
  clip: ClipRecord;
  recordingPath: string;
  segments: readonly EditSegment[];
  canvas: Size;
  camera?: CameraRecording;
  includeCameraAudio: boolean;
  /** What the graph reads beside the footage. */
  files: WorkFiles;
  warnings: string[];
}

export async function exportClip(
  runtime: RenderRuntime,
  { clip, outputPath, settings: wished, onProgress }: ExportRequest,
  design: ExportDesign,
): Promise<RenderResult> {
  const settings = normalizeExportSettings(wished);
  const { plan, footage, resolvedOutputPath } = await prepareExport(clip, outputPath);
  const warnings: string[] = [];
  const camera = await resolveCameraRecording(clip, warnings);

  return withJoinedRecording(runtime, footage, plan.sourceDurationSeconds, async (joined) => {
    const { baseCanvas, framing, requirement } = design;
    const source = framedSourceGeometry(joined.probe, clip.region);
    const resolution = resolveExportResolution({ ...settings, baseCanvas, framing, source });
    const expected = baseCanvas
      ? { ...sizeOf(resolution), tolerancePixels: 0, requirement }
      : expectedOriginalGeometry(joined.probe, source);
    const frameRate = settings.frameRate === "source" ? measuredFrameRate(joined.probe) : settings.frameRate;

    const compose = async (pipeline: ExportPipeline, staging: string) => {
      const segments = segmentsWithFootage(plan.segments, joined.probe);
      const files = new WorkFiles(joined.workingDirectory);
      const { path: recordingPath } = joined;
      const { includeCameraAudio, quality } = settings;
      const canvas = sizeOf(expected);
      const scene = { clip, recordingPath, segments, canvas, camera, includeCameraAudio, files, warnings };
      const composition = await design.compose(scene);
      const run = { ...composition, segments, frameRate, quality, files, outputPath: staging, onProgress };
      await runExport(runtime, run, pipeline);
      return verifyExport(runtime, staging, expected, plan.estimatedDurationSeconds);
    };
    const { pipeline, value: verified } = await runWithFallback(
      runtime,
      (mode) => placeWhenComplete(resolvedOutputPath, (staging) => compose(mode, staging)),
      warnings,
    );

    const still = writeThumbnail(runtime, resolvedOutputPath, verified.durationSeconds);
    const thumbnailPath = await still.catch(() => undefined);
    return {
      outputPath: resolvedOutputPath,
      estimatedDurationSeconds: plan.estimatedDurationSeconds,
      verified,
      resolution: baseCanvas ? resolution : { ...resolution, ...sizeOf(verified) },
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
function segmentsWithFootage(segments: readonly EditSegment[], recording: MediaProbe): EditSegment[] {
  const lastFrame = recording.durationSeconds - 1 / measuredFrameRate(recording);
  return segments.filter(({ start }) => start < lastFrame);
}

/** The camera's sound where the edit lets it be heard; none when it is not wanted or was never recorded. */
export function cameraSoundOfLane(scene: ExportScene): CameraSound | undefined {
  const { clip, camera, segments, warnings } = scene;
  const lane = clip.userEdit?.webcam;
  if (!scene.includeCameraAudio || !camera || clip.webcamHasAudio !== true || lane?.hidden) return undefined;
  const windows = lane && mapSourceRangeToOutputSpans(segments, lane.startSeconds, lane.endSeconds);
  if (windows?.length !== 0) return { ...camera, windows };
  warnings.push(
    "The camera lane falls in footage this edit removed, so the export carries no sound from it.",
  );
  return undefined;
}
