import { mkdir } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { describeError } from "#core/common/index.ts";
import {
  canUseHardwarePipeline,
  hasPicture,
  type Media,
  type MediaProbe,
  type ProgressListener,
  placeWhenComplete,
  RenderFailure,
  type RenderService,
  type SequencePart,
  type Video,
} from "#core/render/index.ts";
import type { ClipRecord, MergeInfo } from "#model/clip.ts";
import { roundSeconds } from "#model/editing/outputTime.ts";
import { type CameraUse, commonStretches, type SourceRange } from "#model/effectiveEdit.ts";
import { effectiveRegion, evenDown, framedPixels } from "#model/exporting/exportCanvas.ts";
import type { Rect, Size } from "#model/geometry.ts";
import { regionsMatch } from "./mergedClip.ts";
import { attempt, MergeFailure } from "./mergeFailure.ts";

/** Joins the recordings of a merge into one, by copying where they are alike, and their cameras into one track. */

export interface MergeJoinPart {
  video: Video;
  region?: Rect;
}

export interface MergeJoinResult {
  probe: MediaProbe;
  join: "copy" | "normalized";
}

export interface MergeCameraPart {
  durationSeconds: number;
  /** Where the clip's own video shows it and lets it be heard, in seconds of the part. */
  camera?: CameraUse & {
    video: Video;
    /** Where the camera starts on the part's own timeline; negative when it was already rolling. */
    offsetSeconds: number;
  };
}

type Report = (ratio: number) => void;

const JOIN_TOLERANCE_SECONDS = 0.5;
const JOIN_TOLERANCE_RATIO = 0.01;
const CAMERA_FRAME_RATE = 30;
const COPY_ATTEMPT_PROGRESS_SHARE = 0.2;
const BOUNDARY_FAILURE = /error|invalid|corrupt|missing reference/i;
const BOUNDARY_CHECK_SECONDS = 2;
const COMPLAINT_LENGTH = 500;
/** The share by which equal frame rates may differ, as no recorder keeps its rate exactly. */
const LIKE_FRAME_RATE = 0.01;

export class ClipMergeMedia {
  constructor(
    private readonly renderer: RenderService,
    private readonly platform: string = process.platform,
  ) {}

