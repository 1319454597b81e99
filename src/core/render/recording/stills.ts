import { createHash } from "node:crypto";
import { stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { ClipRecord } from "#model/clip.ts";
import { effectiveRegion } from "#model/exportCanvas.ts";
import type { Rect } from "#model/geometry.ts";
import { fractionalCrop } from "../programs/filterText.ts";
import { assertSafeAbsolutePath } from "../programs/mediaPaths.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import {
  fragmentSeconds,
  groupSegmentsByInitialization,
  materializeSegmentGroups,
  type RecordingGroup,
} from "./recordingGroups.ts";

/** JPEG stills for the library and for finished exports. A clip without one is still a good clip. */

const STILL_WIDTH = 640;
const END_MARGIN_SECONDS = 0.2;
const JPEG_MATRIX = "bt601";

export interface StillOptions {
  seekSeconds?: number;
  /** The part of the picture to show. */
  region?: Rect;
}

/** One frame of a video, its middle unless told otherwise; none when ffmpeg finds no frame. */
export async function writeThumbnail(
  { tools, thumbnailRoot }: RenderRuntime,
  videoPath: string,
  durationSeconds: number,
  destinationPath = join(thumbnailRoot, `${basename(videoPath).replace(/\.mp4$/i, "")}.jpg`),
  { seekSeconds, region }: StillOptions = {},
): Promise<string | undefined> {
  assertJpegPath(destinationPath);
  const middle = Math.max(
    0,
    Math.min(durationSeconds / 2, Math.max(0, durationSeconds - END_MARGIN_SECONDS)),
  );
  const framed = effectiveRegion(region);
  const filters = [
    ...(framed ? [fractionalCrop(framed)] : []),
    `scale=${STILL_WIDTH}:-2:out_color_matrix=${JPEG_MATRIX}`,
  ].join(",");
  // Without "-update" ffmpeg takes a "%" in the path for the place of a picture's number.
  const oneFrame = ["-frames:v", "1", "-update", "1", "-vf", filters, "-q:v", "4"];
  const seek = (seekSeconds ?? middle).toFixed(3);
  try {
    await placeWhenComplete(destinationPath, async (staging) => {
      // More threads would only decode frames behind the one that is wanted.
      const input = ["-threads", "1", "-ss", seek, "-i", videoPath];
      await tools.runFfmpeg([...input, ...oneFrame, staging], "thumbnail");
      if (!(await isFilledFile(staging))) throw new NoFrame();
    });
    return destinationPath;
  } catch (error) {
    if (error instanceof NoFrame || error instanceof RenderFailure) return undefined;
    throw error;
  }
}

class NoFrame extends Error {}

function assertJpegPath(path: string): void {
  assertSafeAbsolutePath(path, "Thumbnail path");
  if (![".jpg", ".jpeg"].includes(extname(path).toLowerCase()))
    throw new TypeError("Thumbnail path must point to a JPEG file");
}

const isFilledFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (file) => file.isFile() && file.size > 0,
    () => false,
  );

/** The library's still of a clip. One that is there already is never made again. */
export async function createClipThumbnail(
  runtime: RenderRuntime,
  clip: ClipRecord,
  destinationPath = join(runtime.thumbnailRoot, `clip-${digestOf(clip.id)}.jpg`),
): Promise<string | undefined> {
  if (await isFilledFile(destinationPath)) return destinationPath;
  const videos = [
    { path: clip.rawPath, region: clip.region },
    // An export already carries the crop.
    { path: clip.exportPath, region: undefined },
  ];
  for (const { path, region } of videos) {
    if (!path) continue;
    const still = await writeThumbnail(runtime, path, clip.durationSeconds, destinationPath, {
      region,
    }).catch(() => undefined);
    if (still) return still;
  }
  if (!clip.segments?.length) return undefined;
  return inWorkingFolder(runtime, "thumbnail", async (folder) => {
    const fragment = middleFragment(groupSegmentsByInitialization(clip.segments));
    const [path] = await materializeSegmentGroups([fragment], folder);
    return writeThumbnail(runtime, path!, clip.durationSeconds, destinationPath, {
      seekSeconds: 0,
      region: clip.region,
    });
  });
}

const digestOf = (id: string) => createHash("sha256").update(id, "utf8").digest("hex").slice(0, 20);

/** The fragment in which the recording's midpoint lies, as a group of its own. */
function middleFragment(groups: readonly RecordingGroup[]): RecordingGroup {
  const fragments = groups.flatMap((group) =>
    group.segments.map((segment) => ({ ...group, segments: [segment] })),
  );
  const lengths = fragments.map(({ segments }) => fragmentSeconds(segments[0]!));
  let untilMiddle = lengths.reduce((sum, length) => sum + length, 0) / 2;
  const index = lengths.findIndex((length) => {
    if (length > untilMiddle) return true;
    untilMiddle -= length;
    return false;
  });
  return fragments.at(index)!;
}
