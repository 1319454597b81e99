import type { DesktopEvent } from "#contract/desktopApi.ts";
import { fileAfterExport } from "#core/cloud/index.ts";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** The uploads that nobody clicks for. Without "Sync new clips automatically" a clip stays local until it is chosen. */

/** What of the clip may come to the cloud library now that nobody has chosen it, be it as an upload or by a cloud export. */
export function takenUnasked({ state, cloud }: NonNullable<Services["account"]>, clip: ClipRecord) {
  if (state.refusalOfClips() || !cloud.takesUnasked(clip.id, state.isNewClip(clip))) return undefined;
  return { includeMediaTracks: state.mediaTracksConsented() };
}

/** Queues the footage of a recorded trade, unless an export runs or is to come, which queues itself. */
export async function uploadRecording(
  { store, vault, account }: Pick<Services, "store" | "vault" | "account">,
  event: DesktopEvent,
  isExporting: (clipId: string) => boolean,
): Promise<void> {
  if (event.type !== "clip-created" && event.type !== "clip-updated") return;
  const clip = store.getClip(event.payload.id);
  if (!clip || clip.cloudSource || !vault.isAdopted(clip)) return;
  if (clip.status === "rendering" || isExporting(clip.id)) return;
  if (store.getSettings().autoExportEnabled || !account?.state.isNewClip(clip)) return;
  await account.cloud.journal.load();
  const taken = takenUnasked(account, clip);
  if (taken) await account.cloud.enqueue(clip.id, { ...taken, unasked: true }).catch(() => {});
}

/**
 * Queues a finished export, with the edit that `exported` holds as its project, for the account that it was made under. It
 * may be awaited under another name than the one under which it was made.
 */
export async function uploadExport(
  account: Services["account"],
  events: PageEvents,
  exported: ClipRecord,
  owner: string | null,
  renderRevision = exported.renderRevision,
): Promise<void> {
  if (!account || account.state.ownerOfClips !== owner) return;
  await account.cloud.journal.load();
  const taken = takenUnasked(account, exported);
  if (!taken) return;
  const source = fileAfterExport(exported, taken.includeMediaTracks);
  const wish = { ...taken, source, projectSnapshot: exported, renderRevision, unasked: true } as const;
  await account.cloud.enqueue(exported.id, wish).catch((error) =>
    events.notify({
      level: "warning",
      title: "Video saved locally",
      message: `Cloud sync needs attention: ${describeError(error)}`,
      clipId: exported.id,
    }),
  );
}
