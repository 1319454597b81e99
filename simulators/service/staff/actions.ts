/*
 * Applies one staff request to one account. Each branch with a precondition checks it before
 * changing anything, and a failed check throws, so a refused request leaves the account as it was.
 * Changes go straight onto the objects held by the world, while mail and ledger entries go through
 * its methods.
 */
import type { DeveloperAccountAction } from "#contract/account/staff.ts";
import type { Account } from "../accounts.ts";
import { Refusal } from "../refusal.ts";
import { isRunning } from "./reports/accounts.ts";
import { invalid } from "./reports/query.ts";
import { unpostClip } from "./world/ownTraders.ts";
import { iso, type World } from "./world/world.ts";

/** Carries out what an operator asks for, or refuses it whole. */
export function act(
  world: World,
  operator: Account,
  account: Account,
  request: DeveloperAccountAction,
): void {
  // Spread into the booked entries, so that they name the operator and the reason given.
  const byOperator = { actor: { kind: "operator", id: operator.id }, reason: request.reason };
  switch (request.action) {
    case "set_developer":
      account.developer = request.developer;
      return;
    case "lock":
      // Unlocking sets the status to active, so locking an account in another status would lose
      // what it was before.
      if (account.status !== "active") throw conflict("Only an active account can be locked.");
      account.status = "locked";
      revokeSessions(world, account, "locked");
      return;
    case "unlock":
      if (account.status !== "locked") throw conflict("The account is not locked.");
      account.status = "active";
      return;
    case "revoke_sessions":
      revokeSessions(world, account, "by staff");
      return;
    case "resend_verification":
      if (account.email_verified) throw conflict("The address is verified.");
      world.mail(account, "verify_email", world.now);
      return;
    case "cancel_subscription":
    case "reactivate_subscription": {
      const subscription = world.subscriptionOf(account);
      const cancels = request.action === "cancel_subscription";
      // One test serves both directions: cancelling needs the flag to be false and reactivating
      // needs it to be true. Cancelling twice compares true with true and is refused.
      if (!isRunning(subscription) || subscription.cancel_at_period_end === cancels)
        throw conflict("Nothing to change.");
      subscription.cancel_at_period_end = cancels;
      world.book(
        account,
        cancels ? "cancellation_scheduled" : "cancellation_reverted",
        world.now,
        byOperator,
      );
      return;
    }
    case "refund_invoice": {
      // The account must match too, so another account's invoice gets the same answer as an
      // unknown id.
      const invoice = world.invoices.find(
        ({ id, account_id }) => id === request.invoice_id && account_id === account.id,
      );
      if (invoice?.status !== "paid") throw invalid("invoice_id", "is no paid invoice of this account");
      const left = invoice.amount_due_cents - invoice.refunded_cents;
      if (left === 0) throw invalid("invoice_id", "has been refunded in full");
      // Without an amount, all that is left is refunded. With 5000 due and 2000 refunded, that is
      // 3000, and a request for 3001 is refused.
      const { amount_cents = left } = request;
      if (amount_cents > left) throw invalid("amount_cents", `is more than the ${left} cents left to refund`);
      invoice.refunded_cents += amount_cents;
      world.book(account, "refund_created", world.now, {
        ...byOperator,
        amount_cents,
        currency: invoice.currency,
      });
      return;
    }
    case "unpost_clip":
      if (!unpostClip(world, account, request.clip_id))
        throw invalid("clip_id", "is no posted clip of this account");
  }
}

const conflict = (message: string) => new Refusal(409, "conflict", message);

/**
 * Sessions live in two places: the service's own store and the world's rows. Rows already revoked
 * keep their first time and reason.
 */
function revokeSessions(world: World, account: Account, revoke_reason: string): void {
  world.state.sessions.revokeAll(account);
  for (const session of world.sessions)
    if (session.account_id === account.id && !session.revoked_at)
      Object.assign(session, { revoked_at: iso(world.now), revoke_reason });
}
