import type { AccountErrorRecord, DesktopAccountErrorCode } from "#contract/account/errors.ts";
import { cloudLacks } from "#contract/projectState.ts";
import type { CloudClipRecord } from "#contract/service/clips.ts";
import { accountError, isPassing, publicClipPageUrl, toDesktopApiError } from "#core/account/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { showsTrader } from "#model/exporting/cameraConsent.ts";
import { isSameVideo } from "#model/exporting/exportFreshness.ts";
import { cloudFingerprint } from "../facts/clipRequests.ts";
import { tradesOfExport } from "../facts/exportedTrades.ts";
import { hasStaleProject } from "../sources/receipt.ts";
import { UploadError } from "../storage/uploadError.ts";
import {
  type EntryPatch,
  heldVideo,
  isRunning,
  type JournalEntry,
  MAX_AUTO_RETRIES,
  UNKNOWN_POST,
} from "./entry.ts";
import {
  NO_CLOUD_COPY,
  NO_WISH,
  NOT_POSTED,
  OUT_OF_QUEUE,
  TO_BE_DELETED,
  VIDEO_OWED,
} from "./entryPatches.ts";
import { exportRevision, projectRevision } from "./revisions.ts";

/** What the upload queue decides, as functions of a journal entry. */

export type BlockedReason = NonNullable<JournalEntry["blocked_reason"]>;

export interface UploadWish {
  includeMediaTracks?: boolean | undefined;
  /** Absent: the earlier choice stays. */
  source?: "raw" | "export" | undefined;
  /** Absent: an earlier wish stays, unless the recording is chosen now in place of an export. */
  postWhenSynced?: boolean | undefined;
  /** The clip as its new export shows it, to be saved with that. */
  projectSnapshot?: ClipRecord | undefined;
  /** The name under which that export may be awaited. */
  renderRevision?: string | undefined;
  /** The trader has not chosen this clip. */
  unasked?: boolean | undefined;
}

interface QueueFacts {
  clip?: ClipRecord | undefined;
  blockedReason: BlockedReason | null;
  now: string;
  /** The service's time. */
  pressedAt: string;
}

/**
 * Which file is uploaded unasked after an export: the screen recording, if the export shows a camera that is to stay on
 * this computer.
 */
export const fileAfterExport = (clip: ClipRecord, mediaTracks: boolean) =>
  showsTrader(clip) && !mediaTracks && !clip.cloudSource ? "raw" : "export";

/** What a wish to upload makes of a clip's entry. */
export function enqueued(
  entry: JournalEntry,
  wish: UploadWish & { includeMediaTracks: boolean },
  { clip, blockedReason, now, pressedAt }: QueueFacts,
): EntryPatch {
  const { source, includeMediaTracks, projectSnapshot: project_snapshot } = wish;
  const post = wishedPost(entry, wish, clip, pressedAt);
  const isNew = entry.state === "local_only" && entry.awaited_export === null;
  const unasked = wish.unasked === true && (entry.unasked || isNew);
  // An export that has finished or was chosen meanwhile is for the next run.
  const isForNextRun = project_snapshot !== undefined || source === "export";
  if (isRunning(entry)) return { ...post, unasked, project_snapshot, ...(isForNextRun && { source }) };

  const otherVideo =
    source !== undefined &&
    (source !== entry.source ||
      (source === "export" &&
        clip !== undefined &&
        exportRevision(clip) !== entry.cloud.uploaded_export_revision));
  const resend = entry.cloud.source_uploaded && otherVideo;
  const upToDate =
    entry.state === "synced" &&
    !resend &&
    clip !== undefined &&
    entry.cloud.synced_fingerprint === cloudFingerprint(clip) &&
    entry.cloud.project_fingerprint === projectRevision(clip, includeMediaTracks);
  if (upToDate && !blockedReason) return post;

  const choices = {
    ...post,
    ...(resend && VIDEO_OWED),
    unasked,
    source,
    project_snapshot,
    media_tracks_included: includeMediaTracks,
    deletion: null,
    blocked_reason: blockedReason,
    error: null,
    queued_at: entry.queued_at ?? now,
  };
  if (blockedReason)
    return { ...choices, state: "blocked", ...(blockedReason !== "not_signed_in" && NO_WISH) };
  if (entry.state === "synced") return { ...choices, state: "update_pending", queued_at: now };
  return { ...choices, state: "queued" };
}

