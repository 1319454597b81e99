import type { DesktopAccountErrorCode } from "#contract/account/errors.ts";
import { accountError, isAutoRetryableCode, toDesktopApiError } from "#core/account/index.ts";
import { isDiskFull, isNodeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cloudFingerprint, isSymbolOf } from "../facts/clipRequests.ts";
import { LocalDetailError } from "../facts/localPathGuard.ts";
import { editsPending } from "../sources/receipt.ts";
import { UploadError } from "../storage/uploadError.ts";
import { type EntryPatch, isRunning, type JournalEntry, OUT_OF_QUEUE, VIDEO_OWED } from "./entry.ts";
import { exportRevision, projectRevision } from "./revisions.ts";

/** What the upload queue decides, as functions of a journal entry. */

export const MAX_AUTO_RETRIES = 6;
const FIRST_BACKOFF_MS = 30_000;
const LONGEST_BACKOFF_MS = 30 * 60_000;

export type BlockedReason = NonNullable<JournalEntry["blocked_reason"]>;

export const backoffMs = (attempts: number): number =>
  Math.min(LONGEST_BACKOFF_MS, FIRST_BACKOFF_MS * 2 ** Math.max(0, attempts - 1));

/** Also when the clock was set back since, so that the wait would outlast the longest there is. */
export const isBackoffOver = (until: number, now: number): boolean =>
  until <= now || until > now + LONGEST_BACKOFF_MS;

