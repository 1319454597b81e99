/*
 * Turns a clip and a design into a finished H.264 file that has been measured before it takes its
 * place. The paths, the edit plan and the source files are checked first; then the recording is
 * joined, and everything that reads it happens inside that callback. Each attempt lets the design
 * compose picture and sound for a scene, encodes to a staging path and verifies the result there.
 * One list of warnings passes through the camera lookup, the scene and the pipeline choice into
 * the result.
 */
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { type EditMode, type EditPlan, type EditSegment, validateEditSegments } from "#model/editSegments.ts";
import { type ExportFraming, framedSourceGeometry, resolveExportResolution } from "#model/exportCanvas.ts";
import type { ExportPipeline } from "#model/exportEstimate.ts";
import {
  type ExportResolutionOutcome,
  type ExportSettings,
  normalizeExportSettings,
} from "#model/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { mapSourceRangeToOutputSpans } from "#model/outputTime.ts";
import { type CameraRecording, resolveCameraRecording } from "./cameraRecording.ts";
import type { CameraSound } from "./cameraSound.ts";
import { type ExportPicture, runExport, runWithFallback } from "./exportRun.ts";
import { WorkFiles } from "./filterGraph.ts";
import { assertSafeAbsoluteMp4Path } from "./mediaPaths.ts";
import { durationTolerance, type MediaProbe, measuredFrameRate } from "./mediaProbe.ts";
import type { ProgressListener } from "./mediaTools.ts";
import { groupSegmentsByInitialization, recordedSeconds } from "./recordingGroups.ts";
import { clampPlanToMedia, type Footage, withJoinedRecording } from "./recordingJoin.ts";
import { RenderFailure } from "./renderFailure.ts";
import { placeWhenComplete, type RenderRuntime } from "./runtime.ts";
import { writeThumbnail } from "./stills.ts";

export interface RenderResult {
  outputPath: string;
  /**
   * Taken from the plan as exported, which is shorter than the clip's stored plan when footage was
   * missing at the end.
   */
  estimatedDurationSeconds: number;
  /** The finished file as it was measured. */
  verified: MediaProbe;
  /**
   * For an export at the recording's own size this carries the measured width and height instead
   * of the calculated ones.
   */
  resolution: ExportResolutionOutcome;
  settings: ExportSettings;
  /**
   * Zero when the finished file's size could not be read.
   */
  fileBytes: number;
  /**
   * Absent when no still could be made; the export counts as successful all the same.
   */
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
  /**
   * Called within each attempt, so what it prepares must belong to the scene it is given and not
   * be kept for another one.
   */
  compose(scene: ExportScene): Promise<ExportComposition>;
}

export interface ExportComposition {
  picture: ExportPicture;
  /**
   * Left out when the camera adds no sound.
   */
  sound?: CameraSound;
}

export interface ExportScene {
  clip: ClipRecord;
  recordingPath: string;
  /**
   * Only segments that begin where the joined recording still has a picture, in source seconds.
   */
  segments: readonly EditSegment[];
  canvas: Size;
  camera?: CameraRecording;
  includeCameraAudio: boolean;
  /** What the graph reads beside the footage. */
  files: WorkFiles;
  /**
   * The export's shared list: add to it here and the sentence reaches the caller.
   */
  warnings: string[];
}