/** Why the last post was not made no longer counts. A failed upload keeps its reason. */
export const postReasonOver = ({ state }: JournalEntry): EntryPatch =>
  state === "error" ? {} : { error: null };

const newPost = (entry: JournalEntry, video: string | null, post_seen_at: string): EntryPatch => ({
  ...postReasonOver(entry),
  post: { video, attempts: 0 },
  post_seen_at,
  post_asked: entry.post_asked && "",
});

function wishedPost(
  entry: JournalEntry,
  { postWhenSynced, source, projectSnapshot, renderRevision }: UploadWish,
  clip: ClipRecord | undefined,
  pressedAt: string,
): EntryPatch {
  if (postWhenSynced) {
    const chosen = source ?? entry.source;
    const video = chosen === "export" && clip ? exportRevision(clip) : chosen;
    return { ...newPost(entry, video, pressedAt), awaited_export: null };
  }
  if (projectSnapshot) return afterExport(entry, projectSnapshot, renderRevision);
  return source === "raw" && entry.source !== "raw" ? NO_WISH : {};
}

/** Whether the video that the cloud has is the one to be posted. */
export const isHeldVideoToBePosted = (entry: JournalEntry): boolean =>
  entry.post !== null &&
  !entry.awaited_export &&
  (entry.post.video === null || entry.post.video === heldVideo(entry));

/** No video has this name. */
export const REPLACED = "replaced";

/** The post that waits already, tied to its video, as another one may be uploaded next. */
const postBefore = (entry: JournalEntry): EntryPatch["post"] =>
  entry.post && { ...entry.post, video: entry.post.video ?? heldVideo(entry) ?? REPLACED };

/** The trader wants this export to be uploaded, or also posted. */
export function awaiting(
  entry: JournalEntry,
  renderRevision: string,
  isToBePosted: boolean,
  pressedAt: string,
): EntryPatch {
  // What is to be posted is uploaded anyway.
  if (entry.awaited_export === renderRevision && !isToBePosted) return {};
  return {
    awaited_export: renderRevision,
    unasked: false,
    ...(isToBePosted ? newPost(entry, null, pressedAt) : { post: postBefore(entry) }),
  };
}

/**
 * An export of the clip has ended: the one that is to be posted, or another. That must not be posted in its place, unless it
 * shows the same and has replaced a file that still waits for its upload.
 */
export function afterExport(
  entry: JournalEntry,
  exported: ClipRecord,
  renderRevision: string | undefined,
): EntryPatch {
  const { awaited_export, post, project_snapshot: earlier } = entry;
  // "Post" may have been pressed again before this one was heard of.
  const isAnotherAwaited = awaited_export !== null && awaited_export !== renderRevision;
  const isAwaited = awaited_export === renderRevision && post?.video === null;
  const isBeingSent = isRunning(entry) && !entry.cloud.source_uploaded;
  const isMadeAnew =
    earlier &&
    post?.video === exportRevision(earlier) &&
    post.video !== heldVideo(entry) &&
    !isBeingSent &&
    isSameVideo(earlier.lastExport, exported.lastExport);
  if (isAwaited || isMadeAnew)
    return {
      awaited_export: isAnotherAwaited ? undefined : null,
      post: { video: exportRevision(exported), attempts: 0 },
    };
  return isAnotherAwaited ? {} : { awaited_export: null, post: postBefore(entry) };
}

/** The entry of a clip whose video a cloud render has put into the cloud library, so that it need not be uploaded. */
export const renderedInCloud = (
  exported: ClipRecord,
  revision: number | undefined,
  mediaTracks: boolean,
  checksum: string | undefined,
): EntryPatch => ({
  ...VIDEO_OWED,
  // Not "synced": a poster that is sent after that also renews the public post, which would then show this video.
  state: "update_pending",
  source: "export",
  media_tracks_included: mediaTracks,
  cloud: {
    cloud_created: true,
    source_uploaded: true,
    source_checksum: checksum ?? null,
    uploaded_kind: "export",
    uploaded_export_revision: exportRevision(exported),
    uploaded_trades: tradesOfExport(exported),
    project_fingerprint: projectRevision(exported, mediaTracks),
    project_revision: revision ?? null,
  },
});

const isToBePosted = ({ post, post_asked }: JournalEntry): boolean => post !== null || post_asked !== null;

const hasWish = (entry: JournalEntry): boolean => isToBePosted(entry) || entry.awaited_export !== null;

/**
 * What becomes of an entry whose post is taken back. Once the service was asked for it, nobody can say whether it is made,
 * and has replaced the clip's last post: then nothing of the clip stays public.
 */