export interface UploadWish {
  includeMediaTracks?: boolean | undefined;
  /** Absent: the earlier choice stays. */
  source?: "raw" | "export" | undefined;
  /** An earlier request stays, unless it was for the export and the recording is chosen now. */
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
  const post = wish.postWhenSynced ? { post_when_synced: true, post_attempts: 0 } : {};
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
    ...(source === "raw" && entry.source === "export" && { post_when_synced: false }),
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
  if (entry.state === "synced") return { ...choices, state: "update_pending", queued_at: now };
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

/** What the gate's answer makes of an entry. A deletion needs no consent, and is never blocked. */
export function gated(entry: JournalEntry, reason: BlockedReason | null, now: string): EntryPatch | null {
  if (reason)
    return isInLine(entry) && entry.deletion_attempts === null
      ? { state: "blocked", blocked_reason: reason, error: null }
      : null;
  if (entry.state !== "blocked") return null;
  return { state: "queued", blocked_reason: null, error: null, queued_at: entry.queued_at ?? now };
}

/** Work on a clip that is in the cloud already. Each has its own budget, and none ever leaves "synced". */
const FOLLOW_UPS = {
  poster: { counter: "thumbnail_attempts", owed: (entry) => !entry.thumbnail_uploaded },
  repost: { counter: "republish_attempts", owed: (entry) => entry.republish_owed && entry.posted },
  metadata: { counter: "metadata_attempts", owed: (entry) => !entry.metadata_uploaded },
  // The error of a synced clip is that of its post, and holds back nothing else.
  post: { counter: "post_attempts", owed: (entry) => entry.post_when_synced && isPassing(entry.error) },
} as const satisfies Record<string, { counter: keyof JournalEntry; owed: (entry: JournalEntry) => boolean }>;
export type FollowUp = keyof typeof FOLLOW_UPS;
export const FOLLOW_UP_ORDER = Object.keys(FOLLOW_UPS) as FollowUp[];

export const attemptsAt = (step: FollowUp, entry: JournalEntry): number => entry[FOLLOW_UPS[step].counter];

export const isDue = (step: FollowUp, entry: JournalEntry): boolean =>
  entry.state === "synced" && FOLLOW_UPS[step].owed(entry) && attemptsAt(step, entry) < MAX_AUTO_RETRIES;

const isPassing = (error: JournalEntry["error"]) => error === null || isAutoRetryableCode(error.code);

export type Job = "delete" | "upload" | "update-project" | "follow-up";

/** The work that comes next: what was asked for before what is repeated, each in the order of the queue. */
export function nextJob(
  entries: readonly JournalEntry[],
  blockedReason: BlockedReason | null,
  getClip: (clipId: string) => ClipRecord | undefined,
): { clipId: string; job: Job } | null {
  const inOrder = entries.toSorted((one, other) => compare(one.queued_at ?? "", other.queued_at ?? ""));
  const repeated = (entry: JournalEntry) =>
    retriedJob(entry) ?? (blockedReason ? null : upkeep(entry, getClip));
  for (const jobOf of [askedJob, repeated]) {
    for (const entry of inOrder) {
      const job = jobOf(entry);
      if (job === "delete" && blockedReason === "not_signed_in") continue;
      if (job) return { clipId: entry.clip_id, job };
    }
  }
  return null;
}

const compare = (one: string, other: string) => Number(one > other) - Number(one < other);

function askedJob({ state }: JournalEntry): Job | null {
  if (state === "deletion_pending") return "delete";
  return state === "queued" || state === "update_pending" ? "upload" : null;
}

export function retriedJob(entry: JournalEntry): Job | null {
  const { state, error, deletion_attempts, attempts } = entry;
  // The account may have been in order again before the service could say that it was not.
  const mayPass = isPassing(error) || isOfAccount(error);
  if (state !== "error" || !mayPass || (deletion_attempts ?? attempts) >= MAX_AUTO_RETRIES) return null;
  return deletion_attempts === null ? "upload" : "delete";
}

function upkeep(entry: JournalEntry, getClip: (clipId: string) => ClipRecord | undefined): Job | null {
  // Refused for a token that could not be renewed just then; its sign-in has lasted.
  if (entry.state === "blocked" && entry.blocked_reason === "not_signed_in")
    return entry.attempts < MAX_AUTO_RETRIES ? "upload" : null;
  if (entry.state !== "synced") return null;
  if (FOLLOW_UP_ORDER.some((step) => isDue(step, entry))) return "follow-up";
  const clip = getClip(entry.clip_id);
  return clip && !clip.cloudSource && isProjectOwed(entry, clip) ? "update-project" : null;
}

/** Once a project is saved, pending edits wait for the trader to save them. */
export const isProjectOwed = (entry: JournalEntry, clip: ClipRecord): boolean =>
  entry.project_fingerprint !== projectRevision(clip, entry.media_tracks_included) &&
  (entry.project_fingerprint === null || !editsPending(clip));

/**
 * Whether the cloud record is to follow this computer's facts. A clip that came from the cloud may know an older ticker
 * than the record: only one that was named here since the last sync counts, or two computers would correct each other
 * for ever.
 */
export const hasTheSay = (entry: JournalEntry, clip: ClipRecord): boolean =>
  !clip.cloudSource || (clip.symbolEditedAt !== undefined && !isSymbolOf(entry.synced_fingerprint, clip));

/** The entry as a run begins. Camera and microphone go only while the consent still covers them. */
export function started(entry: JournalEntry, clip: ClipRecord, mediaTracksConsented: boolean): EntryPatch {
  const { source, source_uploaded, uploaded_kind, uploaded_export_revision: sent } = entry;
  const isOutdated = uploaded_kind === "raw" || (sent !== null && sent !== exportRevision(clip));
  return {
    ...(source === "export" && source_uploaded && clip.exportPath && isOutdated && VIDEO_OWED),
    state: "uploading",
    error: null,
    blocked_reason: null,
    attempts: entry.attempts + 1,
    media_tracks_included: entry.media_tracks_included && mediaTracksConsented,
  };
}

/** Why a run is being stopped. "restart" puts the clip back in line. */
export type Intent = "pause" | "remove" | "block" | "restart";

export function stopped(intent: Intent, blockedReason: BlockedReason | null): EntryPatch {
  if (intent === "pause") return { state: "paused", error: null };
  if (intent === "remove") return OUT_OF_QUEUE;
  // The gate may have opened again while the run was ending.
  if (intent === "block" && blockedReason) return { state: "blocked", blocked_reason: blockedReason };
  return { state: "queued" };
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

export function failed(thrown: unknown, lastRequestId: string | null): EntryPatch {
  if (thrown instanceof LocalDetailError) {
    const message =
      "This clip's ticker reads like a file path, and those are never sent. Change it in the editor.";
    return { state: "error", error: accountError("upload_invalid", { message }) };
  }
  if (thrown instanceof UploadError) {
    const passing = thrown.kind === "transient" || thrown.kind === "session_expired";
    const facts = { message: thrown.message, request_id: lastRequestId };
    return { state: "error", error: accountError(passing ? "upload_retryable" : "upload_invalid", facts) };
  }
  const error = toDesktopApiError(thrown);
  if (error.code === "internal" && error.status === 0)
    return { state: "error", error: accountError("upload_retryable", { message: localReason(thrown) }) };
  const blocked_reason = ACCOUNT_REFUSALS[error.code];
  return blocked_reason
    ? { state: "blocked", blocked_reason }
    : { state: "error", error: error.toAccountError() };
}

/** The service had no part in the failure. The error's own words may name a path, which the page is never told. */
function localReason(thrown: unknown): string {
  if (isDiskFull(thrown)) return "This computer's disk is too full to prepare the upload.";
  return isNodeError(thrown, "ENOENT")
    ? "One of this clip's files is missing on this computer."
    : "The upload could not be prepared on this computer.";
}
