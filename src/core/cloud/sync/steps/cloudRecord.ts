import type { CloudClipRecord } from "#contract/service/clips.ts";
import { type CallOptions, toDesktopApiError } from "#core/account/index.ts";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { toPutClipMetadataRequest } from "../../facts/clipMetadata.ts";
import {
  cloudFactsMatch,
  cloudFingerprint,
  toCreateClipRequest,
  toUpdateClipRequest,
} from "../../facts/clipRequests.ts";
import { refuseDeleted } from "../../sources/uploadSource.ts";
import type { Collaborators } from "../collaborators.ts";
import { type JournalEntry, METADATA_OWED, NO_CLOUD_COPY, OUT_OF_QUEUE } from "../entry.ts";
import { hasTheSay, MAX_AUTO_RETRIES } from "../queueRules.ts";
import { isKeySpent, keyFor } from "./keys.ts";
import { unpost } from "./posts.ts";

/** A clip's record in the cloud library: its facts, its metadata, and its end. */

type RecordTools = Pick<Collaborators, "api" | "journal" | "clips" | "appVersion" | "logger">;

export async function sendFacts({ api, journal, appVersion }: RecordTools, clip: ClipRecord): Promise<void> {
  const entry = journal.of(clip.id);
  const update = (version: string | null) =>
    api.call((client) => client.updateClip(clip.id, toUpdateClipRequest(clip, version)));
  const correct = async (): Promise<CloudClipRecord> => {
    const record = await api.call((client) => client.getClip(clip.id));
    return !hasTheSay(entry, clip) || cloudFactsMatch(record, clip) ? record : update(record.updated_at);
  };
  /** The record exists already, or has moved on from the version that this computer knows. */
  const resolveConflict = (thrown: unknown) =>
    toDesktopApiError(thrown).status === 409 ? correct() : Promise.reject(thrown);

  if (!entry.cloud_created) {
    const request = toCreateClipRequest(clip, appVersion);
    const create = (key: CallOptions) => api.call((client) => client.createClip(request, key));
    // What came from the cloud and was deleted there must not come back as a record without a recording.
    const record = await (clip.cloudSource
      ? correct().catch(refuseDeleted)
      : create(keyFor(entry, `clip:${clip.id}`))
          .catch((thrown) => (isKeySpent(thrown) ? create({}) : Promise.reject(thrown)))
          .catch(resolveConflict));
    await journal.update(clip.id, { cloud_created: true, cloud_updated_at: record?.updated_at ?? null });
  } else if (
    hasTheSay(entry, clip) &&
    entry.synced_fingerprint !== cloudFingerprint(clip) &&
    (entry.source_uploaded || entry.synced_at)
  ) {
    const record = await update(entry.cloud_updated_at).catch(resolveConflict);
    await journal.update(clip.id, { ...METADATA_OWED, cloud_updated_at: record?.updated_at ?? null });
  }
}

/** Sends the symbol alone and no version, so that it holds whatever else has changed. */
export async function correctCloudSymbol({ api, journal }: RecordTools, { id, symbol }: ClipRecord) {
  const record = await api.call((client) => client.updateClip(id, { symbol }));
  if (!journal.get(id)) return;
  await journal
    .update(id, { ...METADATA_OWED, cloud_updated_at: record?.updated_at ?? null })
    .catch(() => {});
}

/** A clip without metadata is still a complete clip: a failure is only counted. */
export async function sendMetadata(use: RecordTools, clip_id: string): Promise<void> {
  const { api, journal, logger } = use;
  const entry = journal.of(clip_id);
  const document = metadataOf(use, entry);
  if (!document) return journal.update(clip_id, { metadata_uploaded: true });
  try {
    await api.call((client) => client.putClipMetadata(clip_id, document));
  } catch (thrown) {
    const { code, status, isAutoRetryable } = toDesktopApiError(thrown);
    const attempt = entry.metadata_attempts + 1;
    logger.warn("cloud_clip_metadata_failed", { clip_id, code, status, terminal: !isAutoRetryable, attempt });
    return journal.update(clip_id, { metadata_attempts: isAutoRetryable ? attempt : MAX_AUTO_RETRIES });
  }
  logger.info("cloud_clip_metadata_synced", { clip_id, events: document.events.length });
  await journal.update(clip_id, { metadata_uploaded: true, metadata_attempts: 0 });
}

function metadataOf({ clips, appVersion, logger }: RecordTools, entry: JournalEntry) {
  const { clip_id } = entry;
  const clip = clips.getClip(clip_id);
  if (!clip) {
    logger.info("cloud_clip_metadata_skipped", { clip_id, reason: "clip_not_local" });
    return null;
  }
  const unchosen = entry.media_tracks_included && clip.exportPath ? "export" : "raw";
  try {
    return toPutClipMetadataRequest(clip, {
      appVersion,
      uploaded: entry.uploaded_kind ?? entry.source ?? unchosen,
    });
  } catch (error) {
    logger.warn("cloud_clip_metadata_unbuildable", { clip_id, error: describeError(error) });
    return null;
  }
}

/** A copy that the service no longer has counts as deleted. */
export async function deleteCloudClip(use: Collaborators, clip_id: string): Promise<void> {
  const { api, journal, gate, logger } = use;
  const { posted, deletion_attempts } = journal.of(clip_id);
  await journal.update(clip_id, {
    state: "deletion_pending",
    deletion_attempts: (deletion_attempts ?? 0) + 1,
  });
  if (posted)
    await unpost(use, clip_id).catch((error) =>
      logger.warn("cloud_clip_unpost_before_delete_failed", { clip_id, error: describeError(error) }),
    );
  const failure = await api.call((client) => client.deleteClip(clip_id)).then(() => null, toDesktopApiError);
  // The trader may have asked for something else meanwhile.
  const stillAsked = journal.of(clip_id).state === "deletion_pending";
  if (failure && failure.code !== "not_found") {
    // After a sign-out it stays pending until its account is back.
    if (stillAsked && gate.blockedReason() !== "not_signed_in")
      await journal.update(clip_id, { state: "error", error: failure.toAccountError() });
    return;
  }
  logger.info("cloud_clip_deleted", { clip_id });
  await journal.update(clip_id, {
    ...NO_CLOUD_COPY,
    ...(stillAsked && { ...OUT_OF_QUEUE, post_when_synced: false }),
  });
}