export async function exportClip(
  runtime: RenderRuntime,
  { clip, outputPath, settings: wished, onProgress }: ExportRequest,
  design: ExportDesign,
): Promise<RenderResult> {
  // Fills in the settings the caller left out, so the code below and the result work with complete
  // ones.
  const settings = normalizeExportSettings(wished);
  // Use this plan and not the clip's own from here on, since it may have been shortened to the
  // retained footage.
  const { plan, footage, resolvedOutputPath } = await prepareExport(clip, outputPath);
  const warnings: string[] = [];
  const camera = await resolveCameraRecording(clip, warnings);

  return withJoinedRecording(runtime, footage, plan.sourceDurationSeconds, async (joined) => {
    const { baseCanvas, framing, requirement } = design;
    const source = framedSourceGeometry(joined.probe, clip.region);
    const resolution = resolveExportResolution({ ...settings, baseCanvas, framing, source });
    // A design with a canvas must be met to the pixel. Without one, the size follows from the
    // joined recording and the framed region.
    const expected = baseCanvas
      ? { ...sizeOf(resolution), tolerancePixels: 0, requirement }
      : expectedOriginalGeometry(joined.probe, source);
    // Takes the rate from the joined recording itself when the settings ask for the source's.
    const frameRate = settings.frameRate === "source" ? measuredFrameRate(joined.probe) : settings.frameRate;

    const compose = async (pipeline: ExportPipeline, staging: string) => {
      // Compares with the joined file as measured, because the durations declared for its
      // fragments may differ slightly.
      const segments = segmentsWithFootage(plan.segments, joined.probe);
      // Every attempt gets its own set of work files, placed in the joined recording's working
      // directory.
      const files = new WorkFiles(joined.workingDirectory);
      const { path: recordingPath } = joined;
      const { includeCameraAudio, quality } = settings;
      // Drops the tolerance and the requirement, which concern only verification.
      const canvas = sizeOf(expected);
      const scene = { clip, recordingPath, segments, canvas, camera, includeCameraAudio, files, warnings };
      const composition = await design.compose(scene);
      const run = { ...composition, segments, frameRate, quality, files, outputPath: staging, onProgress };
      await runExport(runtime, run, pipeline);
      // Runs while the file is still staged. An error here rejects the placement, so an unfit file
      // does not replace an earlier export.
      return verifyExport(runtime, staging, expected, plan.estimatedDurationSeconds);
    };
    // The staging wraps the whole attempt, so encoding and verification succeed or fail together
    // for one pipeline.
    const { pipeline, value: verified } = await runWithFallback(
      runtime,
      (mode) => placeWhenComplete(resolvedOutputPath, (staging) => compose(mode, staging)),
      warnings,
    );

    const still = writeThumbnail(runtime, resolvedOutputPath, verified.durationSeconds);
    return {
      outputPath: resolvedOutputPath,
      estimatedDurationSeconds: plan.estimatedDurationSeconds,
      verified,
      resolution: baseCanvas ? resolution : { ...resolution, ...sizeOf(verified) },
      settings,
      fileBytes: await fileSize(resolvedOutputPath),
      thumbnailPath: await still.catch(() => undefined),
      pipeline,
      warnings,
    };
  });
}

/**
 * A finished export should not fail over its size in bytes, so an unreadable size becomes 0.
 */
const fileSize = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );

/**
 * Copies only the two sides, so spreading the result cannot carry other fields of a larger object
 * along.
 */
const sizeOf = ({ width, height }: Size): Size => ({ width, height });

/** A plan may reach a little past the recording; segments that begin there have nothing to show. */
function segmentsWithFootage(segments: readonly EditSegment[], recording: MediaProbe): EditSegment[] {
  // The start of the last frame. In 8 s at 30 frames a second it is about 7.97: a segment from 7.9
  // stays, one from 7.98 is dropped. Ends reaching past the recording are left as they are.
  const lastFrame = recording.durationSeconds - 1 / measuredFrameRate(recording);
  return segments.filter(({ start }) => start < lastFrame);
}

/** The camera's sound where the edit lets it be heard; none when it is not wanted or was never recorded. */
export function cameraSoundOfLane(scene: ExportScene): CameraSound | undefined {
  const { clip, camera, segments, warnings } = scene;
  const lane = clip.userEdit?.webcam;
  // Only an explicit true counts as recorded sound; an undefined flag means none.
  if (!scene.includeCameraAudio || !camera || clip.webcamHasAudio !== true || lane?.hidden) return undefined;
  // The lane is given in source seconds, while the sound is placed on the export's clock. Cuts can
  // split it into several spans or leave none.
  const windows = lane && mapSourceRangeToOutputSpans(segments, lane.startSeconds, lane.endSeconds);
  // Without a lane the windows are undefined, which passes this test and sets no limit. Only an
  // empty list, a lane cut away entirely, goes on to the warning.
  if (windows?.length !== 0) return { ...camera, windows };
  warnings.push(
    "The camera lane falls in footage this edit removed, so the export carries no sound from it.",
  );
  return undefined;
}

