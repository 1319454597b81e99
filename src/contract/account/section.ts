import { z } from "zod";
import { exportOriginSchema } from "#model/clip.ts";
import { ACCOUNT_CONTRACT_VERSION, type AccountErrorRecord, desktopAccountErrorSchema } from "./errors.ts";

/** What the page knows of the account: views the core builds, without tokens, paths or signed addresses. */

export type { AccountErrorRecord };

/** Only the length is checked; the core writes UTC ISO 8601 with milliseconds. */
export const isoTimestamp = z.string().min(1).max(64);
const nullableTimestamp = isoTimestamp.nullable();
const count = z.int().min(0);

export const safeProfileSchema = z.object({
  id: z.string().min(1),
  email: z.string(),
  email_verified: z.boolean(),
  /** Opens the staff console. */
  developer: z.boolean().default(false),
  username: z.string().nullable(),
  first_name: z.string().nullable(),
  last_name: z.string().nullable(),
  /** The best label: first name, "@" and username, or the e-mail address. */
  display_name: z.string(),
  account_status: z.enum([
    "pending_email",
    "pending_profile",
    "active",
    "locked",
    "deletion_pending",
    "deleted",
  ]),
  onboarding_state: z.enum(["pending_email", "pending_profile", "complete"]),
});
export type SafeProfile = z.infer<typeof safeProfileSchema>;

const ACCOUNT_STATUSES = ["signed_out", "pending", "active", "expired"] as const;

const accountViewSchema = z.object({
  /** "pending" also covers an account that is signed in but not usable yet. */
  status: z.enum(ACCOUNT_STATUSES),
  safe_profile: safeProfileSchema.nullable(),
  /** Why the status is not "active", in words for the customer. */
  reason: z.string().max(500).nullable(),
});
export type AccountView = z.infer<typeof accountViewSchema>;

/** The browser sign-in that waits for approval. */
export const signInPromptSchema = z.object({
  user_code: z.string().min(1).max(32),
  verification_uri: z.url(),
  verification_uri_complete: z.url(),
  expires_at: isoTimestamp,
  interval_seconds: z.int().min(1),
});
export type SignInPrompt = z.infer<typeof signInPromptSchema>;

const sessionViewSchema = z.object({
  client_type: z.literal("desktop"),
  state: z.enum(["none", "pending", "active", "expired"]),
  expires_at: nullableTimestamp,
  installation_id: z.string().min(1),
  installation_label: z.string().max(200),
  /** "session_only": no keychain can protect the sign-in, so it ends with the application. */
  persistence: z.enum(["encrypted", "session_only"]),
  persistence_reason: z.string().max(500).nullable(),
  sign_in: signInPromptSchema.nullable(),
});
export type SessionView = z.infer<typeof sessionViewSchema>;

export const CLOUD_BLOCKED_REASONS = ["sync_off", "not_signed_in", "consent_required"] as const;
/** The last two come from older services and cannot be cleared by anything the user does here. */
export type CloudBlockedReason =
  (typeof CLOUD_BLOCKED_REASONS)[number] | "deletion_pending" | "retention_window";
const blockedReason: z.ZodType<CloudBlockedReason | null> = z.enum(CLOUD_BLOCKED_REASONS).nullable();

export const CLOUD_SYNC_STATES = [
  "local_only",
  "queued",
  "uploading",
  "paused",
  "verifying",
  "synced",
  "update_pending",
  "deletion_pending",
  "error",
  "blocked",
] as const;
export type CloudSyncState = (typeof CLOUD_SYNC_STATES)[number];

/** How many clips are in each state. */
const cloudSyncSummarySchema = z.object({
  local_only: count,
  queued: count,
  uploading: count,
  paused: count,
  verifying: count,
  synced: count,
  update_pending: count,
  deletion_pending: count,
  error: count,
  blocked: count,
  total: count,
} satisfies Record<CloudSyncState | "total", typeof count>);
export type CloudSyncSummary = z.infer<typeof cloudSyncSummarySchema>;

/** What the user agreed to in the consent dialog on this computer; never inferred from the service. */
export const cloudConsentSchema = z.object({
  copy_version: z.int().min(1),
  consented_at: isoTimestamp,
  media_tracks_enabled: z.boolean(),
  auto_upload: z.boolean(),
});
export type CloudConsent = z.infer<typeof cloudConsentSchema>;

const cloudViewSchema = z.object({
  available: z.boolean(),
  /** True exactly when `blocked_reason` is null. */
  sync_enabled: z.boolean(),
  consent: cloudConsentSchema.nullable(),
  /** The account syncs again, but it had been switched off elsewhere, which has ended this computer's consent. */
  asks_anew: z.boolean(),
  retention_ends_at: nullableTimestamp,
  /** When other accounts were signed in on this computer, if any were. */
  others_signed_in: z.array(z.object({ since: isoTimestamp, until: nullableTimestamp })).optional(),
  blocked_reason: blockedReason,
  sync_summary: cloudSyncSummarySchema,
});
export type CloudView = z.infer<typeof cloudViewSchema>;

export const accountSectionSchema = z.object({
  version: z.literal(ACCOUNT_CONTRACT_VERSION),
  account: accountViewSchema,
  session: sessionViewSchema,
  cloud: cloudViewSchema,
  last_error: desktopAccountErrorSchema.nullable(),
  updated_at: isoTimestamp,
});
export type AccountSection = z.infer<typeof accountSectionSchema>;

/** The state of one clip's cloud copy. */
export const cloudClipSyncViewSchema = z.object({
  clip_id: z.string().min(1),
  state: z.enum(CLOUD_SYNC_STATES),
  percent: z.number().min(0).max(100),
  bytes_sent: count,
  bytes_total: count,
  attempts: count,
  media_tracks_included: z.boolean(),
  blocked_reason: blockedReason,
  error: desktopAccountErrorSchema.nullable(),
  synced_at: nullableTimestamp,
  /** The state and the error are those of a deletion. */
  deleting: z.boolean().optional(),
  /** The cloud's video is the recording as it was captured, not an export. */
  unedited: z.boolean().optional(),
  /** `completedAt` of the export whose video the cloud has. */
  exported_at: isoTimestamp.optional(),
  /** The trader has asked to post it, and that waits for the upload or the connection. */
  to_be_posted: z.boolean().optional(),
  /** Which video that is, as in `posted_video`; absent while its export is still being made. */
  video_to_be_posted: z.union([isoTimestamp, z.literal("raw")]).optional(),
  /** The trader has asked to take its post down, and that waits for the connection. */
  to_be_taken_down: z.boolean().optional(),
  /** On the creator's public page; independent of `state`. */
  posted: z.boolean(),
  /** Which video is public: `completedAt` of its export, or "raw" for the recording; absent when nobody here knows. */
  posted_video: z.union([isoTimestamp, z.literal("raw")]).optional(),
  /** What that export was made from, if it was the clip's last one when it was posted. */
  posted_origin: exportOriginSchema.optional(),
  public_url: z.string().max(2000).nullable(),
  updated_at: isoTimestamp,
});
export type CloudClipView = z.infer<typeof cloudClipSyncViewSchema>;

/** The service's own states of a cloud clip. */
export const CLIP_STATES = [
  "local_only",
  "upload_pending",
  "uploading",
  "verifying",
  "ready",
  "processing",
  "error",
  "deletion_pending",
  "deleted",
] as const;
