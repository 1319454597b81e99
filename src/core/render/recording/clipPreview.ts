import type { ClipRecord } from "#model/clip.ts";
import type { SourceRange } from "../playing/pieces.ts";
import type { MediaProbe } from "../programs/mediaProbe.ts";
import { inWorkingFolder, placeWhenComplete, type RenderRuntime } from "../programs/runtime.ts";
import { RenderFailure } from "../renderFailure.ts";
import { examineFootage } from "./intactFootage.ts";
import { groupSegmentsByInitialization } from "./recordingGroups.ts";
import { joinRecording } from "./recordingJoin.ts";

export interface MadeMedia {
  path: string;
  probe: MediaProbe;
}

export interface ClipPreview extends MadeMedia {
  /** Source seconds in which its picture stands still, because their footage is damaged or gone. */
  lostFootage: SourceRange[];
}

/** The whole recording as one playable file, at its captured size and timed in source seconds. */
export async function materializeClipPreview(
  runtime: RenderRuntime,
  clip: ClipRecord,
  destinationPath: string,
): Promise<ClipPreview> {
  if (!clip.segments?.length)
    throw new RenderFailure("validate", "This clip has no recorded media to preview.");
  const footage = await examineFootage(groupSegmentsByInitialization(clip.segments));
  const probe = await inWorkingFolder(runtime, "preview", (folder) =>
    placeWhenComplete(destinationPath, async (staging) => {
      await joinRecording(runtime, footage, folder, staging);
      return runtime.tools.probe(staging, "The clip preview");
    }),
  );
  return { path: destinationPath, probe, lostFootage: footage.lost };
}
