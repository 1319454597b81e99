import type { Collaborators } from "../collaborators.ts";
import type { EntryPatch, JournalEntry } from "../entry.ts";
import type { Parcel } from "../parcel.ts";
import { isToBePosted, isToBeTakenDown } from "../postWish.ts";
import { type Failure, isServiceFault, MAX_AUTO_RETRIES } from "../queueRules.ts";
import { deleteCloudClip, sendMetadata } from "./cloudRecord.ts";
import type { Posts } from "./posts.ts";
import { sendLatePoster, upload } from "./uploadClip.ts";

export interface StepTools extends Collaborators {
  posts: Posts;
  /** Put together once for all that is done for the clip in a row; none when it is not in the library. */
  parcel: Parcel | undefined;
}

interface Step {
  isOwed(entry: JournalEntry): boolean;
  /** How often it has failed for a reason of the clip's own. */
  attempts(entry: JournalEntry): number;
  /** Does it or throws. Whom a failure is charged to, and when another try follows, is not for the step to say. */
  run(use: StepTools, clipId: string, signal: AbortSignal): Promise<unknown>;
  failureEvent: string;
  /** What the journal keeps of a failure that is the clip's own. */
  failed(entry: JournalEntry, failure: Failure): EntryPatch;
}

/** A clip that was deleted here owes nothing more. */
const withParcel =
  (
    send: (use: Collaborators, parcel: Parcel, signal: AbortSignal) => Promise<void>,
    settled: EntryPatch,
    skippedEvent: string,
  ) =>
  async (use: StepTools, clip_id: string, signal: AbortSignal) => {
    if (use.parcel) return send(use, use.parcel, signal);
    use.logger.info(skippedEvent, { clip_id, reason: "clip_not_local" });
    await use.journal.update(clip_id, settled);
  };

/** What no waiting will mend has used up its attempts; what the service has to mend leaves one. */
function counted(attempts: number, { passing, error }: Failure): number {
  if (!passing) return MAX_AUTO_RETRIES;
  return isServiceFault(error) ? Math.min(attempts + 1, MAX_AUTO_RETRIES - 1) : attempts + 1;
}
const isSynced = ({ state }: JournalEntry) => state === "synced";

/** All that the queue does for a clip. The follow-ups come in this order, and never change the clip's state. */
export const STEPS = {
  delete: {
    isOwed: ({ state }) => state === "deletion_pending",
    attempts: ({ deletion_attempts }) => deletion_attempts ?? 0,
    run: deleteCloudClip,
    failureEvent: "cloud_clip_delete_failed",
    failed: ({ state, deletion_attempts }, { error, blocked_reason }) => ({
      // After a sign-out it stays pending until its account is back; and the trader may have asked for another thing.
      ...(state === "deletion_pending" && !blocked_reason && { state: "error", error }),
      deletion_attempts: deletion_attempts === null ? null : deletion_attempts + 1,
    }),
  },
  upload: {
    isOwed: ({ state }) => state === "queued" || state === "update_pending",
    attempts: ({ attempts }) => attempts,
    run: (use, _, signal) => upload(use, use.parcel!, signal),
    failureEvent: "upload_failed",
    failed: (_, { error, blocked_reason }) =>
      blocked_reason ? { state: "blocked", blocked_reason } : { state: "error", error },
  },
  "take-down": {
    isOwed: (entry) => isToBeTakenDown(entry) && entry.deletion_attempts === null,
    attempts: ({ post_attempts }) => post_attempts,
    run: ({ posts }, clipId) => posts.settle(clipId),
    failureEvent: "cloud_clip_unpost_failed",
    failed: ({ post_attempts }) => ({ post_attempts: post_attempts + 1 }),
  },
  poster: {
    isOwed: (entry) => isSynced(entry) && !entry.thumbnail_uploaded,
    attempts: ({ thumbnail_attempts }) => thumbnail_attempts,
    run: withParcel(sendLatePoster, { thumbnail_uploaded: true }, "cloud_clip_thumbnail_skipped"),
    failureEvent: "cloud_clip_thumbnail_failed",
    failed: (entry, failure) => ({ thumbnail_attempts: counted(entry.thumbnail_attempts, failure) }),
  },
  repost: {
    isOwed: (entry) => isSynced(entry) && entry.republish_owed && entry.posted,
    attempts: ({ republish_attempts }) => republish_attempts,
    run: ({ posts }, clipId) => posts.renew(clipId),
    failureEvent: "cloud_clip_republish_failed",
    failed: (entry, failure) => ({ republish_attempts: counted(entry.republish_attempts, failure) }),
  },
  metadata: {
    isOwed: (entry) => isSynced(entry) && !entry.metadata_uploaded,
    attempts: ({ metadata_attempts }) => metadata_attempts,
    run: withParcel(sendMetadata, { metadata_uploaded: true }, "cloud_clip_metadata_skipped"),
    failureEvent: "cloud_clip_metadata_failed",
    failed: (entry, failure) => ({ metadata_attempts: counted(entry.metadata_attempts, failure) }),
  },
  post: {
    isOwed: (entry) => isSynced(entry) && isToBePosted(entry),
    attempts: ({ post_attempts }) => post_attempts,
    run: ({ posts }, clipId) => posts.settle(clipId),
    failureEvent: "cloud_clip_post_failed",
    failed: (entry, failure) => ({
      error: failure.error,
      post_attempts: counted(entry.post_attempts, failure),
    }),
  },
} as const satisfies Record<string, Step>;
export type StepName = keyof typeof STEPS;

export const FOLLOW_UPS = (Object.keys(STEPS) as StepName[]).filter(
  (name) => name !== "delete" && name !== "upload",
);

/** Whether a follow-up is owed and still tried. Nobody gives up taking a post down. */
export const isDue = (name: (typeof FOLLOW_UPS)[number], entry: JournalEntry): boolean =>
  STEPS[name].isOwed(entry) && (name === "take-down" || STEPS[name].attempts(entry) < MAX_AUTO_RETRIES);
