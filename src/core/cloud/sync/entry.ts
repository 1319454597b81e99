import { z } from "zod";
import { desktopAccountErrorSchema } from "#contract/account/errors.ts";
import { CLOUD_BLOCKED_REASONS, CLOUD_SYNC_STATES } from "#contract/account/section.ts";
import { OBJECT_KINDS } from "#contract/service/clips.ts";
import { isPassing } from "#core/account/index.ts";
import { type ClipRecord, exportOriginSchema } from "#model/clip.ts";
import { isRecord } from "#model/isRecord.ts";
import { SHA256_HEX } from "../storage/checksums.ts";

/**
 * Where one clip stands with the cloud library. Entries are stored flat, as version 1 of the journal has them. Members with
 * a default may be missing there.
 */

const count = z.int().min(0).default(0);
const text = z.string().nullable().default(null);
const flag = z.boolean().default(false);
const fileChoice = z.enum(["raw", "export"]).nullable().default(null);

const uploadSchema = z.object({
  upload_id: z.string().min(1),
  object_kind: z.enum(OBJECT_KINDS),
  /** Null when the keychain could not seal it. */
  sealed_session_uri: text,
  expires_at: z.string(),
  chunk_size: z.int().min(1).nullable(),
  size: count,
  content_type: z.string().min(1),
  checksum_sha256: z.string().regex(SHA256_HEX).optional(),
});
export type StoredUpload = z.infer<typeof uploadSchema>;

/** What the cloud has. */
const cloudSchema = z.object({
  cloud_created: flag,
  /** The record's version, as the service last told it. */
  cloud_updated_at: text.catch(null),
  /** The chosen video has arrived. */
  source_uploaded: flag,
  source_checksum: text,
  /** Which video it has, be it one that is to be replaced. */
  uploaded_kind: fileChoice,
  uploaded_export_revision: text,
  /** The trades that this export of a merged clip shows, by their ids; null where nobody has noted them. */
  uploaded_trades: z.array(z.string()).nullable().default(null),
  /** The clip's project revision when its project was last saved, or found to need none. */
  project_fingerprint: text,
  project_revision: z.int().min(1).nullable().default(null),
  /** The recordings that the two checksums below belong to. */
  project_source_fingerprint: text,
  project_source_sha256: text,
  project_camera_sha256: text,
  synced_fingerprint: text,
  synced_at: text,
});
export const NO_COPY = cloudSchema.parse({});

/** What is public. */
const postSchema = z.object({
  /** The video, as `heldVideo` names it; null when another computer has posted it. */
  posted_video: text,
  /** What the export was made from; null when nobody here knows. */
  posted_origin: exportOriginSchema.nullable().default(null),
  public_id: text,
  public_url: text,
  /** The public copy lacks a poster that arrived after the post. */
  republish_owed: flag,
  republish_attempts: count,
});
export const UNKNOWN_POST = postSchema.parse({});

/** What is to be uploaded, and how that stands. */
const queueSchema = z.object({
  clip_id: z.string().min(1),
  /** What the trader chose to send. */
  source: fileChoice,
  /** Nobody chose this upload: it ends with "Sync new clips automatically". */
  unasked: flag,
  /** The export, by its render revision, that is to be uploaded once it is made. */
  awaited_export: text,
  /**
   * The service's time when the trader saw the clip's post last, and pressed what waits: a post, the end of one, or a
   * deletion. It replaces nothing newer.
   */
  post_seen_at: text,
  /**
   * The record's version when the service was asked to post the clip, until it has answered; empty once this computer has
   * changed the record. While this is not null, the clip counts as posted when that is taken back.
   */
  post_asked: text,
  state: z.enum(CLOUD_SYNC_STATES),
  blocked_reason: z.enum(CLOUD_BLOCKED_REASONS).nullable().default(null),
  error: desktopAccountErrorSchema.nullable().default(null),
  /** How many uploads in a row have failed, but for those that failed because the service was away. */
  attempts: count,
  /** The bytes of the video, without the poster and the project. */
  bytes_sent: count,
  bytes_total: count,
  media_tracks_included: flag,
  upload: uploadSchema.nullable().default(null),
  /** The requests need new idempotency keys: under the old ones the service repeats answers that no longer hold. */
  needs_fresh_keys: flag,
  /** The clip as it was exported; it is saved as the project in place of the live record. */
  project_snapshot: z.custom<ClipRecord>(isRecord).nullable().default(null),
  thumbnail_uploaded: flag,
  /** Where a journal lacks it, the poster of a recording may show an export that was to stay here. */
  thumbnail_is_of_video: z.literal(true).default(true),
  thumbnail_attempts: count,
  metadata_uploaded: flag,
  metadata_attempts: count,
  queued_at: text,
  updated_at: z.string(),
});

