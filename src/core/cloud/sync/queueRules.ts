import type { AccountErrorRecord, DesktopAccountErrorCode } from "#contract/account/errors.ts";
import type { CloudClipRecord } from "#contract/service/clips.ts";
import { accountError, isPassing, toDesktopApiError } from "#core/account/index.ts";
import { doubling, isDiskFull, isNodeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cloudFingerprint, isSymbolOf } from "../facts/clipRequests.ts";
import { LocalDetailError } from "../facts/localPathGuard.ts";
import { editsPending } from "../sources/receipt.ts";
import { UploadError } from "../storage/uploadError.ts";
import { type EntryPatch, isRunning, type JournalEntry, OUT_OF_QUEUE, VIDEO_OWED } from "./entry.ts";
import { askedToPost, noLongerAsked } from "./postWish.ts";
import { exportRevision, projectRevision } from "./revisions.ts";

/** What the upload queue decides, as functions of a journal entry. */

export const MAX_AUTO_RETRIES = 6;
const LONGEST_BACKOFF_MS = 30 * 60_000;

export type BlockedReason = NonNullable<JournalEntry["blocked_reason"]>;

export const backoffMs = doubling(30_000, LONGEST_BACKOFF_MS);

/** Also when the clock was set back since, so that the wait would outlast the longest there is. */
export const isBackoffOver = (until: number, now: number): boolean =>
  until <= now || until > now + LONGEST_BACKOFF_MS;

export interface UploadWish {
  includeMediaTracks?: boolean | undefined;
  /** Absent: the earlier choice stays. */
  source?: "raw" | "export" | undefined;
  /** Absent: an earlier wish stays, unless another video is sent now. */
  postWhenSynced?: boolean | undefined;
  projectSnapshot?: ClipRecord | undefined;
}

/** What goes unasked after an export: the screen recording, where the export holds a camera that may not go. */
export const fileAfterExport = ({ webcamPath, cloudSource }: ClipRecord, mediaTracks: boolean) =>
  webcamPath && !mediaTracks && !cloudSource ? ("raw" as const) : ("export" as const);

/** What a wish to upload makes of a clip's entry. */
export function enqueued(
  entry: JournalEntry,
  wish: UploadWish & { includeMediaTracks: boolean },
  { clip, blockedReason, now }: { clip?: ClipRecord; blockedReason: BlockedReason | null; now: string },
): EntryPatch {
  const { source, includeMediaTracks, projectSnapshot } = wish;
  const exported = clip && (source ?? entry.source) === "export" ? exportRevision(clip) : null;
  const sendsAnother =
    source !== undefined &&
    (entry.post_wish?.export
      ? entry.post_wish.export !== exported
      : source !== entry.source || !!projectSnapshot);
  const post = wish.postWhenSynced ? askedToPost(exported, now) : sendsAnother ? noLongerAsked(entry) : {};
  const project_snapshot = structuredClone(projectSnapshot);
  // An export that has finished meanwhile is for the next run.
  if (isRunning(entry)) return { ...post, project_snapshot, ...(projectSnapshot && { source }) };

  const otherVideo =
    source !== undefined &&
    (source !== entry.source ||
      (source === "export" && clip !== undefined && exportRevision(clip) !== entry.uploaded_export_revision));
  const resend = entry.source_uploaded && otherVideo;
  const upToDate =
    entry.state === "synced" &&
    !resend &&
    clip !== undefined &&
    entry.synced_fingerprint === cloudFingerprint(clip) &&
    entry.project_fingerprint === projectRevision(clip, includeMediaTracks);
  // Also of a posted clip: its public copy may be of an earlier export.
  if (upToDate && !blockedReason) return post;

  const choices = {
    ...post,
    ...(resend && VIDEO_OWED),
    source,
    project_snapshot,
    media_tracks_included: includeMediaTracks,
    deletion_attempts: null,
    blocked_reason: blockedReason,
    error: null,
    queued_at: entry.queued_at ?? now,
  };
  if (blockedReason) return { ...choices, state: "blocked" };
  if (entry.state === "synced") return { ...choices, state: "update_pending", queued_at: now, attempts: 0 };
  return { ...choices, state: "queued" };
}

