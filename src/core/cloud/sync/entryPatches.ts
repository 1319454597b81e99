import { type EntryPatch, NO_COPY } from "./entry.ts";

/** What changes together in an entry. */

export const NOT_POSTED = {
  posted: null,
  post_asked: null,
  take_down: null,
} as const satisfies EntryPatch;

export const METADATA_OWED = { metadata_uploaded: false, metadata_attempts: 0 } as const satisfies EntryPatch;

/** The upload session cannot be used any more. */
export const UPLOAD_SPOILT = { upload: null, needs_fresh_keys: true } as const satisfies EntryPatch;

/** The video goes again, and with it what was made from it. */
export const VIDEO_OWED = {
  ...METADATA_OWED,
  ...UPLOAD_SPOILT,
  cloud: { source_uploaded: false },
  thumbnail_uploaded: false,
  thumbnail_attempts: 0,
  bytes_sent: 0,
  bytes_total: 0,
} as const satisfies EntryPatch;

export const NO_CLOUD_COPY = { ...VIDEO_OWED, ...NOT_POSTED, cloud: NO_COPY } as const satisfies EntryPatch;

/** Nothing is to be posted any more, nor uploaded after the export that is being made. */
export const NO_WISH = { post: null, awaited_export: null } as const satisfies EntryPatch;

export const OUT_OF_QUEUE = {
  state: "local_only",
  awaited_export: null,
  blocked_reason: null,
  error: null,
  upload: null,
  bytes_sent: 0,
  bytes_total: 0,
  deletion: null,
  queued_at: null,
} as const satisfies EntryPatch;

/** The clip's cloud copy is to go, and its post with it. */
export const TO_BE_DELETED = {
  ...NO_WISH,
  state: "deletion_pending",
  deletion: { attempts: 0 },
  blocked_reason: null,
  error: null,
} as const satisfies EntryPatch;
