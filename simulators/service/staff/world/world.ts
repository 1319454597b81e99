import type { BroadcastDocument } from "#contract/account/broadcast.ts";
import type { DeveloperLiveEvent, DeveloperLiveStream } from "#contract/account/staff.ts";
import type {
  BroadcastRow,
  ClipRow,
  EventRow,
  InvoiceRow,
  LandingRow,
  LedgerRow,
  OutboxRow,
  ServerErrorDetail,
  SessionRow,
  SubscriptionRow,
  TicketRow,
} from "#contract/account/staffAnswers.ts";
import { type Account, randomId } from "../../accounts.ts";
import type { Records } from "../../records.ts";

export const DAY_MS = 86_400_000;
export const PLAN_PRICES: Record<string, number> = { creator: 1200, pro: 2900, studio: 7900 };

export const iso = (time: number): string => new Date(time).toISOString();

type Owned<Row> = Row & { account_id: string };

export interface StoredEvent extends EventRow {
  source: Exclude<DeveloperLiveStream, "errors">;
  actor: { type: string; id: string };
  subject?: { type: string; id: string };
  reason?: string;
  ticket_id?: string;
  request_id?: string;
  trade?: { ticker: string; direction: string; pnl: number | null };
  platform?: string;
  app_version?: string;
  ip?: string;
}

export type StoredClip = ClipRow & { platform: string; content_type: string; unposted_at: string | null };
export type StoredInvoice = InvoiceRow & { plan_key: string; refunded_cents: number };
export type StoredSubscription = SubscriptionRow & { currency: string };
export type StoredBroadcast = BroadcastRow & { document: BroadcastDocument; ticket_id?: string };

/** What an account's owner is like. */
interface Habits {
  platform: string;
  app_version: string;
  ip: string;
  marketing_email: boolean;
}

/** The records that only staff ever see. Whatever is booked, mailed or done is noted among the events, too. */
export class World {
  readonly habits = new Map<Account, Habits>();
  readonly sessions: Owned<SessionRow>[] = [];
  readonly subscriptions: StoredSubscription[] = [];
  readonly invoices: StoredInvoice[] = [];
  readonly ledger: LedgerRow[] = [];
  readonly clips: StoredClip[] = [];
  readonly events: StoredEvent[] = [];
  readonly errors: ServerErrorDetail[] = [];
  readonly landings: LandingRow[] = [];
  readonly outbox: Owned<OutboxRow>[] = [];
  readonly tickets: Owned<TicketRow>[] = [];
  readonly broadcasts: StoredBroadcast[] = [];

  constructor(
    readonly state: Records,
    private readonly publish: (frame: Omit<DeveloperLiveEvent, "type">) => void,
  ) {}

  get now(): number {
    return this.state.clock.now();
  }

  subscriptionOf(account: Pick<Account, "id">): StoredSubscription | undefined {
    return this.subscriptions.find((subscription) => subscription.account_id === account.id);
  }

  acceptsMarketing(account: Account): boolean {
    return this.habits.get(account)?.marketing_email ?? true;
  }

  /** By its id, its address, or "@" and its username. */
  findAccount(name: string): Account | undefined {
    const { accounts } = this.state;
    return name.startsWith("@")
      ? accounts.byHandle(name.slice(1))
      : (accounts.byId(name) ?? accounts.byEmail(name));
  }

  /** Notes an event of an account. Unless `facts` names another actor, the account's owner caused it. */
  note(
    account: Account,
    facts: Pick<StoredEvent, "source" | "kind" | "summary"> & Partial<StoredEvent>,
  ): void {
    const event: StoredEvent = {
      id: randomId("evt"),
      at: facts.at ?? iso(this.now),
      account_id: account.id,
      account_email: account.email,
      actor: { type: "account", id: account.id },
      ...facts,
    };
    this.events.push(event);
    const { id, source, kind, at, summary, account_id: _, ...data } = event;
    this.publish({ id, stream: source, kind, at, account_id: account.id, summary, data });
  }

  audit(operator: Account, account: Account, kind: string, facts: Partial<StoredEvent>): void {
    this.note(account, {
      source: "audit",
      kind,
      summary: `${operator.email}: ${kind} on ${account.email}${facts.reason ? ` (${facts.reason})` : ""}`,
      actor: { type: "operator", id: operator.id },
      subject: { type: "account", id: account.id },
      ...facts,
    });
  }

  book(account: Account, kind: string, time: number, facts: Partial<LedgerRow> = {}): void {
    const entry: LedgerRow = {
      id: randomId("led"),
      account_id: account.id,
      account_email: account.email,
      environment: this.subscriptionOf(account)?.environment ?? "live",
      occurred_at: iso(time),
      kind,
      plan_key: this.subscriptionOf(account)?.plan_key ?? null,
      actor: { kind: "webhook" },
      reason: null,
      ...facts,
    };
    this.ledger.push(entry);
    const amount = entry.amount_cents ? `, ${(entry.amount_cents / 100).toFixed(2)} ${entry.currency}` : "";
    this.note(account, {
      source: "billing",
      kind,
      at: entry.occurred_at,
      summary: `${kind.replaceAll("_", " ")} for ${account.email}${amount}`,
      actor: { type: entry.actor.kind, id: entry.actor.id ?? "stripe" },
    });
  }

  mail(account: Account, template: string, time: number, state = "queued"): void {
    const sent = state === "sent";
    this.outbox.push({
      id: randomId("out"),
      account_id: account.id,
      template,
      state,
      attempts: { queued: 0, sent: 1, retry: 2 }[state] ?? 5,
      created_at: iso(time),
      sent_at: sent ? iso(time + 2000) : null,
      result: state === "queued" ? null : sent ? "accepted" : "mailbox unavailable",
    });
    this.note(account, {
      source: "email",
      kind: `email.${state}`,
      at: iso(time),
      summary: `${template} to ${account.email}`,
      actor: { type: "system", id: "mailer" },
    });
  }

  fail(error: ServerErrorDetail): void {
    this.errors.push(error);
    const { id, code, occurred_at, status, method, route, request_id } = error;
    const summary = `${status} on ${method} ${route}: ${error.error}`;
    const account_id = error.account_id || null;
    this.publish({
      id,
      stream: "errors",
      kind: code,
      at: occurred_at,
      account_id,
      summary,
      data: { request_id },
    });
  }
}