/** What a cloud render that kept its video in the library has spared the queue. */
export const renderedInCloud = (
  exported: ClipRecord,
  revision: number | undefined,
  mediaTracks: boolean,
): EntryPatch => ({
  ...VIDEO_OWED,
  cloud_created: true,
  source: "export",
  source_uploaded: true,
  uploaded_kind: "export",
  uploaded_export_revision: exportRevision(exported),
  media_tracks_included: mediaTracks,
  project_fingerprint: projectRevision(exported, mediaTracks),
  project_revision: revision ?? null,
  project_snapshot: null,
});

/** Waits for its turn, whether for the first time or after a failure. */
export const isInLine = ({ state }: JournalEntry): boolean =>
  state === "queued" || state === "update_pending" || state === "error";

const orNothing = (patch: EntryPatch): EntryPatch | null => (Object.keys(patch).length > 0 ? patch : null);

/** What the gate's answer makes of an entry. A deletion needs no consent, and is never blocked. */
export function gated(entry: JournalEntry, reason: BlockedReason | null): EntryPatch | null {
  if (reason) {
    const waits = isInLine(entry) && entry.deletion_attempts === null;
    if (!waits && entry.state !== "synced") return null;
    return orNothing({
      // Sync was switched off at another place.
      ...(reason !== "not_signed_in" && noLongerAsked(entry)),
      ...(waits && { state: "blocked", blocked_reason: reason, error: null }),
    });
  }
  if (entry.state !== "blocked") return null;
  const released = { blocked_reason: null, error: null } as const;
  if (entry.queued_at !== null) return { ...released, state: "queued" };
  return entry.source_uploaded && entry.synced_at ? { ...released, state: "synced" } : OUT_OF_QUEUE;
}

/**
 * The consent has ended, and with it all that was asked for under it: the next one finds the clip without a place in
 * the queue.
 */
export function withdrawn(entry: JournalEntry): EntryPatch | null {
  const waits = (isInLine(entry) || entry.state === "blocked") && entry.deletion_attempts === null;
  return orNothing({
    ...noLongerAsked(entry),
    ...(waits && { state: "blocked", blocked_reason: "consent_required", error: null, queued_at: null }),
  });
}

/** The service's own, which is charged to nobody however long it lasts. */
export const isServiceFault = (error: { code: DesktopAccountErrorCode }): boolean =>
  error.code === "internal";

/** The same upload or deletion could succeed later, also because the account has been put in order. */
export const mayPass = (error: { code: DesktopAccountErrorCode }): boolean =>
  isPassing(error) || isOfAccount(error);

/** Whether an upload or a deletion that failed is repeated by itself. */
export function isRetried({ state, error, deletion_attempts, attempts }: JournalEntry): boolean {
  if (state !== "error" || error === null) return state === "error";
  return mayPass(error) && (isServiceFault(error) || (deletion_attempts ?? attempts) < MAX_AUTO_RETRIES);
}

/** Once a project is saved, pending edits wait for the trader to save them. */
export const isProjectOwed = (entry: JournalEntry, clip: ClipRecord, accountId: string | null): boolean =>
  entry.project_fingerprint !== projectRevision(clip, entry.media_tracks_included) &&
  (entry.project_fingerprint === null || !editsPending(clip, accountId));

/**
 * Whether the cloud record is to follow this computer's facts. A clip that came from the cloud may know an older ticker
 * than the record: only one that was named here since the last sync counts, or two computers would correct each other
 * for ever.
 */
export const hasTheSay = (entry: JournalEntry, clip: ClipRecord): boolean =>
  !clip.cloudSource || (clip.symbolEditedAt !== undefined && !isSymbolOf(entry.synced_fingerprint, clip));

/** Another computer has put its own video in the place of the one that was sent from here. */
export function isAnothersVideo({ source_checksum }: JournalEntry, { objects }: CloudClipRecord): boolean {
  const held = [objects?.export, objects?.source].flatMap((video) => video?.checksum_sha256 ?? []);
  return source_checksum !== null && held.length > 0 && !held.includes(source_checksum);
}

