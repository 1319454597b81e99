/*
 * Finds accounts by the filters staff give and presents them as a list or as figures. Both go
 * through selectAccounts, so the figures count the same accounts that the list pages through. Plan
 * and dunning state are not on the account itself but come from its subscription, by way of
 * accountRow.
 */
import type { AccountsSummary, DeveloperAccountRow, Overview } from "#contract/account/staffAnswers.ts";
import type { Account } from "../../accounts.ts";
import { DAY_MS, iso, type StoredSubscription, type World } from "../world/world.ts";
import { breakdown, is, mentions, Query, type Read, type Rules, sum } from "./query.ts";

/**
 * A past due subscription still runs, so its account keeps its plan and counts as paying. The type
 * predicate also rules out undefined for the caller.
 */
export const isRunning = (subscription?: StoredSubscription): subscription is StoredSubscription =>
  subscription?.stripe_status === "active" || subscription?.stripe_status === "past_due";

/**
 * The plan falls back to none once the subscription stops running, but the dunning state is shown
 * either way.
 */
export function accountRow(world: World, account: Account): DeveloperAccountRow {
  const subscription = world.subscriptionOf(account);
  return {
    id: account.id,
    email: account.email,
    username: account.username,
    first_name: account.first_name,
    last_name: account.last_name,
    status: account.status,
    developer: account.developer,
    email_verified: account.email_verified,
    created_at: account.created_at,
    last_login_at: account.last_login_at,
    plan: isRunning(subscription) ? subscription.plan_key : "none",
    dunning_state: subscription?.dunning?.state ?? "none",
  };
}

/** The accounts asked for. The time window bounds the chart only: an account is found however old it is. */
function selectAccounts(world: World, parameters: URLSearchParams) {
  const rules: Rules<Account> = {
    search: mentions((one) => [
      one.email,
      `@${one.username}`,
      `${one.first_name ?? ""} ${one.last_name ?? ""}`,
      one.id,
    ]),
    status: is((one) => one.status),
    plan: is((one) => accountRow(world, one).plan),
    stripe_status: is((one) => world.subscriptionOf(one)?.stripe_status ?? "none"),
    dunning_state: is((one) => accountRow(world, one).dunning_state),
    developer: is((one) => one.developer),
    email_verified: is((one) => one.email_verified),
    cloud_sync: is((one) => one.cloud_sync_enabled),
    marketing_email: is((one) => world.acceptsMarketing(one)),
    has_open_dispute: is((one) => world.subscriptionOf(one)?.dispute?.state === "open"),
    // Times are compared as text. A bare day sorts before every timestamp within it, so the from
    // day is included.
    created_from: (one, [day]) => one.created_at >= day!,
    // The to day is included as well: 5 March becomes anything before the start of 6 March.
    created_to: (one, [day]) => one.created_at < dayAfter(day!),
    // An account that has never logged in fails both login bounds, rather than passing as a very
    // early login.
    last_login_from: (one, [day]) => one.last_login_at !== null && one.last_login_at >= day!,
    last_login_to: (one, [day]) => one.last_login_at !== null && one.last_login_at < dayAfter(day!),
  };
  const query = new Query(world, parameters, rules);
  const accounts = query.select(world.state.accounts.all, rules, (one) => one.id);
  // The accounts are returned beside their rows because habits is keyed by the account object,
  // which a row does not hold.
  return { query, accounts, rows: accounts.map((one) => accountRow(world, one)) };
}

/**
 * A day that cannot be parsed counts as 0, so that iso is not handed NaN.
 */
const dayAfter = (day: string) => iso((Date.parse(day) || 0) + DAY_MS);

export const listAccounts: Read = (world, parameters) => {
  const { query, rows } = selectAccounts(world, parameters);
  return query.page(rows, {
    created_at: (row) => row.created_at,
    email: (row) => row.email,
    last_login_at: (row) => row.last_login_at,
  });
};

export function accountsOverview(world: World, parameters: URLSearchParams): Overview<AccountsSummary> {
  const { query, accounts, rows } = selectAccounts(world, parameters);
  // Matches the beginning of the status, so deletion_pending does not count as pending.
  const having = (status: string) => sum(rows, (row) => row.status.startsWith(status));
  // A missing login becomes empty text, which sorts before any timestamp and so is not counted.
  // Logins of the last 7 days are also among those of the last 30.
  const signedIn = (days: number) =>
    sum(rows, (row) => (row.last_login_at ?? "") > iso(world.now - days * DAY_MS));
  return {
    summary: {
      total: rows.length,
      active: having("active"),
      pending: having("pending"),
      locked: having("locked"),
      deletion_pending: having("deletion_pending"),
      developers: sum(rows, (row) => row.developer),
      verified: sum(rows, (row) => row.email_verified),
      signed_in_7d: signedIn(7),
      signed_in_30d: signedIn(30),
      paying: sum(rows, (row) => row.plan !== "none"),
    },
    series: query.series((within) => ({ registered: sum(rows, (row) => within(row.created_at)) })),
    breakdowns: {
      by_status: breakdown(rows, (row) => row.status),
      by_plan: breakdown(rows, (row) => row.plan),
      by_platform: breakdown(accounts, (one) => world.habits.get(one)?.platform),
    },
  };
}
