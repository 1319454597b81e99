import { copyFile, readdir, rm, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { isFilledFile, markOfClip, withTimeLimit } from "#core/common/index.ts";
import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import { effectiveRegion } from "#model/exporting/exportCanvas.ts";
import type { Rect } from "#model/geometry.ts";
import { hasPicture, measureMedia } from "../playing/media.ts";
import { placeOnOutput } from "../playing/pieces.ts";
import { playVideo } from "../playing/playback.ts";
import { addressOf } from "../programs/concatList.ts";
import { FilterGraph, WorkFiles } from "../programs/filterGraph.ts";
import { filterNumber, fractionalCrop } from "../programs/filterText.ts";
import { removeUnfinished } from "../programs/leftovers.ts";
import { assertSafeAbsolutePath } from "../programs/mediaPaths.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import { firstIntact, openRun } from "./intactFootage.ts";
import { fragmentSeconds } from "./recordingGroups.ts";

/** JPEG stills for the library and for finished exports. A clip without one is still a good clip. */

const PATIENCE_MS = 5000;
const END_MARGIN_SECONDS = 0.2;
/** The names that stills get here: of a clip's recording, and of its exports. */
const STILL = /^clip-[0-9a-f]{20}\.jpg$|-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-.+\.jpg$/;
const TO_JPEG = "scale=640:-2:out_color_matrix=bt601";

/** The still, or none when it cannot be had soon, as it may stand in line behind long exports. Never fails. */
export const stillInTime = (still: Promise<string | undefined>): Promise<string | undefined> =>
  withTimeLimit(still, PATIENCE_MS, "No still in time.").catch(() => undefined);

/** The middle, but never too near the end. */
export const stillSecond = (durationSeconds: number): number =>
  Math.max(0, Math.min(durationSeconds / 2, durationSeconds - END_MARGIN_SECONDS));

/** The still of a video that has a frame at every moment, as an export does; none when ffmpeg finds no frame. */
function writeStillAt(
  runtime: RenderRuntime,
  videoPath: string,
  second: number,
  destinationPath: string,
): Promise<string | undefined> {
  // With more threads ffmpeg would also decode the frames after the wanted one.
  const input = ["-threads", "1", "-ss", filterNumber(second), "-i", videoPath];
  return writeStill(runtime, [...input, "-vf", TO_JPEG], destinationPath);
}

/** Makes a still the thumbnail of a finished export. */
export async function keepThumbnail(
  runtime: RenderRuntime,
  clip: ClipRecord,
  stillPath: string,
  exportPath: string,
): Promise<string> {
  const path = thumbnailPathOf(runtime, clip, exportPath);
  await placeWhenComplete(path, (staging) => copyFile(stillPath, staging));
  return path;
}

/** The thumbnail of an export that was rendered elsewhere. */
export const writeThumbnail = (
  runtime: RenderRuntime,
  clip: ClipRecord,
  video: { path: string; durationSeconds: number },
  destinationPath = thumbnailPathOf(runtime, clip, video.path),
): Promise<string | undefined> =>
  writeStillAt(runtime, video.path, stillSecond(video.durationSeconds), destinationPath);

function thumbnailPathOf({ thumbnailRoot }: RenderRuntime, { id, merge }: ClipRecord, exportPath: string) {
  // A merged clip's export is named like that of its last trade, and all stills share one folder.
  const ending = merge ? `-${markOfClip(id)}.jpg` : ".jpg";
  return join(thumbnailRoot, basename(exportPath).replace(/\.mp4$/i, ending));
}

/** Draws what was on screen at that second. The recorder may have written no frame then, and a seek finds the next. */
async function writeRecordedStill(
  runtime: RenderRuntime,
  { path, second, region }: { path: string; second: number; region?: Rect },
  destinationPath: string,
): Promise<string | undefined> {
  const video = await measureMedia(runtime.tools, path).catch(() => undefined);
  if (!video || !hasPicture(video)) return undefined;
  return inWorkingFolder(runtime, "thumbnail", async (folder) => {
    const graph = new FilterGraph(new WorkFiles(folder), 1);
    const oneFrame = placeOnOutput([{ start: second, end: second + 1, speed: 1 }], 1);
    return drawStill(runtime, graph, playVideo(graph, video, oneFrame, { region }), destinationPath);
  });
}

/** The still of the first frame that the graph draws. */
export async function drawStill(
  runtime: RenderRuntime,
  graph: FilterGraph,
  frames: string,
  destinationPath: string,
): Promise<string | undefined> {
  const still = graph.chain([frames], ["trim=end_frame=1", "setpts=PTS-STARTPTS", TO_JPEG]);
  return writeStill(runtime, [...(await graph.arguments()), "-map", `[${still}]`], destinationPath);
}

async function writeStill(
  { tools }: RenderRuntime,
  picture: readonly string[],
  destinationPath: string,
): Promise<string | undefined> {
  assertJpegPath(destinationPath);
  // Without "-update" ffmpeg takes a "%" in the path for the place of a picture's number.
  const oneFrame = ["-frames:v", "1", "-update", "1", "-q:v", "4", "-threads", "1"];
  try {
    await placeWhenComplete(destinationPath, async (staging) => {
      await tools.runFfmpeg([...picture, ...oneFrame, staging], "thumbnail");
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

const recordingsStillOf = ({ id }: Pick<ClipRecord, "id">): string => `clip-${markOfClip(id)}.jpg`;

/** Whether the clip's still may show what its exported video leaves out. */
export const isRecordingsStill = (clip: Pick<ClipRecord, "id" | "thumbnailPath">): boolean =>
  basename(clip.thumbnailPath ?? "") === recordingsStillOf(clip);

/** The library's still of a clip. One that is there already is never made again. */
export async function createClipThumbnail(
  runtime: RenderRuntime,
  clip: ClipRecord,
  destinationPath = join(runtime.thumbnailRoot, recordingsStillOf(clip)),
): Promise<string | undefined> {
  if (await isFilledFile(destinationPath)) return destinationPath;
  const { rawPath, exportPath, durationSeconds, region } = clip;
  const second = stillSecond(durationSeconds);
  const none = () => undefined;
  const still =
    (rawPath &&
      (await writeRecordedStill(runtime, { path: rawPath, second, region }, destinationPath).catch(none))) ||
    // An export already carries the crop.
    (exportPath && (await writeStillAt(runtime, exportPath, second, destinationPath).catch(none)));
  if (still) return still;
  if (!clip.segments?.length) return undefined;
  return inWorkingFolder(runtime, "thumbnail", async (folder) => {
    const middle = await firstIntact(runtime.tools, middleFirst(clip.segments), folder);
    const path = await openRun(middle, folder);
    const framed = effectiveRegion(region);
    const filters = [...(framed ? [fractionalCrop(framed)] : []), TO_JPEG].join(",");
    return writeStill(runtime, ["-threads", "1", "-i", addressOf(path), "-vf", filters], destinationPath);
  });
}

/** The fragment in which the recording's middle lies, and then the others. */
function middleFirst(segments: readonly SegmentRef[]): SegmentRef[] {
  const inOrder = segments.toSorted((a, b) => a.startedAt - b.startedAt);
  let left = inOrder.reduce((sum, segment) => sum + fragmentSeconds(segment), 0) / 2;
  const middle = inOrder.find((segment) => {
    left -= fragmentSeconds(segment);
    return left < 0;
  });
  return [middle ?? inOrder.at(-1)!, ...inOrder];
}

/** Deletes a clip's still, also one in the folder that all computers shared, where no later start looks for it. */
export async function removeStill(path = ""): Promise<void> {
  if (STILL.test(basename(path))) await rm(path, { force: true });
}

/** Deletes the stills that no clip shows, as it was deleted or exported anew. Those of this run may not be noted yet. */
export async function removeSpareStills(
  { thumbnailRoot }: RenderRuntime,
  shown: readonly (string | undefined)[],
): Promise<void> {
  await removeUnfinished(thumbnailRoot);
  const names = new Set(shown.map((path) => path && basename(path)));
  for (const name of await readdir(thumbnailRoot).catch(() => [])) {
    if (names.has(name) || !STILL.test(name)) continue;
    const path = join(thumbnailRoot, name);
    const { mtimeMs } = await stat(path);
    if (mtimeMs < performance.timeOrigin) await rm(path);
  }
}