export const calledOff = ({ post_asked, posted }: JournalEntry, pressedAt: string): EntryPatch => ({
  post: null,
  ...(post_asked !== null && {
    ...postEnded(pressedAt),
    ...(posted && GONE_WITH_IT),
  }),
});

/** The trader takes the clip's post down. */
export const postEnded = (pressedAt: string): EntryPatch => ({
  post: null,
  take_down: { attempts: 0 },
  post_seen_at: pressedAt,
});

/** Whether the clip waits for its turn, for the first time or after a failure. */
export const isInLine = ({ state }: JournalEntry): boolean =>
  state === "queued" || state === "update_pending" || state === "error";

/**
 * What becomes of an entry while uploads are blocked for this reason, or may run (null). A deletion needs no consent,
 * and is never blocked.
 */
export function gated(entry: JournalEntry, reason: BlockedReason | null): EntryPatch | null {
  if (reason) {
    const waits = (isInLine(entry) || isRunning(entry)) && !entry.deletion;
    // What is to be posted outlasts a sign-in that has run out, but no sign-out. An upload waits for its account.
    const ended = reason !== "not_signed_in" && isToBePosted(entry) ? { post: null } : null;
    if (waits) return { state: "blocked", blocked_reason: reason, error: null, ...ended };
    // Signing out ends the consent first, and the sign-in after it.
    const isOutdated =
      entry.state === "blocked" && entry.queued_at !== null && entry.blocked_reason !== reason;
    return isOutdated ? { blocked_reason: reason, ...ended } : ended;
  }
  if (entry.state !== "blocked") return null;
  const released = { blocked_reason: null, error: null } as const;
  if (entry.queued_at !== null) return { ...released, state: "queued" };
  if (entry.cloud.synced_at === null) return OUT_OF_QUEUE;
  // The cloud still has the video that was to be replaced.
  return { ...released, state: entry.cloud.source_uploaded ? "synced" : "paused" };
}

/** Few entries need it for their answer, and a library of many years takes its time to be read. */
type ClipOfEntry = () => ListedClip | undefined;

/**
 * Whether the clip's first upload has sent the whole video, but has not come to its end. If it is given up now, that video
 * is deleted in the cloud, since the clip's card will not offer it. What another computer has uploaded does not count.
 */
export const isUnfinishedCopy = (
  { cloud, posted, bytes_sent, bytes_total }: JournalEntry,
  clip: ClipOfEntry,
): boolean =>
  cloud.synced_at === null &&
  !posted &&
  bytes_total > 0 &&
  bytes_sent === bytes_total &&
  wasRecordedHere(clip());

const wasRecordedHere = (clip: ListedClip | undefined): boolean => clip !== undefined && !clip.cloudSource;

/** Once the consent has ended, no upload or post that was asked for under it begins by itself, not even after a new one. */
export function withdrawn(entry: JournalEntry, clip: ClipOfEntry): EntryPatch | null {
  const gone = { ...NO_WISH, queued_at: null } as const;
  if (entry.deletion) return null;
  if (isInLine(entry) || isRunning(entry) || entry.state === "blocked")
    return isUnfinishedCopy(entry, clip)
      ? TO_BE_DELETED
      : { ...gone, state: "blocked", blocked_reason: "consent_required", error: null };
  return hasWish(entry) ? gone : null;
}

/** Such an entry only says until the next consent why its clip is not uploaded. */
export const isWithdrawn = ({ state, queued_at, cloud }: JournalEntry): boolean =>
  state === "blocked" && queued_at === null && cloud.synced_at === null;

/**
 * What becomes of an entry that a backup has brought back, or that came from another computer. Since then the clip may have
 * been uploaded and deleted in the cloud, or posted and taken down, so all that would make it leave again waits for the
 * trader.
 */
export function broughtBack(entry: JournalEntry): EntryPatch | null {
  if (entry.deletion) return null;
  const isWaiting = isInLine(entry) || isRunning(entry) || entry.state === "blocked";
  return {
    ...(isWaiting && { state: "paused", blocked_reason: null, error: null }),
    ...(hasWish(entry) && NO_WISH),
    ...(entry.post &&
      notPosted(
        "Velmora's settings come from a backup or another computer, and it may have been posted since.",
      )),
  };
}