const flatSchema = z.object({
  ...queueSchema.shape,
  post_when_synced: flag,
  post_video: text,
  post_attempts: count,
  unpost_owed: flag,
  deletion_attempts: z.int().min(0).nullable().default(null),
  ...cloudSchema.shape,
  ...postSchema.shape,
  posted: flag,
});

export const entrySchema = flatSchema.transform((entry) => ({
  ...queueSchema.parse(entry),
  /** To be posted at the end of the upload. The video is as `heldVideo` names it; null for the one that is uploaded next. */
  post: entry.post_when_synced ? { video: entry.post_video, attempts: entry.post_attempts } : null,
  /** The trader has taken its post down, which the service has yet to confirm. */
  take_down: entry.unpost_owed ? { attempts: entry.post_attempts } : null,
  /** The cloud copy is to be deleted. A deletion that failed stays one: it must never come back as an upload. */
  deletion: entry.deletion_attempts === null ? null : { attempts: entry.deletion_attempts },
  cloud: cloudSchema.parse(entry),
  posted: entry.posted ? postSchema.parse(entry) : null,
}));

export function flat(entry: JournalEntry): z.input<typeof flatSchema> {
  const { cloud, posted, post, take_down, deletion, ...queue } = entry;
  return {
    ...{ ...queue, ...cloud, ...(posted ?? UNKNOWN_POST) },
    posted: posted !== null,
    post_when_synced: post !== null,
    post_video: post?.video ?? null,
    post_attempts: (post ?? take_down)?.attempts ?? 0,
    unpost_owed: take_down !== null,
    deletion_attempts: deletion?.attempts ?? null,
  };
}

export type JournalEntry = z.infer<typeof entrySchema>;
/** A member that is undefined stays as it is. */
export type EntryPatch = Partial<Omit<JournalEntry, "clip_id" | "updated_at" | "cloud">> & {
  cloud?: Partial<JournalEntry["cloud"]>;
};

export function patched(entry: JournalEntry, { cloud, ...patch }: EntryPatch): JournalEntry {
  const given = (members: object) =>
    Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined));
  return { ...entry, ...given(patch), cloud: { ...entry.cloud, ...given(cloud ?? {}) } };
}

export const MAX_AUTO_RETRIES = 6;

/** How the refusal of a camera begins. A journal may have that sentence without its remedy. */
const CAMERA_REFUSED = "This export includes your camera track";

/** Reads also an entry that lacks what was added to version 1 of the journal. */
export const storedEntrySchema = z.preprocess((stored) => {
  if (!isRecord(stored)) return stored;
  const { attempts, post_when_synced } = stored;
  const known = desktopAccountErrorSchema.safeParse(stored.error).data;
  const isGivenUp = Number(attempts) >= MAX_AUTO_RETRIES;
  const error = known && {
    ...(isGivenUp && { verdict: "trader" as const }),
    ...(known.message.startsWith(CAMERA_REFUSED) && { remedy: "camera consent" as const }),
    ...known,
  };
  const isPosterDoubtful = stored.uploaded_kind === "raw" && !stored.thumbnail_is_of_video;
  return {
    ...stored,
    ...(error && { error }),
    ...(isPosterDoubtful && { thumbnail_uploaded: false }),
    // Such an entry may still have the flag of a post that was refused, or whose upload was given up.
    post_when_synced: post_when_synced === true && (!error || isPassing(error)),
  };
}, entrySchema);

/** The name of the video that the cloud has: its export's revision, or "raw" for the recording; null for none. */
export const heldVideo = ({ cloud }: JournalEntry): string | null =>
  cloud.uploaded_kind === "raw" ? "raw" : cloud.uploaded_export_revision;

export const isRunning = ({ state }: JournalEntry): boolean => state === "uploading" || state === "verifying";
