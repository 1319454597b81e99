import { randomUUID } from "node:crypto";
import { type Account, randomId } from "../../accounts.ts";
import { DAY_MS, iso, PLAN_PRICES, type StoredEvent, type StoredSubscription, type World } from "./world.ts";

/** The made-up part of the staff's world: regular rows that differ by their number. */

const CUSTOMERS = 420;
const FAILURES_SEEN = 500;
const LANDINGS = 2400;

const HOUR_MS = DAY_MS / 24;
const PERIOD_MS = 30 * DAY_MS;

const FIRST_NAMES = [
  "Ada",
  "Bea",
  "Chen",
  "Emeka",
  "Farah",
  "Jonas",
  "Lena",
  "Omar",
  "Priya",
  "Rosa",
  "Yara",
];
const LAST_NAMES = ["Berg", "Costa", "Haddad", "Ito", "Novak", "Silva", "Weber"];
const RARE_STATUSES = ["pending_email", "pending_profile", "locked", "deletion_pending", "deleted"] as const;
const RARE_SYNC_STATES = ["deleted", "uploading", "error", "deletion_pending", "verifying"];
const SYMBOLS = ["NQ", "ES", "EURUSD", "BTCUSD", "MNQ", "GC", "CL", "TSLA", "GBPJPY", "NVDA", "NQ"];
const RESULTS = [420.5, -180, 95.25, 1240, -37.75, null, 12.5];
const TICKETS = [
  ["An export stops at 90 percent", "bug"],
  ["I was charged twice this month", "billing"],
  ["How do I change my username?", "question"],
] as const;
const FAILURES = [
  [504, "timeout", "GET", "/v1/market/bars", "market data provider did not answer within 10 s"],
  [
    500,
    "internal",
    "POST",
    "/v1/clips/{clipId}/uploads",
    "storage refused the upload session: quota exceeded",
  ],
  [503, "service_unavailable", "POST", "/v1/cloud-renders", "no render worker took the job"],
  [502, "service_unavailable", "POST", "/v1/auth/refresh", "connection to the session store was reset"],
  [500, "internal", "GET", "/v1/me/profile", "profile row has no theme"],
] as const;
const CAMPAIGNS = [
  ["tiktok_1", "tiktok", "social", "launch", "tiktok.com"],
  ["", "", "", "", ""],
  ["youtube_review", "youtube", "video", "creators", "youtube.com"],
  ["digest_12", "newsletter", "email", "digest", ""],
  ["discord_pin", "discord", "community", "creators", "discord.com"],
] as const;
const DEVICES = [
  ["mobile", "Safari", "iOS"],
  ["desktop", "Chrome", "Windows"],
  ["desktop", "Safari", "macOS"],
  ["bot", "unknown", "unknown"],
] as const;
const LOCALES = [
  ["en-US", "America/New_York"],
  ["de-DE", "Europe/Berlin"],
  ["ja-JP", "Asia/Tokyo"],
] as const;
const DEEDS: Record<string, string> = {
  trade_started: "opened",
  level_changed: "moved a level of",
  trade_exited: "closed",
  exported_clip: "exported",
};

type Trade = NonNullable<StoredEvent["trade"]>;

/** The item with this number; after the last one the list begins again. */
export const nth = <Item>(items: readonly Item[], number: number): Item => items[number % items.length]!;

/** The made-up accounts. Those that really use this service come after them. */
export const madeUpCustomers = ({ habits }: World): Account[] => [...habits.keys()].slice(0, CUSTOMERS);

export function seedRows(world: World, operator: Account): void {
  for (let number = 1; number <= CUSTOMERS; number++) seedCustomer(world, operator, number);
  for (let number = FAILURES_SEEN; number > 0; number--)
    noteFailure(world, number, world.now - number * 8 * HOUR_MS);
  for (let number = LANDINGS; number > 0; number--) seedLanding(world, number);
}