/**
 * The footage is either one joined file or groups of fragments, never both.
 */
interface PreparedExport {
  plan: EditPlan;
  footage: Footage;
  resolvedOutputPath: string;
}

/** Checks everything that can be checked before a program runs. */
async function prepareExport(clip: ClipRecord, outputPath: string): Promise<PreparedExport> {
  assertSafeAbsoluteMp4Path(outputPath, "Output path");
  // The user's edit wins only if it has segments; an empty one falls back to the automatic plan.
  const edited = Boolean(clip.userEdit?.segments?.length);
  const wholePlan = edited ? clip.userEdit : clip.autoEdit;
  // A merged clip's recording is one file; it never had fragments.
  const joinedPath = clip.segments?.length ? undefined : clip.rawPath;
  // The recording comes from fragments or, when there are none, from the raw file. With neither
  // there is nothing to read.
  if (!clip.segments?.length && !joinedPath)
    throw new TypeError("ClipRecord must contain at least one media segment");
  if (!wholePlan?.segments?.length) throw new TypeError("ClipRecord must contain a non-empty auto-edit plan");
  // Both durations serve as yardsticks further down, for missing footage and for the finished
  // length, so they must be real lengths.
  assertPositive(wholePlan.sourceDurationSeconds, "Auto-edit source duration");
  assertPositive(wholePlan.estimatedDurationSeconds, "Auto-edit estimated duration");
  assertRenderableEditPlan(
    wholePlan.segments,
    wholePlan.sourceDurationSeconds,
    edited ? "user" : "automatic",
  );

  const groups = joinedPath ? [] : groupSegmentsByInitialization(clip.segments);
  // Made absolute and normalized like the source paths, so that different spellings of one path
  // compare as equal.
  const resolvedOutputPath = resolve(outputPath);
  // A group's initialization file is needed to read its fragments, so it is checked and protected
  // like them.
  const fragments = groups.flatMap((group) => [
    group.initializationPath,
    ...group.segments.map((segment) => segment.path),
  ]);
  // The set drops repeats, so a file named twice is examined once.
  const sources = new Set([...fragments, ...(joinedPath ? [joinedPath] : [])].map((path) => resolve(path)));
  // The raw file and the camera file must not be overwritten either, but they need not exist: only
  // the sources proper are checked on disk.
  const kept = [clip.rawPath, clip.webcamPath].flatMap((path) => (path ? [resolve(path)] : []));
  if (sources.has(resolvedOutputPath) || kept.includes(resolvedOutputPath))
    throw new TypeError("Output path must not overwrite a source segment");
  await Promise.all([...sources].map(assertSourceFile));

  // A single file declares no fragment lengths to compare with, so its plan is passed on
  // unchanged.
  if (joinedPath) return { plan: wholePlan, footage: { type: "file", path: joinedPath }, resolvedOutputPath };
  const plan = planForFootage(wholePlan, recordedSeconds(groups), groups.length);
  return { plan, footage: { type: "fragments", groups }, resolvedOutputPath };
}

/**
 * Checks as an automatic plan unless told otherwise; exportClip passes the mode of the plan it has
 * chosen.
 */
export const assertRenderableEditPlan = (
  segments: readonly EditSegment[] | undefined,
  sourceDurationSeconds?: number,
  mode: EditMode = "automatic",
): void => validateEditSegments(segments, sourceDurationSeconds, mode);

function assertPositive(value: number, label: string): void {
  // Also rejects NaN and infinity, which a plain comparison with zero would not both catch.
  if (!(Number.isFinite(value) && value > 0)) throw new RangeError(`${label} must be greater than zero`);
}

/**
 * A source must be a regular file with content; finding out here gives an error that names the
 * path instead of a later ffmpeg failure.
 */
async function assertSourceFile(path: string): Promise<void> {
  const file = await stat(path).catch(() => undefined);
  if (!file) throw new RenderFailure("validate", `Segment file does not exist: ${path}`);
  if (!file.isFile()) throw new RenderFailure("validate", `Segment path is not a file: ${path}`);
  if (file.size === 0) throw new RenderFailure("validate", `Segment file is empty: ${path}`);
}

