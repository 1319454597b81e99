import { isFilledFile } from "#core/common/index.ts";
import { type RenderService, stillInTime } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";

/** The clip's still, or a new one of `video` if that can be had soon. Never fails. */
export async function ensureClipThumbnail(
  clip: ClipRecord,
  renderer: Pick<RenderService, "createClipThumbnail">,
  video: Pick<ClipRecord, "rawPath" | "durationSeconds">,
  destinationPath: string,
): Promise<string | undefined> {
  if (await isFilledFile(clip.thumbnailPath)) return clip.thumbnailPath;
  const source = { ...clip, exportPath: undefined, segments: [], ...video };
  return stillInTime(renderer.createClipThumbnail(source, destinationPath));
}
