import type { DesktopEvent } from "#contract/desktopApi.ts";
import type { CaptureController } from "#core/capture/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import type { AppSettings } from "#model/settings.ts";

/**
 * Changes settings, also for the running session, and tells `page` of them if there is one. A setting that cannot be
 * written, as on a full disk, holds until the application ends.
 */
export async function changeSettings(
  { store, controller }: { store: ClipStore; controller: CaptureController },
  patch: Parameters<ClipStore["updateSettings"]>[0],
  page?: { send(event: DesktopEvent): void },
): Promise<AppSettings> {
  const saved = store.updateSettings(patch);
  // A microphone that is switched off does not wait for the disk.
  controller.setSettings(store.getSettings());
  try {
    return await saved;
  } finally {
    page?.send({ type: "settings-changed", payload: store.getSettings() });
  }
}
