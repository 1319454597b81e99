import { stat } from "node:fs/promises";
import { describeError, FULL_DISK, isNodeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { holesIn } from "#model/editing/cameraClock.ts";
import type { MediaGap } from "#model/editing/mediaTimeline.ts";
import { hasPicture, type Media, type MediaFile, measureMedia, type Video } from "../playing/media.ts";
import { openAsOne } from "../programs/concatList.ts";
import { assertSafeAbsoluteMediaPath, CAMERA_EXTENSIONS } from "../programs/mediaPaths.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import { findClusters } from "./liveRecording.ts";

/** The clip's camera recording, when it is there. */
export interface CameraFootage {
  path: string;
  /** None when ffprobe can make nothing of it. */
  media?: Media;
  /** When it started, in seconds since the screen recording did; negative when it ran before. */
  startSeconds: number;
  /** Where the screen recording has holes. The camera ran on through them. */
  holes: readonly MediaGap[];
}

/** Why an export lacks the camera that the clip has recorded; nothing when it does not. */
export async function cameraFault({ webcamPath: path }: ClipRecord): Promise<string | undefined> {
  if (!path?.trim()) return undefined;
  try {
    assertSafeAbsoluteMediaPath(path, "Camera recording path", CAMERA_EXTENSIONS);
    const file = await stat(path);
    if (!file.isFile() || file.size === 0) throw new Error("it is not a readable media file");
    return undefined;
  } catch (error) {
    return `The camera recording at ${path} could not be used (${describeError(error)}), so this export carries neither its picture nor its sound.`;
  }
}

/** A camera recording that cannot be used gives a warning and never fails the export. */
export async function openCameraFootage(
  tools: MediaTools,
  clip: ClipRecord,
  workingDirectory: string,
): Promise<{ camera?: CameraFootage; warning?: string }> {
  const { webcamPath: path, webcamOffsetSeconds = 0 } = clip;
  const warning = await cameraFault(clip);
  if (warning || !path?.trim()) return { warning };
  const media = await openCamera(tools, path, workingDirectory).catch((error) => {
    if (isNodeError(error, FULL_DISK)) throw error;
    return undefined;
  });
  const startSeconds = Number.isFinite(webcamOffsetSeconds) ? webcamOffsetSeconds : 0;
  return { camera: { path, media, startSeconds, holes: holesIn(clip) } };
}

/** Measures a camera recording, of which every moment can be read at once. */
export async function openCamera(tools: MediaTools, path: string, workingDirectory: string): Promise<Media> {
  const media = await measureMedia(tools, path);
  const files = media.isLive && hasPicture(media) ? await openSections(media, workingDirectory) : [];
  return files.length > 0 ? { ...media, files } : media;
}

const SECTION_SECONDS = 30;
/** A cluster's time is rounded to milliseconds. */
const SAME_MOMENT_SECONDS = 0.0015;

/**
 * In a recording that was written live every cut would be read from its start. So it is read in sections, which begin with
 * the clusters that have a key frame first.
 */
async function openSections({ path, picture }: Video, workingDirectory: string): Promise<MediaFile[]> {
  const clusters = await findClusters(path);
  const starts: typeof clusters = [];
  let key = 0;
  for (const cluster of clusters) {
    const { keyFrames } = picture;
    while (key < keyFrames.length && keyFrames[key]!.shown < cluster.second - SAME_MOMENT_SECONDS) key++;
    const beginsWithKey =
      Math.abs((keyFrames[key]?.shown ?? Infinity) - cluster.second) < SAME_MOMENT_SECONDS;
    const isDue = cluster.second - (starts.at(-1)?.second ?? -Infinity) >= SECTION_SECONDS;
    if (beginsWithKey && isDue) starts.push(cluster);
  }
  const head = { path, from: 0, to: clusters[0]?.position };
  const { size } = await stat(path);
  const files: MediaFile[] = [];
  for (const [index, { position, second }] of starts.entries()) {
    const body = { path, from: position, to: starts[index + 1]?.position ?? size };
    files.push({ path: await openAsOne([head, body], workingDirectory), from: second, shift: 0 });
  }
  return files;
}
