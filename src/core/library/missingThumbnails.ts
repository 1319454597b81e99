import { isFilledFile } from "#core/common/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import type { ClipChanges } from "./clipChanges.ts";
import type { ClipStore } from "./store/clipStore.ts";

/** Makes the library's picture of every recording that has none, as after a crash or on a full disk. */
export async function backfillThumbnails(
  store: Pick<ClipStore, "listClips" | "getClip">,
  clips: Pick<ClipChanges, "apply">,
  renderer: { createClipThumbnail(clip: ClipRecord): Promise<string | undefined> },
): Promise<{ generated: number; failed: number }> {
  const counts = { generated: 0, failed: 0 };
  // A merged clip has one file and no segments.
  const isRecorded = ({ segments, rawPath, cloudSource }: ListedClip) =>
    !cloudSource && (segments.length > 0 || rawPath !== undefined);
  for (const { id, thumbnailPath: path } of store.listClips(isRecorded)) {
    if (await isFilledFile(path)) continue;
    const clip = store.getClip(id);
    if (!clip) continue;
    try {
      const thumbnailPath = await renderer.createClipThumbnail(clip);
      if (!thumbnailPath) throw new Error("no frame could be read");
      await clips.apply(clip.id, () => ({ thumbnailPath }));
      counts.generated += 1;
    } catch {
      counts.failed += 1;
    }
  }
  return counts;
}
