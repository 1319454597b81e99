import type { CloudClipRecord, UpdateClipRequest } from "#contract/service/clips.ts";
import { type CallOptions, isGone, toDesktopApiError } from "#core/account/index.ts";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { asEdited, isNamedAfterTrades, tradesOf, withOnly } from "#model/trades.ts";
import { cloudFactsMatch } from "../../facts/clipRequests.ts";
import { cloudTickerOf } from "../../facts/cloudTicker.ts";
import { withoutLocalDetails } from "../../facts/localPathGuard.ts";
import { factsOwed } from "../../facts/mergedFacts.ts";
import type { Collaborators } from "../collaborators.ts";
import type { EntryPatch, JournalEntry } from "../entry.ts";
import { METADATA_OWED, NO_CLOUD_COPY, NOT_POSTED, OUT_OF_QUEUE } from "../entryPatches.ts";
import type { Parcel } from "../parcel.ts";
import { asHeld } from "../toldTrades.ts";
import { sendKeyed } from "./keys.ts";

/** A clip's record in the cloud library: sending its facts and its metadata, and deleting it. */

type RecordTools = Pick<Collaborators, "api" | "journal" | "logger">;

/** An answer may lack it. */
export const versionOf = (record: Pick<CloudClipRecord, "updated_at"> | undefined) => ({
  cloud_updated_at: record?.updated_at ?? null,
});

export async function sendFacts({ api, journal }: RecordTools, parcel: Parcel): Promise<void> {
  const { clipId, facts, comesFromCloud } = parcel;
  const entry = journal.of(clipId);
  const update = (version: string | null) =>
    api.call((client) => client.updateClip(clipId, facts.toUpdate(version)));
  const correct = async (): Promise<CloudClipRecord> => {
    const record = await api.call((client) => client.getClip(clipId));
    return comesFromCloud || facts.followVideo || facts.areIn(record) ? record : update(record.updated_at);
  };
  /** The record exists already, or has moved on from the version that this computer knows. */
  const resolveConflict = (thrown: unknown) =>
    toDesktopApiError(thrown).status === 409 ? correct() : Promise.reject(thrown);

  if (!entry.cloud.cloud_created) {
    const request = facts.toCreate();
    const create = (key: CallOptions) => api.call((client) => client.createClip(request, key));
    // Another computer's clip that was deleted in the cloud must not come back as a record without a recording.
    const record = await (comesFromCloud
      ? correct()
      : sendKeyed(entry, `clip:${clipId}`, create).catch(resolveConflict));
    await journal.update(clipId, { cloud: { cloud_created: true, ...versionOf(record) } });
  } else if (
    !comesFromCloud &&
    !facts.followVideo &&
    entry.cloud.source_uploaded &&
    entry.cloud.synced_fingerprint !== facts.revision
  ) {
    const record = await update(entry.cloud.cloud_updated_at).catch(resolveConflict);
    await journal.update(clipId, { ...METADATA_OWED, cloud: versionOf(record) });
  }
}

/** What the record of a merged clip has yet to be told, to tell just the trades of the video that the cloud has. */
export function tradesOwed(
  { journal, clips }: Pick<Collaborators, "journal" | "clips">,
  record: CloudClipRecord,
): UpdateClipRequest | undefined {
  const clip = clips.getClip(record.id);
  const told = clip?.merge && asHeld(clip, journal.of(record.id));
  const owed = told && factsOwed(record, clip, told);
  return owed && withoutLocalDetails(owed, clip);
}

export async function tellTrades(
  { api, journal }: Pick<Collaborators, "api" | "journal">,
  clipId: string,
  owed: UpdateClipRequest,
): Promise<void> {
  const record = await api.call((client) => client.updateClip(clipId, owed));
  await journal.update(clipId, changedBy(journal.of(clipId), record));
}

/** What this computer notes once it has given the record a new version itself. */
const changedBy = ({ post_asked }: JournalEntry, record: CloudClipRecord): EntryPatch => ({
  ...METADATA_OWED,
  post_asked: post_asked && "",
  cloud: versionOf(record),
});

