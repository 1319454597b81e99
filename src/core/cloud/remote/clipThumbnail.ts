import { isFilledFile, withTimeLimit } from "#core/common/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";

const STILL_PATIENCE_MS = 5000;

/** The clip's still, or a new one of `video` if that can be had soon. Never fails. */
export async function ensureClipThumbnail(
  clip: ClipRecord,
  renderer: Pick<RenderService, "createClipThumbnail">,
  video: Pick<ClipRecord, "rawPath" | "durationSeconds">,
  destinationPath: string,
): Promise<string | undefined> {
  if (await isFilledFile(clip.thumbnailPath)) return clip.thumbnailPath;
  const source = { ...clip, exportPath: undefined, segments: [], ...video };
  const still = renderer.createClipThumbnail(source, destinationPath);
  return withTimeLimit(still, STILL_PATIENCE_MS, "No still in time.").catch(() => undefined);
}