  /** A folder for what is opened here, which is gone afterwards. */
  inWorkingFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
    return this.renderer.inWorkingFolder(work);
  }

  /** The clip's recording, which is read where it lies, and what of it must not be shown. */
  async open(
    clip: ClipRecord,
    workingFolder: string,
  ): Promise<{ video: Video; lost: readonly SourceRange[] }> {
    if (clip.segments.length > 0) return this.renderer.openRecording(clip, workingFolder);
    if (!clip.rawPath) throw new Error("Velmora could not find this clip's footage on disk.");
    return { video: await this.probe(clip.rawPath), lost: clip.lostFootage ?? [] };
  }

  openCamera(path: string, workingFolder: string): Promise<Video> {
    return this.measured(path, this.renderer.openCamera(path, workingFolder));
  }

  probe(path: string): Promise<Video> {
    return this.measured(path, this.renderer.measure(path));
  }

  private async measured(path: string, measuring: Promise<Media>): Promise<Video> {
    const name = basename(path);
    const media = await measuring.catch((error: unknown) => {
      const complaint = error instanceof RenderFailure && error.stderr.trim().slice(-COMPLAINT_LENGTH);
      throw new MergeFailure(
        `Could not measure ${name}: ${complaint || describeError(error)}`,
        "prepare",
        error,
      );
    });
    if (!hasPicture(media)) throw new MergeFailure(`${name} has no video to merge.`, "prepare");
    if (!(media.durationSeconds > 0))
      throw new MergeFailure(`${name} reports no duration, so it cannot be merged.`, "prepare");
    return media;
  }

  async join(
    parts: readonly MergeJoinPart[],
    outputPath: string,
    onProgress: Report,
    signal?: AbortSignal,
  ): Promise<MergeJoinResult> {
    if (parts.length === 0) throw new MergeFailure("A merge needs at least one clip to join.", "join");
    await mkdir(dirname(outputPath), { recursive: true });
    const joining = placeWhenComplete<MergeJoinResult>(outputPath, async (staging) => {
      const tryCopy = sourcesAreAlike(parts);
      const copyShare = tryCopy ? COPY_ATTEMPT_PROGRESS_SHARE : 0;
      const copied =
        tryCopy && (await this.copyJoin(parts, staging, progressWithin(onProgress, 0, copyShare), signal));
      if (copied) return { probe: copied, join: "copy" };
      const tell = progressWithin(onProgress, copyShare, 1);
      const probe = await this.normalizeJoin(parts, staging, tell, signal);
      return { probe, join: "normalized" };
    });
    return attempt(joining, "join", "The clips could not be joined");
  }

  /** One track as long as the whole merge, black and silent wherever no clip shows its camera or lets it be heard. */
  async mergeCameras(
    parts: readonly MergeCameraPart[],
    outputPath: string,
    onProgress: Report,
    signal?: AbortSignal,
  ): Promise<Required<Pick<MergeInfo, "filmed" | "voiced">>> {
    const cameras = parts.flatMap(({ camera }) => camera?.video ?? []);
    const pieces = parts.flatMap(cameraPieces);
    const voiced = stretchesOf(pieces, ({ video }) => video?.hasAudio);
    const sequence = {
      parts: pieces,
      size: sizeHolding(cameras.map(({ picture }) => picture)),
      frameRate: CAMERA_FRAME_RATE,
      crf: 23,
      audioBitrate: voiced.length > 0 ? "128k" : undefined,
    };
    await mkdir(dirname(outputPath), { recursive: true });
    const merging = placeWhenComplete(outputPath, (staging) =>
      this.renderer.renderSequence(sequence, staging, progressWithin(onProgress, 0, 1), signal),
    );
    await attempt(merging, "camera", "The camera tracks could not be merged");
    return { filmed: stretchesOf(pieces, ({ video }) => video?.picture), voiced };
  }

  /** Joins without encoding; nothing when the result does not hold up and must be encoded after all. */
  private async copyJoin(
    parts: readonly MergeJoinPart[],
    staging: string,
    onProgress: ProgressListener,
    signal?: AbortSignal,
  ): Promise<MediaProbe | undefined> {
    const videos = parts.map(({ video }) => video);
    await this.renderer.joinByCopy(videos, staging, onProgress, signal);
    const giveUp = (reason: string, detail = "") =>
      void console.warn(`[merge] ${reason}; re-encoding`, detail);

    let boundary = 0;
    for (const { durationSeconds } of videos.slice(0, -1)) {
      boundary += durationSeconds;
      const { stderr } = await this.renderer.runFfmpegCapture(
        boundaryCheckArguments(staging, boundary),
        "verify",
      );
      if (BOUNDARY_FAILURE.test(stderr))
        return giveUp(
          `the copied join does not decode at ${boundary.toFixed(2)}s`,
          stderr.trim().slice(-COMPLAINT_LENGTH),
        );
    }
    const joined = await this.renderer.probe(staging, "The merged source");
    const expected = secondsOf(parts);
    if (isAsLong(joined, expected)) return joined;
    return giveUp(
      `the copied join is ${joined.durationSeconds.toFixed(2)}s of an expected ${expected.toFixed(2)}s`,
    );
  }

  private async normalizeJoin(
    parts: readonly MergeJoinPart[],
    staging: string,
    onProgress: ProgressListener,
    signal?: AbortSignal,
  ): Promise<MediaProbe> {
    const { renderer } = this;
    const sequence = {
      parts: parts.map((part) => ({ ...part, seconds: part.video.durationSeconds })),
      size: sizeHolding(parts.map(({ video, region }) => framedPixels(video.picture, region))),
      frameRate: Math.max(...parts.map(({ video }) => video.picture.frameRate)),
      crf: 18,
    };
    const decodeOnVideoToolbox =
      this.platform === "darwin" && canUseHardwarePipeline(await renderer.ffmpegEncoders());
    try {
      await renderer.renderSequence({ ...sequence, decodeOnVideoToolbox }, staging, onProgress, signal);
    } catch (error) {
      if (!decodeOnVideoToolbox || signal?.aborted) throw error;
      console.warn("[merge] the hardware-decoded join failed; retrying in software", error);
      await renderer.renderSequence(sequence, staging, onProgress, signal);
    }
    const joined = await renderer.probe(staging, "The merged source");
    const expected = secondsOf(parts);
    if (isAsLong(joined, expected)) return joined;
    throw new MergeFailure(
      `The joined clip is ${joined.durationSeconds.toFixed(2)}s but the parts add up to ${expected.toFixed(2)}s. FFmpeg finished while losing footage, so the merge is not usable.`,
      "join",
    );
  }
}