function seedCustomer(world: World, operator: Account, number: number): void {
  const joined = world.now - number * 22 * HOUR_MS;
  const lastSeen = Math.min(world.now - number * 60_000, joined + nth([400, 25, 90], number) * DAY_MS);
  const status = number % 7 ? "active" : nth(RARE_STATUSES, number / 7);
  const hasStarted = !status.startsWith("pending");
  const [first, last] = [nth(FIRST_NAMES, number), nth(LAST_NAMES, number)];
  const account = world.state.accounts.add(first, {
    email: `${first}.${last}${number}@example.com`.toLowerCase(),
    username: hasStarted ? `${first}${number}`.toLowerCase() : null,
    first_name: hasStarted ? first : null,
    last_name: hasStarted ? last : null,
    status,
    email_verified: status !== "pending_email",
    developer: number % 150 === 0,
    cloud_sync_enabled: hasStarted && number % 3 > 0,
    created_at: iso(joined),
    last_login_at: hasStarted ? iso(lastSeen) : null,
  });
  const platform = nth(["darwin", "win32", "win32", "darwin", "linux"], number);
  const app_version = nth(["0.4.2", "0.4.2", "0.4.1", "0.3.7"], number);
  const ip = `192.0.2.${(number % 254) + 1}`;
  world.habits.set(account, { platform, app_version, ip, marketing_email: number % 5 > 0 });
  const note = (kind: string, time: number, summary: string) =>
    world.note(account, {
      source: "accounts",
      kind,
      at: iso(time),
      ip,
      summary: `${account.email} ${summary}`,
    });
  note("account.registered", joined, "registered");
  world.mail(account, "verify_email", joined, hasStarted ? "sent" : nth(["dead_letter", "retry"], number));
  if (!hasStarted) return;

  note("account.signed_in", lastSeen, "signed in");
  for (const client_type of ["desktop", "web"]) {
    const isDesktop = client_type === "desktop";
    const isRevoked = !isDesktop || status !== "active";
    world.sessions.push({
      id: randomId("ses"),
      account_id: account.id,
      client_type,
      platform: isDesktop ? platform : null,
      label: isDesktop ? `${first}'s computer` : null,
      app_version: isDesktop ? app_version : null,
      ip_prefix: "192.0.2.0/24",
      last_used_at: iso(lastSeen),
      revoked_at: isRevoked ? iso(lastSeen) : null,
      revoke_reason: isRevoked ? "logout" : null,
    });
  }
  const pause = nth([7, 13, 29], number) * DAY_MS;
  for (let time = joined + HOUR_MS, trade = number; time < lastSeen; time += pause, trade++)
    seedTrade(world, account, trade, time);
  if (number % 2 === 0) seedBilling(world, account, number / 2, joined + HOUR_MS);
  if (number % 6 === 0) {
    const [subject, type] = nth(TICKETS, number / 6);
    const facts = { subject, type, status: nth(["closed", "open"], number / 6), priority: "normal" };
    world.tickets.push({ id: randomId("tkt"), account_id: account.id, ...facts, updated_at: iso(lastSeen) });
  }
  if (status === "locked")
    world.audit(operator, account, "account.lock", {
      at: iso(lastSeen),
      reason: "Posted clips that were not theirs",
    });
}

export const tradeOf = (number: number): Trade => ({
  ticker: nth(SYMBOLS, number),
  direction: nth(["long", "short", "long"], number),
  pnl: nth(RESULTS, number),
});

export function noteActivity(
  world: World,
  account: Account,
  kind: string,
  trade: Trade,
  facts: Partial<StoredEvent> = {},
): void {
  const { platform, app_version, ip } = world.habits.get(account) ?? {};
  const summary = `${account.email} ${DEEDS[kind]} a ${trade.direction} ${trade.ticker} trade`;
  world.note(account, { source: "activity", kind, summary, trade, platform, app_version, ip, ...facts });
}

function seedTrade(world: World, account: Account, number: number, opened: number): void {
  const trade = tradeOf(number);
  const closed = opened + 12 * 60_000;
  noteActivity(world, account, "trade_started", { ...trade, pnl: null }, { at: iso(opened) });
  noteActivity(world, account, "trade_exited", trade, { at: iso(closed) });
  const isExported = number % 4 > 0;
  if (isExported) noteActivity(world, account, "exported_clip", trade, { at: iso(closed + 20_000) });
  if (!account.cloud_sync_enabled) return;

  const { platform, app_version } = world.habits.get(account)!;
  const id = randomId("clip");
  const sync_state = number % 12 ? "ready" : nth(RARE_SYNC_STATES, number / 12);
  const isKept = sync_state !== "deleted";
  const isPosted = sync_state === "ready" && isExported && number % 2 > 0;
  const exports = isKept && isExported ? 6e6 + (number % 40) * 1e6 : 0;
  world.clips.push({
    id,
    clip_id: randomUUID(),
    account: { id: account.id, email: account.email, username: account.username },
    symbol: trade.ticker,
    direction: trade.direction,
    pnl: { known: trade.pnl !== null, amount: trade.pnl, unit: "currency", currency: "USD" },
    captured_at: iso(closed),
    created_at: iso(closed + 30_000),
    posted_at: isPosted ? iso(closed + 50_000) : null,
    unposted_at: null,
    public_url: isPosted ? `https://velmora.app/c/${id}` : null,
    views: isPosted ? (number * 37) % 2000 : 0,
    sizes: {
      source: isKept ? 20e6 + (number % 60) * 4e6 : 0,
      thumbnail: isKept ? 90_000 : 0,
      exports,
      public: isPosted ? exports : 0,
    },
    sync_state,
    retention_state: { deleted: "purged", deletion_pending: "pending_purge" }[sync_state] ?? "active",
    has_export: exports > 0,
    content_type: "video/mp4",
    platform,
    app_version,
  });
}

