/**
 * What the service answers to the staff console. The core hands these on unread, so the page takes none of it
 * for granted: it reads them as `Unchecked`. Times are ISO 8601 texts, money is whole cents.
 */

/** Any member, at any depth, may be missing or null. */
export type Unchecked<T> = T extends readonly (infer Item)[]
  ? Unchecked<Item>[]
  : T extends object
    ? { [Key in keyof T]?: Unchecked<T[Key]> | null }
    : T;

type Numbers<Key extends string> = Record<Key, number>;

export interface SeriesPoint {
  at: string;
  values: Record<string, number>;
}

export interface Breakdown {
  items: { key: string; label: string; value: number }[];
}

export interface Overview<Summary> {
  summary: Summary;
  series: SeriesPoint[];
  breakdowns: Record<string, Breakdown>;
}

export interface RowPage<Row> {
  rows: Row[];
  next_cursor: string | null;
  total?: number;
}

export interface PlatformOverview {
  accounts: Numbers<"total" | "active" | "new_7d" | "signed_in_7d">;
  revenue: Numbers<"mrr_cents" | "subscribers_active" | "gross_30d_cents"> & { currency: string };
  clips: Numbers<"posted_total" | "posted_7d" | "views_total">;
  storage: Numbers<"total_bytes" | "clips">;
  events: Numbers<"activity_24h" | "audit_24h">;
  errors: Numbers<"count_24h" | "count_7d">;
  email: Numbers<"queued" | "dead_letter_7d">;
  live: Numbers<"sockets_open">;
  series: SeriesPoint[];
  server_time: string;
}

/** The service's paid plans by key; an account without one has the plan "none". */
export const PAID_PLANS = { creator: "Creator", pro: "Pro", studio: "Studio" } as const;

export type AccountsSummary = Numbers<
  | "total"
  | "active"
  | "pending"
  | "locked"
  | "deletion_pending"
  | "developers"
  | "verified"
  | "signed_in_7d"
  | "signed_in_30d"
  | "paying"
>;

export interface DeveloperAccountRow {
  id: string;
  email: string;
  username: string | null;
  first_name: string | null;
  last_name: string | null;
  status: string;
  plan: string;
  dunning_state: string;
  developer: boolean;
  email_verified: boolean;
  created_at: string;
  last_login_at: string | null;
}

export interface AccountReference {
  id: string;
  email?: string;
  username?: string | null;
}

export interface SessionRow {
  id: string;
  client_type: string;
  platform: string | null;
  label: string | null;
  app_version: string | null;
  ip_prefix: string | null;
  last_used_at: string;
  revoked_at: string | null;
  revoke_reason: string | null;
}

export interface ActivityRow {
  event_id: string;
  type: string;
  trade: { ticker: string; direction: string; pnl: number | null };
  occurred_at: string;
  app_version: string;
}

export interface AuditRow {
  id: string;
  created_at: string;
  action: string;
  actor: { type: string; id: string };
  subject: { type: string; id: string };
  reason: string | null;
  request_id: string | null;
}

export interface OutboxRow {
  id: string;
  template: string;
  state: string;
  attempts: number;
  created_at: string;
  sent_at: string | null;
  result: string | null;
}

export type TicketRow = Record<"id" | "subject" | "type" | "status" | "priority" | "updated_at", string>;

export interface DeveloperAccountDetail {
  account: DeveloperAccountRow;
  /** The sections that the service could not read; they arrive empty. */
  warnings: string[];
  clips: Numbers<"total" | "posted" | "bytes" | "synced">;
  errors_30d: number;
  sessions: SessionRow[];
  billing: {
    overview: {
      plan_key: string;
      stripe_status: string;
      paid_through: string | null;
      service_period: { start: string; end: string } | null;
      cancel_at_period_end: boolean;
      dunning: { state: string };
      amount_cents?: number | null;
      currency?: string;
    };
    subscription: SubscriptionRow | null;
    invoices: InvoiceRow[];
    ledger: LedgerRow[];
  };
  activity: ActivityRow[];
  audit: AuditRow[];
  email: OutboxRow[];
  support: TicketRow[];
}

export type RevenueSummary = Numbers<
  | "gross_cents"
  | "refunded_cents"
  | "disputed_cents"
  | "net_cents"
  | "mrr_cents"
  | "arpu_cents"
  | "invoices_paid"
  | "invoices_failed"
  | "new_subscriptions"
  | "ended_subscriptions"
> & { currency: string | null; subscribers: Numbers<"active" | "past_due"> };

export interface BillingRow {
  id: string;
  account_id: string;
  account_email: string | null;
  environment: "test" | "live";
}

export interface InvoiceRow extends BillingRow {
  number: string | null;
  stripe_invoice_id: string;
  status: string;
  amount_paid_cents: number | null;
  amount_due_cents: number;
  currency: string;
  attempt_count: number;
  paid_at: string | null;
  created_at: string;
}