const secondsOf = (parts: readonly MergeJoinPart[]) =>
  parts.reduce((sum, { video }) => sum + video.durationSeconds, 0);

const isAsLong = ({ durationSeconds }: MediaProbe, expected: number) =>
  Math.abs(durationSeconds - expected) <= Math.max(JOIN_TOLERANCE_SECONDS, expected * JOIN_TOLERANCE_RATIO);

/** A size into which each of these fits. */
const sizeHolding = (sizes: readonly Size[]): Size => ({
  width: evenDown(Math.max(...sizes.map(({ width }) => width))),
  height: evenDown(Math.max(...sizes.map(({ height }) => height))),
});

const progressWithin =
  (report: Report, from: number, to: number): ProgressListener =>
  ({ ratio }) =>
    report(from + (to - from) * ratio);

const boundaryCheckArguments = (path: string, boundarySeconds: number): string[] => {
  const start = Math.max(0, boundarySeconds - 1).toFixed(3);
  return ["-v", "error", "-ss", start, "-t", String(BOUNDARY_CHECK_SECONDS), "-i", path, "-f", "null", "-"];
};

/** Alike recordings can be joined without encoding them again. */
function sourcesAreAlike(parts: readonly MergeJoinPart[]): boolean {
  const first = parts[0]!;
  const { encoding, frameRate } = first.video.picture;
  return parts.every(
    ({ video: { picture }, region }) =>
      picture.encoding === encoding &&
      Math.abs(picture.frameRate / frameRate - 1) <= LIKE_FRAME_RATE &&
      regionsMatch(effectiveRegion(region), effectiveRegion(first.region)),
  );
}

/** Shorter pieces are what rounding leaves over. */
const SHORTEST_PIECE_SECONDS = 0.001;

/** The camera's own picture and sound, each where the clip's video has it. */
export function cameraPieces({ durationSeconds, camera }: MergeCameraPart): SequencePart[] {
  if (!camera) return [{ seconds: durationSeconds }];
  const { offsetSeconds, video } = camera;
  const ran = {
    start: Math.max(0, offsetSeconds),
    end: Math.min(durationSeconds, offsetSeconds + video.durationSeconds),
  };
  const [seen, heard] = [commonStretches(camera.seen, ran), commonStretches(camera.heard, ran)];
  const changes = [...seen, ...heard].flatMap(({ start, end }) => [start, end]);
  const starts = [...new Set([0, ...changes])].sort((a, b) => a - b);
  return starts.flatMap((start, index) => {
    const seconds = (starts[index + 1] ?? durationSeconds) - start;
    if (seconds < SHORTEST_PIECE_SECONDS) return [];
    const isIn = (stretches: SourceRange[]) =>
      stretches.some((each) => each.start <= start && each.end > start);
    const picture = isIn(seen) ? video.picture : undefined;
    const hasAudio = video.hasAudio && isIn(heard);
    if (!picture && !hasAudio) return [{ seconds }];
    return [{ seconds, video: { ...video, picture, hasAudio }, from: start - offsetSeconds }];
  });
}

/** The stretches of such pieces, joined where one follows another. */
function stretchesOf(
  pieces: readonly SequencePart[],
  isSuch: (piece: SequencePart) => unknown,
): SourceRange[] {
  const stretches: SourceRange[] = [];
  let at = 0;
  for (const piece of pieces) {
    const start = at;
    at = roundSeconds(at + piece.seconds);
    const last = stretches.at(-1);
    if (!isSuch(piece)) continue;
    if (last?.end === start) last.end = at;
    else stretches.push({ start, end: at });
  }
  return stretches;
}