/** A subscription, month by month, until it ends or today comes. */
function seedBilling(world: World, account: Account, number: number, start: number): void {
  const owner = { account_id: account.id, account_email: account.email, environment: "live" } as const;
  const currency = nth(["USD", "USD", "USD", "EUR"], number);
  const plan_key = nth(Object.keys(PLAN_PRICES), number);
  const amount_cents = PLAN_PRICES[plan_key]!;
  const subscription: StoredSubscription = {
    ...owner,
    id: randomId("bsub"),
    stripe_subscription_id: randomId("sub"),
    stripe_customer_id: randomId("cus"),
    plan_key,
    currency,
    stripe_status: "active",
    current_period_end: iso(start),
    cancel_at_period_end: false,
    dunning: null,
    dispute: null,
    created_at: iso(start),
  };
  world.subscriptions.push(subscription);
  const byCustomer = { actor: { kind: "account", id: account.id } };
  world.book(account, "checkout_completed", start, byCustomer);
  world.book(account, "subscription_activated", start);

  for (let time = start, month = number; time < world.now; time += PERIOD_MS, month++) {
    if (subscription.cancel_at_period_end) {
      Object.assign(subscription, { stripe_status: "canceled", cancel_at_period_end: false });
      world.book(account, "subscription_ended", time);
      return;
    }
    subscription.current_period_end = iso(time + PERIOD_MS);
    const event = nth(["", "", "", "refund", "", "", "", "failure", "", "", "dispute", "", "end"], month);
    const isPaid = event !== "failure";
    world.invoices.push({
      ...owner,
      id: randomId("inv"),
      number: `VEL-${String(world.invoices.length + 1).padStart(5, "0")}`,
      stripe_invoice_id: randomId("in"),
      plan_key,
      currency,
      status: isPaid ? "paid" : "open",
      amount_due_cents: amount_cents,
      amount_paid_cents: isPaid ? amount_cents : 0,
      refunded_cents: event === "refund" ? amount_cents : 0,
      attempt_count: isPaid ? 1 : 3,
      paid_at: isPaid ? iso(time) : null,
      created_at: iso(time),
    });
    const money = { amount_cents, currency };
    world.book(account, isPaid ? "invoice_paid" : "invoice_failed", time, money);
    world.mail(account, isPaid ? "receipt" : "payment_failed", time, "sent");
    if (event === "refund")
      world.book(account, "refund_created", time, { ...money, reason: "Charged after cancelling" });
    if (event === "dispute") {
      subscription.dispute = { state: "open" };
      world.book(account, "dispute_opened", time, money);
    }
    if (event === "end") {
      subscription.cancel_at_period_end = true;
      world.book(account, "cancellation_scheduled", time, byCustomer);
    }
    if (!isPaid && time + PERIOD_MS > world.now)
      Object.assign(subscription, { stripe_status: "past_due", dunning: { state: "grace" } });
  }
}

export function noteFailure(world: World, number: number, time: number): void {
  const [status, code, method, route, error] = nth(FAILURES, number);
  const account = nth(madeUpCustomers(world), number);
  const { ip = "", app_version } = world.habits.get(account)!;
  const isKnown = !route.includes("/auth/") && account.created_at < iso(time);
  world.fail({
    id: randomId("err"),
    occurred_at: iso(time),
    status,
    code,
    method,
    route,
    error,
    ...(number % 10 === 1 && { panic: "read of a missing value" }),
    path: route.replace("{clipId}", randomId("clip")),
    query: code === "timeout" ? "symbol=NQ&timespan=second" : "",
    account_id: isKnown ? account.id : "",
    request_id: randomId("req"),
    duration_ms: code === "timeout" ? 10_000 : number % 900,
    session_client: "desktop",
    installation_id: randomId("inst"),
    ip,
    user_agent: `Velmora/${app_version}`,
    service: "api",
    version: "1.18.3",
    environment: "production",
    trace: randomId("trace"),
    stack: ["store", "handler", "server/session", "server/router"]
      .map((place) => `at ${place}:40`)
      .join("\n"),
  });
}

/** A visit to the web site. Every fourth is by the visitor before it, who has come back. */
function seedLanding({ landings, now }: World, number: number): void {
  const before = number % 4 === 0 ? landings.at(-1) : undefined;
  const [utm, utm_source, utm_medium, utm_campaign, referrer_host] = nth(CAMPAIGNS, number);
  const [device_type, browser, os] = nth(DEVICES, number);
  const [language, timezone] = nth(LOCALES, number);
  landings.push({
    id: randomId("land"),
    received_at: iso(now - number * 2 * HOUR_MS),
    utm,
    utm_source,
    utm_medium,
    utm_campaign,
    path: nth(["/", "/pricing", "/download"], number),
    referrer: referrer_host && `https://${referrer_host}/`,
    referrer_host,
    ua: before?.ua ?? { device_type, browser, os },
    ip: before?.ip ?? `198.51.100.${(number % 254) + 1}`,
    visitor_id: before?.visitor_id ?? randomUUID(),
    returning: before !== undefined,
    client: before?.client ?? { language, timezone },
  });
}
