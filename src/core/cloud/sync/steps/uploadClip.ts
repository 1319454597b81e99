import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { CloudRenderFallback, SourceChanged } from "../../project/failures.ts";
import type { UploadRequest, UploadSource } from "../../sources/uploadSource.ts";
import { refusal, throwIfAborted } from "../../storage/uploadError.ts";
import type { Collaborators } from "../collaborators.ts";
import type { JournalEntry } from "../entry.ts";
import { isProjectOwed } from "../queueRules.ts";
import { exportRevision, projectRevision } from "../revisions.ts";
import { sendFacts } from "./cloudRecord.ts";
import { ProjectConflict } from "./projectRules.ts";
import { sendProject } from "./projectSave.ts";
import { transfer } from "./transfer.ts";

/**
 * One run: record, video, poster, editable project. Each step that ends is written to the journal, and the next run
 * begins at the first that is not. True when the cloud now holds a project that was not known to be there.
 */
export async function uploadClip(
  use: Collaborators,
  clip: ClipRecord,
  request: UploadRequest,
  signal: AbortSignal,
): Promise<boolean> {
  const { journal, sources } = use;
  try {
    throwIfAborted(signal);
    await sendFacts(use, clip);
    throwIfAborted(signal);
    const entry = journal.of(clip.id);
    const uploaded = entry.source_uploaded ? undefined : await sendVideo(use, clip, request, signal);
    if (!entry.thumbnail_uploaded) {
      await sendPoster(use, clip, { ...request, uploaded }, signal);
      await journal.update(clip.id, { thumbnail_uploaded: true });
    }
    return await sendOwedProject(use, clip, request, signal);
  } finally {
    await sources.discardStaged(clip);
  }
}

/** The poster of a clip that was synced without one. */
export async function backfillPoster(
  use: Collaborators,
  clip_id: string,
  signal: AbortSignal,
): Promise<void> {
  const { journal, clips, gate, sources, logger } = use;
  const entry = journal.of(clip_id);
  const clip = clips.getClip(clip_id);
  if (!clip) {
    logger.info("cloud_clip_thumbnail_skipped", { clip_id, reason: "clip_not_local" });
    return journal.update(clip_id, { thumbnail_uploaded: true });
  }
  try {
    const includeMediaTracks = entry.media_tracks_included && gate.mediaTracksConsented();
    const uploaded = await sendPoster(use, clip, { ...requestOf(entry), includeMediaTracks }, signal);
    logger.info("cloud_clip_thumbnail_backfilled", { clip_id, uploaded });
    const republish_owed = uploaded && journal.of(clip_id).posted;
    await journal.update(clip_id, { thumbnail_uploaded: true, republish_owed });
  } catch (error) {
    if (signal.aborted) return;
    const attempt = entry.thumbnail_attempts + 1;
    logger.warn("cloud_clip_thumbnail_failed", { clip_id, attempt, error: describeError(error) });
    await journal.update(clip_id, { thumbnail_attempts: attempt });
  } finally {
    await sources.discardStaged(clip);
  }
}

export const requestOf = ({ media_tracks_included, source }: JournalEntry): UploadRequest => ({
  includeMediaTracks: media_tracks_included,
  source: source ?? undefined,
});

async function sendVideo(
  use: Collaborators,
  clip: ClipRecord,
  request: UploadRequest,
  signal: AbortSignal,
): Promise<UploadSource> {
  const file = await use.sources.source(clip, request);
  if (file.media_tracks_included && !request.includeMediaTracks)
    throw refusal("The upload source contains camera or microphone tracks without consent.");
  const isExport = file.path === clip.exportPath;
  const source_checksum = await transfer(use, clip.id, isExport ? "export" : "source", file, signal);
  await use.journal.update(clip.id, {
    source_uploaded: true,
    source_checksum,
    uploaded_kind: isExport ? "export" : "raw",
    uploaded_export_revision: isExport ? exportRevision(clip) : null,
    bytes_sent: file.size,
    bytes_total: file.size,
  });
  return file;
}

/** False when the clip has none. */
async function sendPoster(use: Collaborators, clip: ClipRecord, request: UploadRequest, signal: AbortSignal) {
  const poster = await use.sources.thumbnail(clip, request);
  if (poster?.media_tracks_included) throw refusal("A thumbnail cannot carry media tracks.");
  if (poster) await transfer(use, clip.id, "thumbnail", poster, signal);
  return poster !== undefined;
}

async function sendOwedProject(
  use: Collaborators,
  live: ClipRecord,
  request: UploadRequest,
  signal: AbortSignal,
) {
  const { journal, logger } = use;
  const entry = journal.of(live.id);
  const snapshot = entry.project_snapshot;
  const clip = snapshot ?? live;
  const project_fingerprint = projectRevision(clip, request.includeMediaTracks);
  let saved = snapshot ? entry.project_fingerprint !== project_fingerprint : isProjectOwed(entry, live);
  // A snapshot that arrived meanwhile waits for the next run.
  const dropSnapshot = async () => {
    if (snapshot && journal.of(clip.id).project_snapshot === snapshot)
      await journal.update(clip.id, { project_snapshot: null });
  };
  try {
    if (saved) await sendProject(use, clip, request, signal);
  } catch (error) {
    // Which of two computers' edits stays is the trader's to say, in the editor.
    const contested = error instanceof ProjectConflict;
    if (contested && clip.cloudSource) {
      await dropSnapshot();
      throw refusal("This project was edited on another device. Reopen it before syncing these edits.");
    }
    // Too long or too large to be edited elsewhere.
    const unfit = error instanceof CloudRenderFallback && !(error instanceof SourceChanged);
    if (!contested && !unfit) throw error;
    // Its video is in the cloud all the same.
    logger.info("cloud_clip_project_skipped", {
      clip_id: clip.id,
      reason: unfit ? error.reason : "conflict",
    });
    await journal.update(clip.id, { project_fingerprint, ...(unfit && { project_revision: null }) });
    saved = false;
  }
  await dropSnapshot();
  return saved;
}