/** What becomes of an upload that nobody chose, once new clips are no longer uploaded by themselves. */
export function endedUnasked(entry: JournalEntry, clip: ClipOfEntry): EntryPatch | null {
  const { unasked, state, cloud, post, deletion } = entry;
  if (!unasked || state === "local_only" || cloud.synced_at !== null) return null;
  if (post || deletion) return null;
  return isUnfinishedCopy(entry, clip) ? TO_BE_DELETED : OUT_OF_QUEUE;
}

/** Where everybody can watch the post. */
export const pageOf = (public_id: string, siteOrigin: string) => ({
  public_id,
  public_url: publicClipPageUrl(siteOrigin, public_id),
});

/** Whether the cloud copy is still to be deleted. One that the service has kept waits for the trader. */
export const isLeaving = (entry: JournalEntry): boolean =>
  entry.state === "deletion_pending" || (entry.deletion !== null && isRetried(entry));

/**
 * How the clip's entry follows the service's record of its post; null when it agrees already. While a post or its end
 * waits, the entry keeps what the trader knew who asked for that.
 */
export function postedAs(
  entry: JournalEntry,
  { post, cloud_id }: Pick<CloudClipRecord, "post" | "cloud_id">,
  siteOrigin: string,
): EntryPatch | null {
  const { posted } = entry;
  const isWaiting = entry.take_down || entry.post || isLeaving(entry);
  if (isWaiting || (post ? posted?.public_id : !posted)) return null;
  if (!post) return NOT_POSTED;
  return {
    ...postReasonOver(entry),
    posted: { ...(posted ?? UNKNOWN_POST), ...pageOf(cloud_id, siteOrigin) },
  };
}

/** The wish to post has ended, and the clip says why. */
export const notPosted = (reason: string): EntryPatch => ({ ...NO_WISH, error: refusalToPost(reason) });

const refusalToPost = (reason: string) =>
  accountError("conflict", {
    message: `${reason} Press Post to publish it as it is now.`,
    verdict: "trader",
  });

/** A post that is taken back was sent already, and may have taken the place of an earlier one, or another computer's. */
export const GONE_WITH_IT: EntryPatch = {
  error: refusalToPost(
    "It had already been sent to your page, so whatever that showed of the clip was taken off it.",
  ),
};

/** The service no longer has the clip. What is wished of it stands. */
export const withoutCopy = ({ state, deletion, awaited_export }: JournalEntry): EntryPatch => ({
  ...NO_CLOUD_COPY,
  ...((state === "synced" || deletion) && { ...OUT_OF_QUEUE, awaited_export }),
});

/**
 * How the wish to post a clip ends when its post was removed elsewhere since, or the clip deleted there; null while it
 * stands. `record` is what the cloud has of the clip.
 */
export function postEndedElsewhere(
  entry: JournalEntry,
  record: CloudClipRecord | undefined,
): EntryPatch | null {
  const { post, take_down, posted, post_asked } = entry;
  if (!post) return null;
  if (!record)
    return {
      ...NO_CLOUD_COPY,
      ...OUT_OF_QUEUE,
      ...notPosted("The clip was deleted from your cloud library meanwhile."),
    };
  if (record.post || take_down) return null;
  if (posted) return { ...NOT_POSTED, ...notPosted("Its post was removed elsewhere meanwhile.") };
  // The service may have posted it without its answer having arrived here.
  const mayHaveBeenPosted = post_asked && post_asked !== record.updated_at;
  return mayHaveBeenPosted
    ? { ...NOT_POSTED, ...notPosted("Its post may have been made, and removed elsewhere since.") }
    : null;
}

/**
 * Whether the clip's project is to be saved in the cloud unasked. Once it is there, edits wait until the trader saves
 * them.
 */
export const isProjectOwed = (entry: JournalEntry, clip: ClipRecord, accountId: string | null): boolean =>
  (hasStaleProject(clip, accountId) ||
    entry.cloud.project_fingerprint !== projectRevision(clip, entry.media_tracks_included)) &&
  (entry.cloud.project_fingerprint === null || cloudLacks(clip, accountId) === "nothing");

/** Another computer has put its own video in the place of the one that was sent from here. */
export function isAnothersVideo({ cloud, upload }: JournalEntry, { objects }: CloudClipRecord): boolean {
  const { source_checksum } = cloud;
  // The one on its way may have arrived without having been heard of.
  const sent = [source_checksum, upload?.checksum_sha256].map((checksum) => checksum?.toLowerCase());
  const held = [objects?.export, objects?.source].flatMap(
    (video) => video?.checksum_sha256?.toLowerCase() ?? [],
  );
  return source_checksum !== null && held.length > 0 && !held.some((checksum) => sent.includes(checksum));
}

