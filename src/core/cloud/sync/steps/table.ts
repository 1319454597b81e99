import type { AccountErrorRecord } from "#contract/account/errors.ts";
import { isPassing } from "#core/account/index.ts";
import type { Collaborators } from "../collaborators.ts";
import { type EntryPatch, type JournalEntry, MAX_AUTO_RETRIES } from "../entry.ts";
import type { Parcel } from "../parcel.ts";
import {
  accountRefusal,
  type BlockedReason,
  counted,
  isHeldVideoToBePosted,
  isLeaving,
  settled,
} from "../queueRules.ts";
import { isOtherVideoPublic } from "../toldTrades.ts";
import { sendMetadata } from "./cloudRecord.ts";
import type { Posts } from "./posts.ts";
import { sendLatePoster, upload } from "./uploadClip.ts";

export interface StepTools extends Collaborators {
  posts: Posts;
  /** Serves all steps that are done for the clip in a row; undefined when the clip is not in the library. */
  parcel: Parcel | undefined;
}

interface Step {
  isOwed(entry: JournalEntry): boolean;
  /** How often the step has failed, but for the times that the service was away. */
  tries(entry: JournalEntry): number;
  /** Does the step or throws. The worker decides what the failure means, and when another try follows. */
  run(use: StepTools, clipId: string, signal: AbortSignal): Promise<unknown>;
  failureEvent: string;
  /** The changes to the entry after a failure. */
  failed(entry: JournalEntry, error: AccountErrorRecord): EntryPatch;
}

/** Skips the step for a clip that was deleted on this computer. */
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

const isSynced = ({ state }: JournalEntry) => state === "synced";

/** All that the queue does for a clip. */
export const STEPS = {
  delete: {
    isOwed: ({ state }) => state === "deletion_pending",
    tries: ({ deletion }) => deletion?.attempts ?? 0,
    run: ({ posts }, clipId) => posts.deleteCopy(clipId),
    failureEvent: "cloud_clip_delete_failed",
    failed({ state, deletion }, error) {
      // The trader may have asked for something else meanwhile. After a sign-out the deletion waits until its account
      // is back.
      if (state !== "deletion_pending" || !deletion || accountRefusal(error)) return {};
      const attempts = counted(deletion.attempts, error);
      return { state: "error", error: settled(error, attempts), deletion: { attempts } };
    },
  },
  upload: {
    isOwed: ({ state }) => state === "queued" || state === "update_pending",
    tries: ({ attempts }) => attempts,
    run: (use, _, signal) => upload(use, use.parcel!, signal),
    failureEvent: "upload_failed",
    failed({ attempts: before }, error) {
      const attempts = error.verdict === "away" ? before : before + 1;
      const blocked_reason = accountRefusal(error);
      if (blocked_reason) return { state: "blocked", blocked_reason, attempts };
      const lasting = settled(error, attempts);
      return {
        state: "error",
        error: lasting,
        attempts,
        // What is not uploaded by itself is not posted by itself either.
        post: isPassing(lasting) ? undefined : null,
      };
    },
  },
  /** Needs no consent, and is tried until it succeeds. */
  "take-down": {
    // A deletion that is under way takes the post along.
    isOwed: (entry) => entry.take_down !== null && !isLeaving(entry),
    tries: ({ take_down }) => take_down?.attempts ?? 0,
    run: ({ posts }, clipId) => posts.takeDown(clipId),
    failureEvent: "cloud_clip_unpost_failed",
    // After a sign-out it waits until its account is back.
    failed: ({ take_down }, error) =>
      take_down && !accountRefusal(error)
        ? { take_down: { attempts: counted(take_down.attempts, error) } }
        : {},
  },
  poster: {
    isOwed: (entry) => isSynced(entry) && !entry.thumbnail_uploaded,
    tries: ({ thumbnail_attempts }) => thumbnail_attempts,
    run: withParcel(sendLatePoster, { thumbnail_uploaded: true }, "cloud_clip_thumbnail_skipped"),
    failureEvent: "cloud_clip_thumbnail_failed",
    failed: ({ thumbnail_attempts }, error) => ({ thumbnail_attempts: counted(thumbnail_attempts, error) }),
  },
  repost: {
    isOwed: (entry) => isSynced(entry) && entry.posted?.republish_owed === true,
    tries: ({ posted }) => posted?.republish_attempts ?? 0,
    run: ({ posts }, clipId) => posts.renew(clipId),
    failureEvent: "cloud_clip_republish_failed",
    failed: ({ posted }, error) => ({
      posted: posted && { ...posted, republish_attempts: counted(posted.republish_attempts, error) },
    }),
  },
  metadata: {
    // The public page lists what is in this document, so that waits for the post of its video.
    isOwed: (entry) =>
      isSynced(entry) &&
      !entry.metadata_uploaded &&
      (!isOtherVideoPublic(entry) || isHeldVideoToBePosted(entry)),
    tries: ({ metadata_attempts }) => metadata_attempts,
    run: withParcel(sendMetadata, { metadata_uploaded: true }, "cloud_clip_metadata_skipped"),
    failureEvent: "cloud_clip_metadata_failed",
    failed: ({ metadata_attempts }, error) => ({ metadata_attempts: counted(metadata_attempts, error) }),
  },
  post: {
    // A take-down that is still owed goes first.
    isOwed: (entry) => isSynced(entry) && entry.post !== null && !entry.awaited_export && !entry.take_down,
    tries: ({ post }) => post?.attempts ?? 0,
    run: ({ posts }, clipId) => posts.postAsWished(clipId),
    failureEvent: "cloud_clip_post_failed",
    failed({ post }, error) {
      // It was taken back while the service failed.
      if (!post) return {};
      const attempts = counted(post.attempts, error);
      const lasting = settled(error, attempts);
      return { error: lasting, post: isPassing(lasting) ? { ...post, attempts } : null };
    },
  },
} as const satisfies Record<string, Step>;
export type StepName = keyof typeof STEPS;

/** What follows an upload, in this order. None of these steps changes the clip's state. */
export const FOLLOW_UPS = ["poster", "repost", "metadata", "post"] as const satisfies StepName[];

/** Whether a follow-up is owed, allowed and still tried. */
export const isDue = (
  name: (typeof FOLLOW_UPS)[number],
  entry: JournalEntry,
  blockedReason: BlockedReason | null,
): boolean => STEPS[name].isOwed(entry) && !blockedReason && STEPS[name].tries(entry) < MAX_AUTO_RETRIES;