/** The entry as a run begins. Camera and microphone go only while the consent still covers them. */
export function started(entry: JournalEntry, clip: ClipRecord, mediaTracksConsented: boolean): EntryPatch {
  const { source, source_uploaded, uploaded_kind, uploaded_export_revision: sent } = entry;
  const isOutdated = uploaded_kind === "raw" || (sent !== null && sent !== exportRevision(clip));
  return {
    ...(source === "export" && source_uploaded && clip.exportPath && isOutdated && VIDEO_OWED),
    state: "uploading",
    error: null,
    blocked_reason: null,
    attempts: (entry.state === "synced" ? 0 : entry.attempts) + 1,
    media_tracks_included: entry.media_tracks_included && mediaTracksConsented,
  };
}

/** Why a run is being stopped. "restart" puts the clip back in line. */
export type Intent = "pause" | "remove" | "block" | "restart";

/** A run that did not end by itself is charged to nobody. */
export function stopped(
  { attempts }: JournalEntry,
  intent: Intent = "restart",
  blocked_reason: BlockedReason | null = null,
): EntryPatch {
  const uncharged = { attempts: Math.max(0, attempts - 1) };
  if (intent === "pause") return { ...uncharged, state: "paused", error: null };
  if (intent === "remove") return { ...uncharged, ...OUT_OF_QUEUE };
  // The gate may have opened again while the run was ending.
  if (intent === "block" && blocked_reason) return { ...uncharged, state: "blocked", blocked_reason };
  return { ...uncharged, state: "queued" };
}

const ACCOUNT_REFUSALS: Partial<Record<DesktopAccountErrorCode, BlockedReason>> = {
  unauthenticated: "not_signed_in",
  not_signed_in: "not_signed_in",
  session_expired: "not_signed_in",
  token_invalid: "not_signed_in",
  token_expired: "not_signed_in",
  cloud_sync_consent_required: "consent_required",
};

/** The service refused the account as it stands now, not the clip. */
export const isOfAccount = (error: { code: DesktopAccountErrorCode } | null): boolean =>
  error?.code === "forbidden" || error?.code === "email_unverified" || error?.code === "profile_incomplete";

export interface Failure {
  error: AccountErrorRecord;
  /** Another attempt may succeed. */
  passing: boolean;
  /** The account has to come back first. */
  blocked_reason?: BlockedReason | undefined;
}

export function failureOf(thrown: unknown, lastRequestId: string | null): Failure {
  const error = errorOf(thrown, lastRequestId);
  const blocked_reason = ACCOUNT_REFUSALS[error.code];
  return { error, passing: isPassing(error) || blocked_reason === "not_signed_in", blocked_reason };
}

function errorOf(thrown: unknown, request_id: string | null): AccountErrorRecord {
  if (thrown instanceof LocalDetailError) {
    const message =
      "This clip's ticker reads like a file path, and those are never sent. Change it in the editor.";
    return accountError("upload_invalid", { message });
  }
  if (thrown instanceof UploadError) {
    return accountError(thrown.isPassing ? "upload_retryable" : "upload_invalid", {
      message: thrown.message,
      request_id,
    });
  }
  const error = toDesktopApiError(thrown);
  if (error.code === "not_found") {
    const message = "This clip was deleted from your cloud library.";
    return accountError("not_found", {
      message,
      next_action: "Upload it again to bring it back.",
      request_id,
    });
  }
  return error.code === "internal" && error.status === 0
    ? accountError("upload_retryable", { message: localReason(thrown) })
    : error.toAccountError();
}

/** The service had no part in the failure. The error's own words may name a path, which the page is never told. */
function localReason(thrown: unknown): string {
  if (isDiskFull(thrown)) return "This computer's disk is too full to prepare the upload.";
  return isNodeError(thrown, "ENOENT")
    ? "One of this clip's files is missing on this computer."
    : "The upload could not be prepared on this computer.";
}
