/*
 * Answers staff reads about money: lists of invoices, ledger entries and subscriptions, and an
 * overview of revenue. All of them share one selection, which filters the three tables by the same
 * rules. Invoices and ledger entries are also cut to the time window, whereas subscriptions are
 * taken as they stand today. The overview draws its movements of money from the ledger and its
 * recurring revenue from the running subscriptions.
 */
import type { BillingRow, LedgerRow, Overview, RevenueSummary } from "#contract/account/staffAnswers.ts";
import { PLAN_PRICES, type World } from "../world/world.ts";
import { isRunning } from "./accounts.ts";
import { breakdown, is, Query, type Read, type Rules, sum } from "./query.ts";

const HOME_CURRENCY = "USD";

type Billed = BillingRow & { plan_key: string | null; currency?: string; status?: string; kind?: string };

/** One filter serves all three tables. A key that only another table's rows have lets every row pass. */
function selectBilling(world: World, parameters: URLSearchParams) {
  // Rows without a currency of their own, and the Stripe status of every row, are looked up
  // through the account's subscription.
  const rules: Rules<Billed> = {
    environment: is((row) => row.environment),
    currency: is((row) => row.currency ?? world.subscriptionOf({ id: row.account_id })?.currency),
    plan: is((row) => row.plan_key),
    stripe_status: is((row) => world.subscriptionOf({ id: row.account_id })?.stripe_status),
    // This does not use is, which would read a missing status as empty text and reject the rows of
    // tables that have none.
    invoice_status: ({ status }, wanted) => status === undefined || wanted.includes(status),
    kind: ({ kind }, wanted) => kind === undefined || wanted.includes(kind),
  };
  // Test data stays out unless it is asked for. This changes the caller's parameters, and it has
  // to happen before select reads them.
  if (!parameters.has("environment")) parameters.set("environment", "live");
  const query = new Query(world, parameters, rules);
  const select = <Row extends Billed>(rows: Row[]) => query.select<Row>(rows, rules, (row) => row.account_id);
  return {
    query,
    invoices: select(world.invoices).filter((row) => query.covers(row.created_at)),
    ledger: select(world.ledger).filter((row) => query.covers(row.occurred_at)),
    subscriptions: select(world.subscriptions),
  };
}

export const listInvoices: Read = (world, parameters) => {
  const { query, invoices } = selectBilling(world, parameters);
  return query.page(invoices, { created_at: (row) => row.created_at });
};

export const listLedger: Read = (world, parameters) => {
  const { query, ledger } = selectBilling(world, parameters);
  return query.page(ledger, { occurred_at: (row) => row.occurred_at });
};

export const listSubscriptions: Read = (world, parameters) => {
  const { query, subscriptions } = selectBilling(world, parameters);
  return query.page(subscriptions, { created_at: (row) => row.created_at });
};

export function revenueOverview(world: World, parameters: URLSearchParams): Overview<RevenueSummary> {
  const { query, ledger, subscriptions } = selectBilling(world, parameters);
  const currency = query.get("currency") ?? HOME_CURRENCY;
  const running = subscriptions.filter(isRunning);
  // Amounts in different currencies cannot be added, so recurring revenue covers one currency
  // only. The subscriber counts below use all running subscriptions.
  const paying = running.filter((row) => row.currency === currency);
  const mrr_cents = sum(paying, (row) => PLAN_PRICES[row.plan_key]);
  const payments = ledger.filter((row) => row.kind === "invoice_paid");
  // The divisor for arpu_cents is at least 1, so having no paying subscription gives 0 instead of
  // NaN. by_currency adds up each currency in its own cents, so its bars are not converted to a
  // common one.
  return {
    summary: {
      ...movement(ledger, currency),
      currency,
      mrr_cents,
      arpu_cents: Math.round(mrr_cents / Math.max(1, paying.length)),
      subscribers: {
        active: sum(running, (row) => !row.dunning),
        past_due: sum(running, (row) => !!row.dunning),
      },
    },
    series: query.series((within) =>
      movement(
        ledger.filter((row) => within(row.occurred_at)),
        currency,
      ),
    ),
    breakdowns: {
      by_plan: breakdown(
        payments.filter((row) => row.currency === currency),
        (row) => row.plan_key,
        (row) => row.amount_cents,
      ),
      by_currency: breakdown(
        payments,
        (row) => row.currency,
        (row) => row.amount_cents,
      ),
      by_kind: breakdown(ledger, (row) => row.kind),
    },
  };
}

/**
 * Serves both the summary and each bucket of the series. Amounts count only in the given currency,
 * but the numbers of invoices and subscriptions cover every currency in the rows. With 5000 paid,
 * 1000 refunded and 500 disputed, the net is 3500.
 */
function movement(ledger: LedgerRow[], currency: string) {
  const count = (kind: string) => sum(ledger, (row) => row.kind === kind);
  // The chain yields false for entries that do not match, and sum turns that into 0.
  const cents = (kind: string) =>
    sum(ledger, (row) => row.kind === kind && row.currency === currency && row.amount_cents);
  return {
    gross_cents: cents("invoice_paid"),
    refunded_cents: cents("refund_created"),
    disputed_cents: cents("dispute_opened"),
    net_cents: cents("invoice_paid") - cents("refund_created") - cents("dispute_opened"),
    invoices_paid: count("invoice_paid"),
    invoices_failed: count("invoice_failed"),
    new_subscriptions: count("subscription_activated"),
    ended_subscriptions: count("subscription_ended"),
  };
}
