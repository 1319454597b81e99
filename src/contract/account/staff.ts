import { z } from "zod";
import { type AccountSection, isoTimestamp } from "./section.ts";

/** What the staff console may ask for. The service decides which filter key a route understands. */

/** The section keeps the last profile after the sign-in has ended, so its `developer` alone says nothing. */
export const isStaff = (section: AccountSection | null): boolean =>
  section?.session.state === "active" && section.account.safe_profile?.developer === true;

export const NOT_STAFF_MESSAGE = "Developer tools are not enabled on this account.";

/** A write is sent once. When its answer is lost, trying again could refund or mail a second time. */
const OUTCOME_UNKNOWN: Record<string, string> = {
  "developer.accounts.action":
    "Velmora got no clear answer, so this action may have been carried out. Open the account again and check its audit trail before you repeat it.",
  refund_invoice:
    "Velmora got no clear answer, so this refund may have gone through, or may still do so in some minutes. Look for it in the ledger and in Stripe before you refund anything here again.",
  "developer.email.send":
    "Velmora got no clear answer, so this message may have gone out, or may still do so in some minutes. Look for it under History before you send it again.",
};

/** What to say when no clear answer comes to a command. Nothing of one that only reads. */
export const unclearOutcome = ({ type, request }: { type: string; request?: { action: string } }) =>
  OUTCOME_UNKNOWN[request?.action ?? type] ?? OUTCOME_UNKNOWN[type];

export const developerText = z.string().max(200);
const developerList = <T extends z.ZodType>(item: T) => z.array(item).max(50);
const texts = developerList(developerText);
const amount = z.int().min(0);
const cursor = z.string().max(512);
const pageSize = z.int().min(1).max(200);

/** The granularity of an overview's charts. */
export const developerBucket = z.enum(["hour", "day", "week", "month"]);

const developerFilterSchema = z
  .object({
    cursor,
    limit: pageSize,
    order: z.enum(["asc", "desc"]),
    from: isoTimestamp,
    to: isoTimestamp,
    bucket: developerBucket,
    search: developerText,
    /** Account status names, or HTTP status codes. */
    status: z.union([texts, developerList(z.int())]),
    developer: z.boolean(),
    email_verified: z.boolean(),
    plan: texts,
    stripe_status: texts,
    dunning_state: texts,
    cloud_sync: z.boolean(),
    marketing_email: z.boolean(),
    has_open_dispute: z.boolean(),
    created_from: isoTimestamp,
    created_to: isoTimestamp,
    last_login_from: isoTimestamp,
    last_login_to: isoTimestamp,
    sort: developerText,
    environment: z.enum(["test", "live"]),
    /** An account's id, e-mail address, or "@" and user name. */
    account: developerText,
    kind: texts,
    currency: z.string().max(8),
    invoice_status: texts,
    scope: z.enum(["posted", "all"]),
    symbol: developerText,
    direction: z.union([developerText, texts]),
    pnl: z.enum(["known", "unknown", "positive", "negative", "zero"]),
    sync_state: texts,
    retention_state: texts,
    object_kind: texts,
    min_views: amount,
    has_export: z.boolean(),
    app_version: developerText,
    platform: z.enum(["darwin", "win32", "linux"]),
    /** The storage area; `bucket` is the chart granularity. */
    storage_bucket: z.enum(["media", "renders", "public"]),
    min_bytes: amount,
    sources: texts,
    kinds: texts,
    actor_type: texts,
    actor_id: developerText,
    subject_type: developerText,
    subject_id: developerText,
    request_id: developerText,
    ticker: developerText,
    ip: developerText,
    route: developerText,
    code: developerText,
    method: z.enum(["GET", "POST", "PUT", "PATCH", "DELETE"]),
    utm: texts,
    utm_source: texts,
    utm_medium: texts,
    utm_campaign: texts,
    utm_term: texts,
    utm_content: texts,
    host: texts,
    path: texts,
    referrer_host: texts,
    device_type: texts,
    browser: texts,
    os: texts,
    language: texts,
    timezone: texts,
    visitor_id: developerText,
    session_id: developerText,
    returning: z.boolean(),
  })
  .partial();
export type DeveloperFilter = z.infer<typeof developerFilterSchema>;

/** Beside the filter of an overview command. */
export const developerOverviewFields = {
  filter: developerFilterSchema.optional(),
  bucket: developerBucket.optional(),
};
/** Beside the filter of a list command. */
export const developerListFields = {
  filter: developerFilterSchema.optional(),
  cursor: cursor.optional(),
  limit: pageSize.optional(),
};

/** Why the operator acts; it stands on the service's audit record. */
export const auditReason = z.string().min(3).max(500);

const accountAction = <A extends string, F extends z.ZodRawShape>(action: A, fields: F) =>
  z.object({
    action: z.literal(action),
    reason: auditReason,
    ticket_id: developerText.optional(),
    ...fields,
  });

export const developerAccountActionSchema = z.discriminatedUnion("action", [
  accountAction("set_developer", { developer: z.boolean() }),
  accountAction("lock", {}),
  accountAction("unlock", {}),
  accountAction("revoke_sessions", {}),
  accountAction("resend_verification", {}),
  accountAction("cancel_subscription", {}),
  accountAction("reactivate_subscription", {}),
  /** Without an amount the whole invoice is refunded. */
  accountAction("refund_invoice", { invoice_id: developerText, amount_cents: z.int().min(1).optional() }),
  accountAction("unpost_clip", { clip_id: z.string().min(1).max(200) }),
]);
export type DeveloperAccountAction = z.infer<typeof developerAccountActionSchema>;

export const DEVELOPER_LIVE_STREAMS = [
  "activity",
  "accounts",
  "audit",
  "billing",
  "errors",
  "email",
] as const;
export const DEVELOPER_LIVE_STATES = [
  "idle",
  "connecting",
  "open",
  "reconnecting",
  "closed",
  "error",
] as const;

export type DeveloperLiveStream = (typeof DEVELOPER_LIVE_STREAMS)[number];

export interface DeveloperLiveStatus {
  state: (typeof DEVELOPER_LIVE_STATES)[number];
  detail: string | null;
}

/** One frame of the live feed; a frame that fails this check is dropped. */
export const developerLiveEventSchema = z.object({
  type: z.literal("event"),
  id: developerText,
  stream: z.enum(DEVELOPER_LIVE_STREAMS),
  kind: developerText,
  at: isoTimestamp,
  account_id: developerText.nullable(),
  summary: z.string().max(2000),
  data: z.record(z.string(), z.unknown()),
});
export type DeveloperLiveEvent = z.infer<typeof developerLiveEventSchema>;

export const DEVELOPER_PAYLOAD_LIMIT_BYTES = 4 * 1024 * 1024;

/** Whether the service's answer may be handed on to the page; what is no JSON may not. */
export function developerPayloadWithinLimit(payload: unknown): boolean {
  const text = toJson(payload);
  if (text === undefined || text.length > DEVELOPER_PAYLOAD_LIMIT_BYTES) return false;
  return utf8Length(text) <= DEVELOPER_PAYLOAD_LIMIT_BYTES;
}

function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

function utf8Length(text: string): number {
  let bytes = 0;
  for (const character of text) {
    const code = character.codePointAt(0)!;
    bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
  }
  return bytes;
}
