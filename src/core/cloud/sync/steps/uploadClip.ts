import { isGone } from "#core/account/index.ts";
import { isoNow } from "#core/common/index.ts";
import { CloudRenderFallback } from "../../project/failures.ts";
import type { UploadSource } from "../../sources/uploadSource.ts";
import { refusal, throwIfAborted } from "../../storage/uploadError.ts";
import type { Collaborators } from "../collaborators.ts";
import { heldVideo } from "../entry.ts";
import type { Parcel } from "../parcel.ts";
import { isAnothersVideo, postEndedElsewhere } from "../queueRules.ts";
import { isOtherVideoPublic } from "../toldTrades.ts";
import { sendFacts, tellTrades, tradesOwed, unlessGone } from "./cloudRecord.ts";
import { ProjectConflict } from "./projectRules.ts";
import { sendProject } from "./projectSave.ts";
import { transfer } from "./transfer.ts";

/**
 * One run: record, video, poster, editable project. Each step that ends is written to the journal, and the next run
 * begins at the first that is not.
 */
export async function upload(use: Collaborators, parcel: Parcel, signal: AbortSignal): Promise<void> {
  const { api, journal, clock, logger, tell } = use;
  const { clipId, facts, comesFromCloud } = parcel;
  const saveProject = async () => {
    if (await sendOwedProject(use, parcel, signal)) tell.projectSaved(clipId);
  };
  try {
    await sendFacts(use, parcel);
    throwIfAborted(signal);
    const entry = journal.of(clipId);
    const video = entry.cloud.source_uploaded ? undefined : await parcel.video(signal);
    // If the edit is refused because another computer has saved a newer one, that one's video must stay.
    if (comesFromCloud) await saveProject();
    if (video) await sendVideo(use, parcel, video, signal);
    if (facts.followVideo && !isOtherVideoPublic(journal.of(clipId))) {
      const owed = tradesOwed(use, await api.call((client) => client.getClip(clipId)));
      if (owed) await tellTrades(use, clipId, owed);
    }
    if (!entry.thumbnail_uploaded) {
      await sendPoster(use, parcel, signal, video?.file);
      await journal.update(clipId, { thumbnail_uploaded: true });
    }
    if (!comesFromCloud) await saveProject();
    throwIfAborted(signal);
  } catch (error) {
    // Whatever has failed because the drive was pulled goes on once it is back.
    await parcel.assertReachable();
    // The clip was deleted elsewhere, which this upload may learn before the next look at the cloud library.
    const isDeleted =
      isGone(error) && !(await api.call((client) => client.getClip(clipId)).catch(unlessGone));
    const ended = isDeleted && postEndedElsewhere(journal.of(clipId), undefined);
    if (ended) return journal.update(clipId, ended);
    throw error;
  } finally {
    await parcel.discard();
  }
  const cloud = { synced_at: isoNow(clock), synced_fingerprint: facts.revision };
  await journal.update(clipId, { state: "synced", attempts: 0, cloud });
  logger.info("cloud_clip_synced", { clip_id: clipId });
}

/** Sends the poster of a clip that was synced without one. Another computer's video has that computer's. */
export async function sendLatePoster(use: Collaborators, parcel: Parcel, signal: AbortSignal): Promise<void> {
  const { api, journal, logger } = use;
  const { clipId: clip_id } = parcel;
  try {
    const record = await api.call((client) => client.getClip(clip_id, { signal }));
    const held = journal.of(clip_id);
    const isOurs = heldVideo(held) !== null && !isAnothersVideo(held, record);
    const uploaded = isOurs && (await sendPoster(use, parcel, signal));
    logger.info("cloud_clip_thumbnail_backfilled", { clip_id, uploaded });
    const entry = journal.of(clip_id);
    // To post the clip anew would show this video in place of another computer's.
    const isPublic = entry.posted?.posted_video === heldVideo(entry);
    const posted = entry.posted && { ...entry.posted, republish_owed: uploaded && isPublic };
    // Otherwise another video has been chosen meanwhile, which is sent with its own poster.
    if (entry.state === "synced") await journal.update(clip_id, { thumbnail_uploaded: true, posted });
  } finally {
    await parcel.discard();
  }
}

async function sendVideo(
  use: Collaborators,
  parcel: Parcel,
  { file, kind }: Awaited<ReturnType<Parcel["video"]>>,
  signal: AbortSignal,
): Promise<void> {
  if (file.media_tracks_included && !parcel.mediaTracks)
    throw refusal("The upload source contains camera or microphone tracks without consent.");
  const isExport = kind === "export";
  const source_checksum = await transfer(use, parcel.clipId, isExport ? "export" : "source", file, signal);
  // Another file may have been chosen since the upload was stopped.
  if (use.journal.of(parcel.clipId).source !== parcel.source) throwIfAborted(signal);
  await use.journal.update(parcel.clipId, {
    cloud: {
      source_uploaded: true,
      source_checksum,
      uploaded_kind: kind,
      uploaded_export_revision: isExport ? parcel.exportRevision : null,
      uploaded_trades: isExport ? parcel.exportedTrades : null,
    },
    bytes_sent: file.size,
    bytes_total: file.size,
  });
}

/** Answers false when the clip has no poster. */
async function sendPoster(use: Collaborators, parcel: Parcel, signal: AbortSignal, uploaded?: UploadSource) {
  const poster = await parcel.poster(uploaded);
  if (poster?.media_tracks_included) throw refusal("A thumbnail cannot carry media tracks.");
  if (poster) await transfer(use, parcel.clipId, "thumbnail", poster, signal);
  return poster !== undefined;
}

/** Answers whether the cloud now holds a project that this computer did not know to be there. */
async function sendOwedProject(use: Collaborators, parcel: Parcel, signal: AbortSignal): Promise<boolean> {
  const { journal, logger } = use;
  const { clipId, comesFromCloud, project } = parcel;
  let saved = project.isOwed;
  // A newer snapshot is for the next upload.
  const dropSnapshot = async () => {
    if (project.snapshot && journal.of(clipId).project_snapshot === project.snapshot)
      await journal.update(clipId, { project_snapshot: null });
  };
  try {
    if (saved) await sendProject(use, parcel, signal);
  } catch (error) {
    // Without its drive the clip would count as one that cannot be edited elsewhere.
    await parcel.assertReachable();
    // If two computers have edited the clip, the trader decides in the editor which edit stays. A post shows this one.
    const contested = error instanceof ProjectConflict;
    if (contested && comesFromCloud && !journal.of(clipId).post) {
      await dropSnapshot();
      throw refusal("This project was edited on another device. Reopen it before syncing these edits.");
    }
    // The clip is too long or too large to be edited elsewhere.
    const unfit = error instanceof CloudRenderFallback && error.passing !== "source changed";
    if (!contested && !unfit) throw error;
    // The upload goes on without the project: the video is in the cloud.
    const reason = unfit ? error.reason : "conflict";
    logger.info("cloud_clip_project_skipped", { clip_id: clipId, reason });
    const project_fingerprint = project.revision;
    if (!unfit || error.passing !== "camera not copied")
      await journal.update(clipId, {
        cloud: { project_fingerprint, ...(unfit && { project_revision: null }) },
      });
    saved = false;
  }
  await dropSnapshot();
  return saved;
}
