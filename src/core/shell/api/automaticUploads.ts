import type { DesktopEvent } from "#contract/desktopApi.ts";
import { fileAfterExport } from "#core/cloud/index.ts";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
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

/** Whether the clip was not uploaded only because its trader had signed out before it was finished. */
const wasMissed = ({ state, cloud }: NonNullable<Services["account"]>, clip: ListedClip): boolean =>
  state.wasMissed(clip) && !cloud.journal.get(clip.id);

/** Queues those clips, to be called once it is known who has signed in. */
export async function uploadMissed(
  services: Pick<Services, "store" | "vault" | "account">,
  events: PageEvents,
  isExporting: (clipId: string) => boolean,
): Promise<void> {
  const { store, account } = services;
  if (!account) return;
  await Promise.all([store.whole, account.cloud.journal.load()]);
  for (const clip of store.getClips((clip) => wasMissed(account, clip)))
    if (clip.lastExport) await uploadExport(account, events, clip, account.state.ownerOfClips);
    else await uploadRecording(services, { type: "clip-updated", payload: clip }, isExporting);
}

/**
 * Queues a finished export, with the edit that `exported` holds as its project, for the account that it was made under, or
 * for its trader, who was away as it began. It may be awaited under another name than the one under which it was made.
 */
export async function uploadExport(
  account: Services["account"],
  events: PageEvents,
  exported: ClipRecord,
  owner: string | null,
  renderRevision = exported.renderRevision,
): Promise<void> {
  if (!account) return;
  await account.cloud.journal.load();
  if (account.state.ownerOfClips !== owner && !wasMissed(account, exported)) return;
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
