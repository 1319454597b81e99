/*
 * Gathers what staff see of a single account into one answer. Most lists are the world's rows
 * narrowed to the account and put newest first, while clips come from allClips and the sessions
 * join two sources. The billing overview is worked out from the subscription, and has a shorter
 * form when none is running.
 */
import type { DeveloperAccountDetail, SessionRow } from "#contract/account/staffAnswers.ts";
import type { Account } from "../../accounts.ts";
import { allClips } from "../world/ownTraders.ts";
import { DAY_MS, iso, PLAN_PRICES, type World } from "../world/world.ts";
import { accountRow, isRunning } from "./accounts.ts";
import { sum } from "./query.ts";
import { bytesOf } from "./storage.ts";

const LISTED_ROWS = 50;

export function accountDetail(world: World, account: Account): DeveloperAccountDetail {
  // The filter makes a new array, so reversing and sorting leave the world's rows untouched. The
  // sort is stable, so reversing first puts the later added of two rows with equal times on top.
  const newest = <Row extends { account_id?: string }>(rows: Row[], timeOf: (row: Row) => string) =>
    rows
      .filter((row) => row.account_id === account.id)
      .reverse()
      .sort((a, b) => timeOf(b).localeCompare(timeOf(a)));
  // The cut comes after the choice of source, so activity and audit may each show 50 rows and
  // neither crowds out the other.
  const events = (source: string) =>
    newest(world.events, (event) => event.at)
      .filter((event) => event.source === source)
      .slice(0, LISTED_ROWS);
  const clips = allClips(world).filter((clip) => clip.account.id === account.id);
  const monthAgo = iso(world.now - 30 * DAY_MS);

  // A sum over a yes-or-no test counts the matches. The service's own sessions stand ahead of the
  // world's rows, whatever their times.
  return {
    account: accountRow(world, account),
    warnings: [],
    clips: {
      total: clips.length,
      posted: sum(clips, (clip) => clip.posted_at !== null),
      bytes: sum(clips, bytesOf),
      synced: sum(clips, (clip) => clip.sync_state === "ready"),
    },
    errors_30d: sum(world.errors, (error) => error.account_id === account.id && error.occurred_at > monthAgo),
    sessions: [...realSessions(world, account), ...newest(world.sessions, (session) => session.last_used_at)],
    billing: {
      overview: billingOverview(world, account),
      subscription: world.subscriptionOf(account) ?? null,
      invoices: newest(world.invoices, (invoice) => invoice.created_at),
      ledger: newest(world.ledger, (entry) => entry.occurred_at),
    },
    activity: events("activity").map(({ id, kind, trade, at, app_version }) => ({
      event_id: id,
      type: kind,
      trade: trade!,
      occurred_at: at,
      app_version: app_version ?? "",
    })),
    audit: events("audit").map(({ id, at, kind, actor, subject, reason = null, request_id = null }) => ({
      id,
      created_at: at,
      action: kind,
      actor,
      subject: subject!,
      reason,
      request_id,
    })),
    email: newest(world.outbox, (message) => message.created_at),
    support: newest(world.tickets, (ticket) => ticket.updated_at),
  };
}

/**
 * Puts the service's own sessions into the shape of the world's rows. The creation time serves as
 * the last use, and also as the time of revocation if the session is revoked.
 */
function realSessions(world: World, account: Account): SessionRow[] {
  return world.state.sessions.all
    .filter((session) => session.account === account)
    .map(({ id, installation: { platform, label, app_version }, created_at, revoked }) => ({
      id,
      client_type: "desktop",
      platform,
      label,
      app_version,
      ip_prefix: "127.0.0.0/24",
      last_used_at: created_at,
      revoked_at: revoked ? created_at : null,
      revoke_reason: null,
    }));
}

function billingOverview(world: World, account: Account): DeveloperAccountDetail["billing"]["overview"] {
  const subscription = world.subscriptionOf(account);
  // Reported whether or not the subscription runs, so an ended one still shows its status beside a
  // plan of none.
  const standing = {
    stripe_status: subscription?.stripe_status ?? "none",
    cancel_at_period_end: subscription?.cancel_at_period_end ?? false,
    dunning: subscription?.dunning ?? { state: "none" },
  };
  if (!isRunning(subscription))
    return { ...standing, plan_key: "none", paid_through: null, service_period: null };
  const { plan_key, currency, current_period_end: end } = subscription;
  // The start is derived, not stored: a period ending on 31 March starts on 1 March.
  const start = iso(Date.parse(end) - 30 * DAY_MS);
  // With a dunning record the current period counts as unpaid, so the account is paid only up to
  // where that period began.
  return {
    ...standing,
    plan_key,
    paid_through: subscription.dunning ? start : end,
    service_period: { start, end },
    amount_cents: PLAN_PRICES[plan_key],
    currency,
  };
}
