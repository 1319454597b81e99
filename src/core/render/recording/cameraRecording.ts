import { stat } from "node:fs/promises";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { assertSafeAbsoluteMediaPath, CAMERA_EXTENSIONS } from "../programs/mediaPaths.ts";

/** The clip's camera recording, when it is there and can be read. */
export interface CameraRecording {
  path: string;
  /** The source second at which it started; negative when it ran before the screen recording. */
  startSeconds: number;
}

/** A camera that cannot be used is told in the warnings; it never fails an export. */
export async function resolveCameraRecording(
  { webcamPath, webcamOffsetSeconds = 0 }: ClipRecord,
  warnings: string[],
): Promise<CameraRecording | undefined> {
  if (typeof webcamPath !== "string" || !webcamPath.trim()) return undefined;
  try {
    assertSafeAbsoluteMediaPath(webcamPath, "Camera recording path", CAMERA_EXTENSIONS);
    const file = await stat(webcamPath);
    if (!file.isFile() || file.size === 0) throw new Error("it is not a readable media file");
    return { path: webcamPath, startSeconds: Number.isFinite(webcamOffsetSeconds) ? webcamOffsetSeconds : 0 };
  } catch (error) {
    warnings.push(
      `The camera recording at ${webcamPath} could not be used (${describeError(error)}), so this export carries neither its picture nor its sound.`,
    );
    return undefined;
  }
}