export interface LedgerRow extends BillingRow {
  occurred_at: string;
  kind: string;
  /** Absent when the entry moves no money. */
  amount_cents?: number;
  currency?: string;
  plan_key: string | null;
  actor: { kind: string; id?: string };
  reason: string | null;
}

export interface SubscriptionRow extends BillingRow {
  stripe_subscription_id: string;
  stripe_customer_id: string;
  plan_key: string;
  stripe_status: string;
  current_period_end: string;
  cancel_at_period_end: boolean;
  dunning: { state: string } | null;
  dispute: { state: string } | null;
  created_at: string;
}

export type ClipsSummary = Numbers<
  | "posted_total"
  | "posted_in_range"
  | "views_total"
  | "unposted_in_range"
  | "clips_total"
  | "clips_synced"
  | "accounts_posting"
>;

export interface ClipRow {
  id: string;
  clip_id: string;
  symbol: string | null;
  direction: string;
  pnl: { known: boolean; amount: number | null; unit: string; currency: string | null };
  account: AccountReference;
  captured_at: string;
  created_at: string;
  posted_at: string | null;
  views: number;
  sizes: Numbers<"source" | "thumbnail" | "exports" | "public">;
  sync_state: string;
  retention_state: string;
  has_export: boolean;
  public_url: string | null;
  app_version: string;
}

export type BytesByKind = Numbers<"source" | "export" | "thumbnail" | "public">;

export type StorageSummary = Numbers<
  | "total_bytes"
  | "object_count"
  | "clip_count"
  | "accounts_with_media"
  | "open_uploads"
  | "expired_uploads_pending"
  | "tombstones"
  | "avg_bytes_per_clip"
> & {
  bytes_by_kind: BytesByKind;
  bytes_by_bucket: Record<string, number>;
  purge_scheduled: Numbers<"bytes" | "clips">;
};

export interface StorageAccountRow {
  account: AccountReference;
  clips: number;
  bytes_total: number;
  bytes: BytesByKind;
  last_upload_at: string;
  open_uploads: number;
}

export interface StorageObjectRow {
  id: string;
  clip_id: string;
  account: AccountReference;
  bytes_total: number;
  bytes: BytesByKind;
  /** From the kind of object to the bucket that holds it. */
  buckets: Record<string, string>;
  content_type: string | null;
  created_at: string;
  sync_state: string;
  retention_state: string;
}

export interface EventsSummary {
  total: number;
  by_source: Record<string, number>;
  activity: Numbers<"trades_started" | "trades_exited" | "exports" | "level_changes">;
  errors: number;
}

export interface EventRow {
  /** Unique within its source only. */
  id: string;
  source: string;
  kind: string;
  at: string;
  summary: string;
  account_id?: string;
  account_email?: string;
}

export type ErrorsSummary = Numbers<"total" | "panics" | "unique_routes" | "affected_accounts"> & {
  by_status: Record<string, number>;
};

export interface ServerErrorRow {
  id: string;
  occurred_at: string;
  status: number;
  panic?: string;
  method: string;
  route: string;
  code: string;
  account_id: string;
  request_id: string;
  duration_ms: number;
}

export type ServerErrorDetail = ServerErrorRow &
  Record<
    | "path"
    | "query"
    | "session_client"
    | "installation_id"
    | "ip"
    | "user_agent"
    | "service"
    | "version"
    | "environment"
    | "trace"
    | "error"
    | "stack",
    string
  >;

export type LandingsSummary = Numbers<
  "landings" | "unique_visitors" | "new_visitors" | "returning_visitors" | "campaigns" | "bots" | "unique_ips"
> & {
  /** Empty when the landings without a tag rank first. */
  top_utm: string | null;
};

/** One arrival on the web site. A text is empty when the landing has no such value. */
export interface LandingRow {
  id: string;
  received_at: string;
  utm: string;
  utm_source: string;
  utm_medium: string;
  utm_campaign: string;
  path: string;
  referrer: string;
  referrer_host: string;
  ua: Record<"device_type" | "browser" | "os", string>;
  ip: string;
  visitor_id: string;
  returning: boolean;
  client: { language?: string; timezone?: string };
}

export interface ResolvedRecipient {
  account_id: string;
  email: string;
  username?: string | null;
  status: string;
  email_verified: boolean;
  marketing_email: boolean;
}

export interface RecipientResolution {
  resolved: ResolvedRecipient[];
  unknown: string[];
}

export interface BroadcastPreview {
  subject: string;
  preheader?: string;
  html: string;
  text: string;
}

type DeliveryCounts = Numbers<"sent" | "queued" | "retrying" | "dead_letter" | "cancelled">;

/** A row of the history, and the answer to a send. */
export interface BroadcastRow {
  id: string;
  subject: string;
  reason: string;
  essential: boolean;
  test_only: boolean;
  recipient_count: number;
  skipped: { entry: string; reason: string }[];
  delivery: DeliveryCounts;
  created_at: string;
}
