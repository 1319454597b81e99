import { fileFacts } from "#core/library/index.ts";
import type { ClipRecord, ExportOutcome } from "#model/clip.ts";
import { joinLost, lostTo } from "#model/editing/lostFootage.ts";
import { planOutputSeconds } from "#model/editing/outputTime.ts";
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
import { type Piece, pieceSeconds, placeOnOutput, type SourceRange } from "../playing/pieces.ts";
import { WorkFiles } from "../programs/filterGraph.ts";
import type { MediaProbe } from "../programs/mediaProbe.ts";
import type { ProgressListener } from "../programs/mediaTools.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime, whenAllEnded } from "../programs/runtime.ts";
import { openCameraFootage } from "../recording/cameraFootage.ts";
import { openRecording } from "../recording/recordingJoin.ts";
import { keepThumbnail } from "../recording/stills.ts";
import { findBrokenPictures } from "./brokenPictures.ts";
import type { ExportScene } from "./exportScene.ts";
import { type CameraSound, renderSound } from "./exportSound.ts";
import { assertNotCutOff, prepareExport, segmentsWithFootage } from "./prepareExport.ts";
import { verifyExport } from "./verifyExport.ts";
import { type ExportPicture, runWithFallback, writeVideo } from "./writeVideo.ts";

export interface RenderResult extends Pick<ExportOutcome, "fileBytes" | "fileMark"> {
  outputPath: string;
  estimatedDurationSeconds: number;
  /** The finished file as it was measured. */
  verified: MediaProbe;
  resolution: ExportResolutionOutcome;
  settings: ExportSettings;
  thumbnailPath?: string;
  pipeline: ExportPipeline;
  /** What the edit would have shown of footage that is damaged or gone, in source seconds. */
  lostFootage?: SourceRange[];
  /** The clip's camera recording is missing or cannot be used. */
  lacksCamera?: boolean;
  /** What was not drawn or not used, in whole sentences. */
  warnings?: string[];
}

export interface RenderRequest {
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
  /** What asks for the size, such as "the vertical template". It is named when the finished file has another. */
  requirement: string;
  compose(scene: ExportScene): Promise<ExportComposition>;
}

export interface ExportComposition {
  picture: ExportPicture;
  sound?: CameraSound;
  /** What is not drawn or not heard, in whole sentences. */
  warnings: string[];
}

export async function exportClip(
  runtime: RenderRuntime,
  { clip, outputPath, settings: wished, onProgress }: RenderRequest,
  design: ExportDesign,
): Promise<RenderResult> {
  const settings = normalizeExportSettings(wished);
  const { plan, resolvedOutputPath } = prepareExport(clip, outputPath);

  return inWorkingFolder(runtime, "render", async (folder) => {
    const [opened, { camera, warning: withoutCamera }] = await whenAllEnded([
      openRecording(runtime, clip, plan.sourceDurationSeconds, folder),
      openCameraFootage(runtime.tools, clip, folder),
    ]);
    const recording = opened.video;
    const { picture } = recording;
    const { baseCanvas, framing, requirement } = design;
    const source = framedSourceGeometry(picture, clip.region);
    const resolution = resolveExportResolution({ ...settings, baseCanvas, framing, source });
    const canvas = { width: resolution.width, height: resolution.height };
    const frameRate = settings.frameRate === "source" ? picture.frameRate : settings.frameRate;

    const draw = async (edit: Piece, files: WorkFiles, pipeline: ExportPipeline, staging: string) => {
      const { includeCameraAudio, quality } = settings;
      const painter = new TextPainter(runtime);
      const scene = { clip, recording, edit, canvas, camera, includeCameraAudio, files, painter };
      const { sound, warnings, ...composed } = await design.compose(scene).finally(() => painter.close());
      const video = {
        ...composed,
        sound:
          sound &&
          ((tell?: ProgressListener) => renderSound(runtime.tools, sound, { edit, quality, files }, tell)),
        ...{ edit, canvas, colors: picture.colors, quality, files, outputPath: staging, onProgress },
      };
      const drawn = await writeVideo(runtime, video, pipeline);
      return { ...drawn, warnings: [...warnings, painter.warning] };
    };

    const drawIntact = async (pipeline: ExportPipeline, staging: string, lost = opened.lost) => {
      const segments = segmentsWithFootage(clip, plan, lost);
      const edit = placeOnOutput(segments, frameRate);
      const files = new WorkFiles(folder);
      const { still, broken, warnings } = await draw(edit, files, pipeline, staging).finally(() =>
        assertNotCutOff(opened),
      );
      const found = await findBrokenPictures(runtime.tools, files, recording, broken);
      if (lostTo(segments, found).length > 0)
        return drawIntact(pipeline, staging, joinLost([...lost, ...found]));
      const expected = { ...canvas, requirement };
      const verified = await verifyExport(runtime, staging, expected, pieceSeconds(edit));
      return { still, verified, segments, lost, warnings };
    };
    const { pipeline, value, warning } = await runWithFallback(runtime, (mode) =>
      placeWhenComplete(resolvedOutputPath, (staging) => drawIntact(mode, staging)),
    );

    const { still, verified, segments, lost } = value;
    const thumbnailPath =
      still && (await keepThumbnail(runtime, clip, still, resolvedOutputPath).catch(() => undefined));
    return {
      outputPath: resolvedOutputPath,
      estimatedDurationSeconds: planOutputSeconds(segments),
      verified,
      resolution,
      settings,
      ...(await fileFacts(resolvedOutputPath)),
      thumbnailPath,
      pipeline,
      lostFootage: lostTo(plan.segments, lost),
      lacksCamera: withoutCamera !== undefined,
      warnings: [withoutCamera, warning, ...value.warnings].filter((each) => each !== undefined),
    };
  });
}