/**
 * Sends the symbol alone, without the version that it was changed in, so that the service takes it whatever else has
 * changed.
 */
export async function correctCloudSymbol({ api, journal }: RecordTools, clip: ClipRecord) {
  const { id } = clip;
  const told = isNamedAfterTrades(clip) ? await toldOf({ api, journal }, clip) : clip;
  // The computer that has sent the video names its trades.
  if (!told) return;
  const symbol = cloudTickerOf(told) || null;
  const record = await api.call((client) => client.correctSymbol(id, symbol));
  const entry = journal.get(id);
  if (entry) await journal.update(id, changedBy(entry, record)).catch(() => {});
}

/**
 * The merged clip with just the trades that its record tells: those of the video from here, or of another computer's, which
 * may show only the latest edit's, or those of the time that the record tells.
 */
async function toldOf({ api, journal }: Pick<RecordTools, "api" | "journal">, clip: ClipRecord) {
  const record = await api.call((client) => client.getClip(clip.id));
  const [from, until] = [record.opened_at, record.closed_at].map((time) => Date.parse(time ?? ""));
  const inItsTime = tradesOf(clip).filter(
    ({ openedAt, closedAt }) => Date.parse(openedAt) >= from! && Date.parse(closedAt) <= until!,
  );
  const ids = inItsTime.map(({ id }) => id);
  return [asHeld(clip, journal.of(clip.id)), asEdited(clip), withOnly(clip, ids)].find(
    (each) => each && cloudFactsMatch(record, each),
  );
}

export async function sendMetadata({ api, journal, logger }: RecordTools, parcel: Parcel): Promise<void> {
  const { clipId: clip_id, facts, mediaTracks, exportRevision } = parcel;
  const entry = journal.of(clip_id);
  const { cloud, source } = entry;
  const unchosen = mediaTracks && exportRevision !== null ? "export" : "raw";
  let document: ReturnType<typeof facts.observed>;
  try {
    document = facts.observed(cloud.uploaded_kind ?? source ?? unchosen, entry);
  } catch (error) {
    // No later attempt would build it, and a clip without metadata is still a complete clip.
    logger.warn("cloud_clip_metadata_unbuildable", { clip_id, error: describeError(error) });
    return journal.update(clip_id, { metadata_uploaded: true });
  }
  await api.call((client) => client.putClipMetadata(clip_id, document));
  logger.info("cloud_clip_metadata_synced", { clip_id, events: document.events.length });
  await journal.update(clip_id, { metadata_uploaded: true, metadata_attempts: 0 });
}

/** A copy that the service no longer has counts as deleted. `assertUnchanged` may keep it. */
export async function deleteCloudClip(
  { api, journal, logger }: RecordTools,
  clip_id: string,
  assertUnchanged: () => Promise<void>,
): Promise<void> {
  const { state, deletion, posted, take_down } = journal.of(clip_id);
  if (state !== "deletion_pending") {
    // The trader has asked for something else while the deletion waited.
    if (!deletion) return;
    await journal.update(clip_id, { state: "deletion_pending" });
  }
  await assertUnchanged();
  if (posted || take_down)
    await api
      .call((client) => client.unpostClip(clip_id))
      .then(() => journal.update(clip_id, NOT_POSTED))
      .catch((error) =>
        logger.warn("cloud_clip_unpost_before_delete_failed", { clip_id, error: describeError(error) }),
      );
  await api.call((client) => client.deleteClip(clip_id)).catch(unlessGone);
  logger.info("cloud_clip_deleted", { clip_id });
  // The trader may have asked for something else meanwhile.
  const { state: latest, awaited_export } = journal.of(clip_id);
  await journal.update(clip_id, {
    ...NO_CLOUD_COPY,
    ...(latest === "deletion_pending" && { ...OUT_OF_QUEUE, awaited_export }),
  });
}

/** Passes over the failure of a deletion whose object is gone already. */
export function unlessGone(thrown: unknown): void {
  if (!isGone(thrown)) throw thrown;
}
