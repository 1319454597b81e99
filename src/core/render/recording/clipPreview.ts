import type { ClipRecord } from "#model/clip.ts";
import type { SourceRange } from "../playing/pieces.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import { groupSegmentsByInitialization } from "./recordingGroups.ts";
import { openFootage } from "./recordingInPlace.ts";
import { joinByCopy } from "./recordingJoin.ts";

export interface ClipPreview {
  path: string;
  /** Source seconds in which its picture stands still, because their footage is damaged or gone. */
  lostFootage: SourceRange[];
}

/**
 * The whole recording as one playable file, at its captured size and timed in source seconds. Someone waits for it to
 * open, and every picture of the footage has been checked, so the file is not measured once more.
 */
export async function materializeClipPreview(
  runtime: RenderRuntime,
  clip: ClipRecord,
  destinationPath: string,
): Promise<ClipPreview> {
  if (!clip.segments?.length)
    throw new RenderFailure("validate", "This clip has no recorded media to preview.");
  const groups = groupSegmentsByInitialization(clip.segments);
  return inWorkingFolder(runtime, "preview", async (folder) => {
    const { video, lost, failure } = await openFootage(runtime.tools, groups, folder);
    if (!video) throw failure;
    await placeWhenComplete(destinationPath, (staging) => joinByCopy(runtime, [video], staging));
    return { path: destinationPath, lostFootage: lost };
  });
}