/**
 * The larger of the two limits applies: 3 s for plans up to 20 s, 15 percent beyond that, so a 60
 * s plan may lose up to 9 s.
 */
const CLAMP_SECONDS = 3;
const CLAMP_RATIO = 0.15;

/** A little footage missing at the end shortens the plan; more would cut the clip from the wrong moments. */
function planForFootage(plan: EditPlan, declared: number, groupCount: number): EditPlan {
  const planned = plan.sourceDurationSeconds;
  const shortfall = planned - declared;
  // Also covers footage longer than planned, where the shortfall is negative.
  if (shortfall <= durationTolerance(planned)) return plan;
  const covers = `The edit plan covers ${planned.toFixed(2)}s but only ${declared.toFixed(2)}s of footage was retained`;
  // With several groups even a small loss is refused, since the total does not tell which group it
  // belongs to and later moments could have shifted. With one group, 6 s retained of 8 planned is
  // within the limit and the plan is shortened.
  if (groupCount > 1 || shortfall > Math.max(CLAMP_SECONDS, planned * CLAMP_RATIO))
    throw new RenderFailure(
      "validate",
      `${covers} (${shortfall.toFixed(2)}s missing across ${groupCount} recording group(s)). Refusing to export a clip cut from the wrong moments.`,
    );
  const clamped = clampPlanToMedia(plan, declared);
  // Happens when all the planned segments lie in the missing end.
  if (clamped.segments.length === 0)
    throw new RenderFailure(
      "validate",
      `${covers}, and no part of the plan falls inside it. There is nothing to export.`,
    );
  return clamped;
}

/** What a finished export must measure. */
interface ExpectedGeometry extends Size {
  /**
   * How far each side may differ from the expected size; 0 demands an exact match.
   */
  tolerancePixels: number;
  requirement: string;
}

function expectedOriginalGeometry(joined: Size, framed: Size): ExpectedGeometry {
  // Equal sides mean the region leaves nothing out, so the export must match the recording
  // exactly.
  if (framed.width === joined.width && framed.height === joined.height)
    return {
      ...sizeOf(joined),
      tolerancePixels: 0,
      requirement: "an original-size export of this recording",
    };
  // A framed region can have fractional sides, and rounding may move them a little. A width of
  // 101.5 is expected as 101, and 99 to 103 pass.
  return {
    width: Math.floor(framed.width),
    height: Math.floor(framed.height),
    tolerancePixels: 2,
    requirement: "an original-size export of the framed region",
  };
}

async function verifyExport(
  { tools }: RenderRuntime,
  path: string,
  expected: ExpectedGeometry,
  plannedSeconds: number,
): Promise<MediaProbe> {
  // Measures the file itself, because an exit code of 0 does not prove that all the footage
  // arrived.
  const probe = await tools.probe(path, "The exported clip");
  const { codec, width, height, durationSeconds } = probe;
  const fail = (message: string) => new RenderFailure("verify", message);
  // An empty codec name fails here as well and is reported as unknown.
  if (!codec.toLowerCase().startsWith("h264"))
    throw fail(`The exported clip is ${codec || "an unknown codec"}, not H.264.`);

  const { tolerancePixels, requirement } = expected;
  const near = (measured: number, wanted: number) => Math.abs(measured - wanted) <= tolerancePixels;
  // Each side is judged separately, so one wrong side is enough to fail.
  if (!near(width, expected.width) || !near(height, expected.height)) {
    const within = tolerancePixels > 0 ? ` (within ${tolerancePixels}px)` : "";
    throw fail(
      `The exported clip is ${width}x${height} but ${requirement} requires ${expected.width}x${expected.height}${within}.`,
    );
  }
  // Compares with the plan as exported, so a plan shortened earlier does not fail here. Too long
  // counts as much as too short.
  if (Math.abs(durationSeconds - plannedSeconds) > durationTolerance(plannedSeconds))
    throw fail(
      `The exported clip is ${durationSeconds.toFixed(2)}s but the edit plan called for ${plannedSeconds.toFixed(2)}s. FFmpeg exited 0 while losing footage, so the export is not usable.`,
    );
  return probe;
}
