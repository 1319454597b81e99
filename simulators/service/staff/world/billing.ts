/*
 * Invents the billing history of one account for the simulated world. It opens a subscription and
 * walks through it in periods of 30 days, issuing an invoice for each and writing matching ledger
 * entries and mails. Chance decides whether a payment fails, is refunded or disputed, or is
 * followed by a cancellation. The subscription object is stored first and then changed in place,
 * so at the end it shows the state as of today.
 */
import type { Account } from "../../accounts.ts";
import {
  DAY_MS,
  iso,
  PLAN_PRICES,
  type StoredInvoice,
  type StoredSubscription,
  type World,
} from "./world.ts";

const PERIOD_MS = 30 * DAY_MS;

/** A subscription from its checkout on, month by month, until it ends or today comes. */
export function seedBilling(world: World, account: Account, start: number): void {
  const { dice, now } = world;
  const subscription: StoredSubscription = {
    id: dice.id("bsub"),
    account_id: account.id,
    account_email: account.email,
    environment: dice.chance(0.05) ? "test" : "live",
    stripe_subscription_id: dice.id("sub"),
    stripe_customer_id: dice.id("cus"),
    plan_key: dice.favour(Object.keys(PLAN_PRICES)),
    currency: dice.chance(0.9) ? "USD" : "EUR",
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

  // A checkout 70 days ago is billed 70, 40 and 10 days ago.
  for (let time = start; time < now; time += PERIOD_MS) {
    // A failed payment or a planned cancellation takes effect only when the next period begins. If
    // today comes first, the subscription stays past due or due to be cancelled.
    if (subscription.cancel_at_period_end || subscription.dunning) {
      subscription.stripe_status = subscription.dunning ? "unpaid" : "canceled";
      // Only a subscription in dunning becomes blocked, while a cancelled one keeps null.
      subscription.dunning &&= { state: "blocked" };
      subscription.cancel_at_period_end = false;
      world.book(account, "subscription_ended", time);
      return;
    }
    subscription.current_period_end = iso(time + PERIOD_MS);
    const { status, amount_due_cents: amount_cents, currency } = issueInvoice(world, subscription, time);
    // Anything that follows the payment falls within this period and not in the future.
    const later = dice.between(time, Math.min(now, time + PERIOD_MS));
    world.book(account, status === "paid" ? "invoice_paid" : "invoice_failed", time, {
      amount_cents,
      currency,
    });
    world.mail(account, status === "paid" ? "receipt" : "payment_failed", time, "sent");
    // At most one of these happens per period, and each chance applies only when the ones before
    // it did not occur. A refund or dispute does not stop the billing, but a failure or
    // cancellation ends it at the next period.
    if (status !== "paid") {
      subscription.stripe_status = "past_due";
      subscription.dunning = { state: dice.pick(["grace", "action_required"]) };
    } else if (dice.chance(0.025)) {
      // issueInvoice has just appended this period's invoice, so it is the last one.
      world.invoices.at(-1)!.refunded_cents = amount_cents;
      world.book(account, "refund_created", later, {
        amount_cents,
        currency,
        reason: "Charged after cancelling",
      });
    } else if (dice.chance(0.012)) {
      subscription.dispute = { state: "open" };
      world.book(account, "dispute_opened", later, { amount_cents, currency });
    } else if (dice.chance(0.06)) {
      subscription.cancel_at_period_end = true;
      world.book(account, "cancellation_scheduled", later, byCustomer);
    }
  }
}

function issueInvoice(world: World, subscription: StoredSubscription, time: number): StoredInvoice {
  const { dice } = world;
  const { account_id, account_email, environment, plan_key, currency } = subscription;
  // Drawn once, because status, amount paid, attempts and payment time must all tell the same
  // story.
  const isPaid = dice.chance(0.96);
  const price = PLAN_PRICES[plan_key]!;
  // An unpaid invoice is open while its period runs and uncollectible afterwards: one from 10 days
  // ago is open, one from 40 days ago is not. The number follows the count of all invoices, so the
  // 42nd is VEL-00042.
  const invoice = {
    id: dice.id("inv"),
    number: `VEL-${String(world.invoices.length + 1).padStart(5, "0")}`,
    stripe_invoice_id: dice.id("in"),
    account_id,
    account_email,
    environment,
    plan_key,
    currency,
    status: isPaid ? "paid" : time + PERIOD_MS > world.now ? "open" : "uncollectible",
    amount_due_cents: price,
    amount_paid_cents: isPaid ? price : 0,
    refunded_cents: 0,
    attempt_count: isPaid ? 1 : dice.between(1, 5),
    paid_at: isPaid ? iso(time) : null,
    created_at: iso(time),
  };
  world.invoices.push(invoice);
  return invoice;
}