/**
 * What the entry notes of another computer's video that the cloud has now. It counts as none of this computer's exports, so
 * that those can still be uploaded. If a post is owed, the video is compared just before it, and sent again if it is another.
 */
export function replacedVideo(entry: JournalEntry, record: CloudClipRecord): EntryPatch | null {
  const { state, post } = entry;
  if (state !== "synced" || post || !isAnothersVideo(entry, record)) return null;
  const { objects } = record;
  return {
    cloud: {
      source_checksum: (objects.export ?? objects.source)?.checksum_sha256,
      uploaded_kind: objects.export ? "export" : "raw",
      uploaded_export_revision: null,
      uploaded_trades: null,
    },
  };
}

/** The entry as a run begins. Camera and microphone go only while the consent still covers them. */
export function started(entry: JournalEntry, clip: ClipRecord, mediaTracksConsented: boolean): EntryPatch {
  const { source_uploaded, uploaded_kind, uploaded_export_revision: sent } = entry.cloud;
  const isOutdated = uploaded_kind === "raw" || (sent !== null && sent !== exportRevision(clip));
  return {
    ...(entry.source === "export" && source_uploaded && clip.exportPath && isOutdated && VIDEO_OWED),
    state: "uploading",
    // Why a post was not made stays, as this may run unasked.
    error: entry.state === "error" ? null : undefined,
    blocked_reason: null,
    media_tracks_included: entry.media_tracks_included && mediaTracksConsented,
  };
}

/**
 * Whether an export was finished or chosen after `sent` was put together. It could not be queued while the clip was
 * uploaded.
 */
export function isExportLeftOut(
  entry: JournalEntry,
  clip: ClipRecord,
  sent: Pick<JournalEntry, "source"> & { exportRevision: string | null },
): boolean {
  if (!clip.exportPath || entry.state !== "synced") return false;
  const revision = exportRevision(clip);
  const isChosen = entry.source === "export" && sent.source !== "export";
  return revision !== entry.cloud.uploaded_export_revision && (isChosen || revision !== sent.exportRevision);
}

const ACCOUNT_REFUSALS: Partial<Record<DesktopAccountErrorCode, BlockedReason>> = {
  unauthenticated: "not_signed_in",
  not_signed_in: "not_signed_in",
  session_expired: "not_signed_in",
  token_invalid: "not_signed_in",
  token_expired: "not_signed_in",
  cloud_sync_consent_required: "consent_required",
};

/** What the upload waits for, if the account has to be put right first. */
export const accountRefusal = ({ code }: AccountErrorRecord): BlockedReason | undefined =>
  ACCOUNT_REFUSALS[code];

export function failureOf(thrown: unknown, lastRequestId: string | null): AccountErrorRecord {
  const error = toDesktopApiError(thrown);
  // It failed on this computer, before or after the service was asked.
  if (error.code === "internal" && error.status === 0)
    return accountError("upload_retryable", { verdict: "again" });
  const { code, detail, requestId, verdict } = error;
  const request_id = error instanceof UploadError ? lastRequestId : requestId;
  const remedy = error instanceof UploadError ? error.remedy : undefined;
  return { ...accountError(code, { message: detail, request_id, verdict }), remedy };
}

/**
 * The number of tries after this failure. One that the service was away for does not count; one that no other try can
 * mend counts as the last.
 */
export const counted = (tries: number, { verdict }: AccountErrorRecord): number =>
  verdict === "away" ? tries : verdict === "again" ? tries + 1 : MAX_AUTO_RETRIES;

/** The failure as it is stored. After the last try that is made unasked, the next is for the trader to ask for. */
export const settled = (error: AccountErrorRecord, tries: number): AccountErrorRecord =>
  error.verdict === "again" && tries >= MAX_AUTO_RETRIES ? { ...error, verdict: "trader" } : error;

/** One more try for what was given up, unless the trader has to change something first. */
export const triedAgain = ({ state, error }: JournalEntry): EntryPatch | null =>
  state === "error" && error?.verdict === "trader" && error.code !== "upload_invalid"
    ? { error: { ...error, verdict: "again" } }
    : null;

/** Whether an upload or a deletion that failed is repeated by itself. */
export const isRetried = ({ state, error }: JournalEntry): boolean =>
  state === "error" && (error === null || isPassing(error));
