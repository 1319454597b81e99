import { z } from "zod";

/** Every failure that the customer is told of: one code from a closed list, and sentences that say what it means. */

/** Stands in the names of the channels: a page compiled with another version gets no answer, instead of a wrong one. */
export const ACCOUNT_CONTRACT_VERSION = 1;

/** The codes that the service may send. */
export const ERROR_CODES = [
  "invalid_request",
  "unauthenticated",
  "forbidden",
  "not_found",
  "conflict",
  "rate_limited",
  "email_unverified",
  "profile_incomplete",
  "username_taken",
  "token_invalid",
  "token_expired",
  "onboarding_ticket_invalid",
  "reauthentication_required",
  "upload_invalid",
  "upload_not_finalizable",
  "render_unavailable",
  "profile_handle_required",
  "clip_not_exportable",
  "symbol_unsupported",
  "market_data_unavailable",
  "idempotency_conflict",
  "request_too_large",
  "unsupported_media_type",
  "internal",
  "service_unavailable",
  "timeout",
] as const;
export type ErrorCode = (typeof ERROR_CODES)[number];

const DESKTOP_ACCOUNT_ERROR_CODES = [
  ...ERROR_CODES,
  "network_error",
  "aborted",
  "invalid_response",
  "internet_unavailable",
  "api_unavailable",
  "not_signed_in",
  "session_expired",
  "invalid_credentials",
  "sign_in_expired",
  "sign_in_denied",
  "sign_in_cancelled",
  "sign_in_not_active",
  "safe_storage_unavailable",
  "credentials_corrupt",
  "cloud_sync_consent_required",
  "cloud_storage_unavailable",
  "upload_paused",
  "upload_retryable",
  "client_upgrade_required",
] as const;
export type DesktopAccountErrorCode = (typeof DESKTOP_ACCOUNT_ERROR_CODES)[number];

/** What may help after a failure: another try, one that does not count since the service was away, the trader, or nothing. */
const VERDICTS = ["again", "away", "trader", "never"] as const;
export type Verdict = (typeof VERDICTS)[number];

/** What the trader has to change before another try of an upload. */
const REMEDIES = ["camera consent", "ticker"] as const;
export type Remedy = (typeof REMEDIES)[number];

const sentences = z.string().max(2000);

export const desktopAccountErrorSchema = z.object({
  code: z.enum(DESKTOP_ACCOUNT_ERROR_CODES),
  /** What failed, meant for the customer: no provider's text, no path, no credential. */
  message: sentences,
  /** The service's id of the failed request; the customer can quote it to support. */
  request_id: z.string().max(200).optional(),
  what_still_works: sentences,
  what_is_blocked: sentences,
  /** Recording, library and exports on this computer are untouched. */
  local_is_safe: z.boolean(),
  next_action: sentences,
  /** A journal may lack it. Then `storedEntrySchema` works it out. */
  verdict: z.enum(VERDICTS).optional(),
  remedy: z.enum(REMEDIES).optional(),
});
export type AccountErrorRecord = z.infer<typeof desktopAccountErrorSchema>;
