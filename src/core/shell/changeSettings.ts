import type { CaptureController } from "#core/capture/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import type { AppSettings } from "#model/settings.ts";

/**
 * Changes settings for everybody: the session takes them over, and tells page and pill. One that cannot be written, as
 * on a full disk, holds all the same until the application ends.
 */
export async function changeSettings(
  { store, controller }: { store: ClipStore; controller: CaptureController },
  patch: Parameters<ClipStore["updateSettings"]>[0],
): Promise<AppSettings> {
  try {
    return await store.updateSettings(patch);
  } finally {
    controller.setSettings(store.getSettings());
  }
}
