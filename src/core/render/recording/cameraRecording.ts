import { stat } from "node:fs/promises";
import { join } from "node:path";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { holesIn } from "#model/editing/cameraClock.ts";
import type { MediaGap } from "#model/editing/mediaTimeline.ts";
import { type Media, measureMedia } from "../playing/media.ts";
import { assertSafeAbsoluteMediaPath, CAMERA_EXTENSIONS } from "../programs/mediaPaths.ts";
import type { MediaTools } from "../programs/mediaTools.ts";

/** The clip's camera recording, when it is there. */
export interface CameraRecording {
  path: string;
  /** None when ffprobe can make nothing of it. */
  media?: Media;
  /** When it started, in seconds since the screen recording did; negative when it ran before. */
  startSeconds: number;
  /** Where the screen recording has holes. The camera ran on through them. */
  holes: readonly MediaGap[];
}

/** A camera recording that cannot be used gives a warning and never fails the export. */
export async function openCameraRecording(
  tools: MediaTools,
  clip: ClipRecord,
  workingDirectory: string,
): Promise<{ camera?: CameraRecording; warning?: string }> {
  const { webcamPath: path, webcamOffsetSeconds = 0 } = clip;
  if (typeof path !== "string" || !path.trim()) return {};
  try {
    assertSafeAbsoluteMediaPath(path, "Camera recording path", CAMERA_EXTENSIONS);
    const file = await stat(path);
    if (!file.isFile() || file.size === 0) throw new Error("it is not a readable media file");
  } catch (error) {
    return {
      warning: `The camera recording at ${path} could not be used (${describeError(error)}), so this export carries neither its picture nor its sound.`,
    };
  }
  const media = await measureMedia(tools, await seekable(tools, path, workingDirectory)).catch(
    () => undefined,
  );
  const startSeconds = Number.isFinite(webcamOffsetSeconds) ? webcamOffsetSeconds : 0;
  return { camera: { path, media, startSeconds, holes: holesIn(clip) } };
}

/** A live recording has no index, so that every cut would read it from its start. Its copy has one. */
async function seekable(tools: MediaTools, path: string, workingDirectory: string): Promise<string> {
  if (!/\.(webm|mkv)$/i.test(path)) return path;
  const copy = join(workingDirectory, "camera.mkv");
  return tools.runFfmpeg(["-i", path, "-c", "copy", copy], "concat").then(
    () => copy,
    () => path,
  );
}
