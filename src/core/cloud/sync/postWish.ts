import type { EntryPatch, JournalEntry } from "./entry.ts";

/**
 * Whether the trader wants a clip to be public, as it was asked last. The wish begins here; it ends when the service
 * has granted or refused it, and when the clip leaves the cloud or the queue, another video takes its place or the
 * consent is withdrawn. Every request that publishes looks at it first.
 */

/** `exported` is the revision of the export that was meant; null is whichever video the upload sends. */
export const askedToPost = (exported: string | null, asked_at: string): EntryPatch => ({
  post_wish: { public: true, export: exported, asked_at, sent: false },
  post_attempts: 0,
});

export const askedToTakeDown = (asked_at: string): EntryPatch => ({
  post_wish: { public: false, export: null, asked_at, sent: false },
  post_attempts: 0,
  republish_owed: false,
});

/** What the service may have heard, although its answer was lost, is taken back. */
export function noLongerAsked({ post_wish, posted }: JournalEntry): EntryPatch {
  if (!post_wish?.public) return {};
  return { post_wish: post_wish.sent && !posted ? { ...post_wish, public: false } : null };
}

/** A clip that is to leave the cloud is not to be public either, whatever becomes of its deletion. */
export const askedToDelete = ({ post_wish, posted }: JournalEntry, asked_at: string): EntryPatch =>
  posted || post_wish?.sent ? askedToTakeDown(asked_at) : { post_wish: null };

export const isToBePosted = ({ post_wish }: JournalEntry): boolean => post_wish?.public === true;

export const isToBeTakenDown = ({ post_wish }: JournalEntry): boolean => post_wish?.public === false;

/** The service has not been asked yet: there is no post that could be taken down. */
export const isUnheard = ({ post_wish, posted }: JournalEntry): boolean =>
  post_wish?.public === true && !post_wish.sent && !posted;

/** Whether the wish was for the video that the cloud holds. */
export const isForSentVideo = ({ post_wish, uploaded_export_revision }: JournalEntry): boolean =>
  post_wish !== null && (post_wish.export ?? uploaded_export_revision) === uploaded_export_revision;
