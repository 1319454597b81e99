import { stat } from "node:fs/promises";
import { join } from "node:path";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { holesIn } from "#model/editing/cameraClock.ts";
import type { MediaGap } from "#model/editing/mediaTimeline.ts";
import { type Media, measureMedia } from "../playing/media.ts";
import type { SourceRange } from "../playing/pieces.ts";
import { assertSafeAbsoluteMediaPath, CAMERA_EXTENSIONS } from "../programs/mediaPaths.ts";
import type { MediaTools } from "../programs/mediaTools.ts";

/** The clip's camera recording, when it is there. */
export interface CameraRecording {
  path: string;
  /** None when ffprobe can make nothing of it. */
  media?: Media;
  /** When it started, in seconds since the screen recording did; negative when it ran before. */
  startSeconds: number;
  /** In the screen recording. The camera ran on. */
  holes: readonly MediaGap[];
  /** Where the edit lets it be seen and heard: everywhere without a lane. */
  lane: SourceRange;
  /** Where a merged recording holds footage; any other does all through. */
  filmed?: readonly SourceRange[];
}

/** A camera that cannot be used is told in the warnings; it never fails an export. */
export async function openCameraRecording(
  tools: MediaTools,
  { webcamPath: path, webcamOffsetSeconds = 0, segments, userEdit, merge }: ClipRecord,
  workingDirectory: string,
  warnings: string[],
): Promise<CameraRecording | undefined> {
  if (typeof path !== "string" || !path.trim()) return undefined;
  try {
    assertSafeAbsoluteMediaPath(path, "Camera recording path", CAMERA_EXTENSIONS);
    const file = await stat(path);
    if (!file.isFile() || file.size === 0) throw new Error("it is not a readable media file");
  } catch (error) {
    warnings.push(
      `The camera recording at ${path} could not be used (${describeError(error)}), so this export carries neither its picture nor its sound.`,
    );
    return undefined;
  }
  const lane = userEdit?.webcam;
  const media = lane?.hidden
    ? undefined
    : await measureMedia(tools, await seekable(tools, path, workingDirectory)).catch(() => undefined);
  return {
    path,
    media,
    startSeconds: Number.isFinite(webcamOffsetSeconds) ? webcamOffsetSeconds : 0,
    holes: holesIn({ segments }),
    lane: { start: lane?.startSeconds ?? 0, end: lane?.endSeconds ?? Infinity },
    filmed: merge?.filmed,
  };
}

/** A recording that was written live has no length and no index: every cut would read it from its start. A copy has. */
async function seekable(tools: MediaTools, path: string, workingDirectory: string): Promise<string> {
  if (!/\.(webm|mkv)$/i.test(path)) return path;
  const copy = join(workingDirectory, "camera.mkv");
  return tools.runFfmpeg(["-i", path, "-c", "copy", copy], "concat").then(
    () => copy,
    () => path,
  );
}
