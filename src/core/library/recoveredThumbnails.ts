import { isFilledFile } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipChanges } from "./clipChanges.ts";
import type { ClipStore } from "./store/clipStore.ts";

/** Stands in the evidence of every clip rebuilt from a manifest. */
const RECOVERY_EVIDENCE = "recovered from the native capture manifest";

/** Gives recordings that were brought back after a crash the library still they lack. */
export async function backfillRecoveredThumbnails(
  store: Pick<ClipStore, "getClips">,
  clips: Pick<ClipChanges, "apply">,
  renderer: { createClipThumbnail(clip: ClipRecord): Promise<string | undefined> },
): Promise<{ generated: number; failed: number }> {
  const counts = { generated: 0, failed: 0 };
  for (const clip of store.getClips(isRecovered)) {
    if (await isFilledFile(clip.thumbnailPath)) continue;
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

const isRecovered = ({ segments, detection }: ClipRecord): boolean =>
  segments.length > 0 &&
  (detection?.evidence?.some((line) => line.toLowerCase().includes(RECOVERY_EVIDENCE)) ?? false);
