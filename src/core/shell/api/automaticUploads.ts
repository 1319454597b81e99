import type { DesktopEvent } from "#contract/desktopApi.ts";
import { fileAfterExport } from "#core/cloud/index.ts";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** The uploads that nobody clicks for. Without "Sync new clips automatically" a clip stays local until it is chosen. */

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
  if (store.getSettings().autoExportEnabled || !account?.state.autoUploadEnabled()) return;
  const includeMediaTracks = account.state.mediaTracksConsented();
  const { cloud } = account;
  await cloud.journal.load();
  if (cloud.takesUnasked(clip.id, true))
    await cloud.enqueue(clip.id, { includeMediaTracks, unasked: true }).catch(() => {});
}

/** Queues a finished export, with the edit that `exported` holds as its project, for the account that it was made under. */
export async function uploadExport(
  account: Services["account"],
  events: PageEvents,
  exported: ClipRecord,
  owner: string | null,
): Promise<void> {
  if (!account || account.state.ownerOfClips !== owner || account.state.refusalOfClips()) return;
  const { state, cloud } = account;
  await cloud.journal.load();
  if (!cloud.takesUnasked(exported.id, state.autoUploadEnabled())) return;
  const includeMediaTracks = state.mediaTracksConsented();
  const source = fileAfterExport(exported, includeMediaTracks);
  const wish = { source, includeMediaTracks, projectSnapshot: exported, unasked: true } as const;
  await cloud.enqueue(exported.id, wish).catch((error) =>
    events.notify({
      level: "warning",
      title: "Video saved locally",
      message: `Cloud sync needs attention: ${describeError(error)}`,
      clipId: exported.id,
    }),
  );
}
