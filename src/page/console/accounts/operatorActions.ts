/*
 * Works out what staff can do to an account, and turns a filled-in form into a request. All of it
 * is computed from the detail and the form that are passed in; nothing is kept or sent here. The
 * list of actions comes first, then a form that starts on the first paid invoice, then the refund
 * sentences and the request built from that form. Refusals are returned as sentences, so a caller
 * must tell a string from a request. The request is built without looking at confirmedByEmail, so
 * the caller has to ask emailConfirmed itself.
 */
import type { DeveloperAccountAction } from "#contract/account/staff.ts";
import type { InvoiceRow, Unchecked } from "#contract/account/staffAnswers.ts";
import { type AuditFields, auditTrail, REASON_LIMITS } from "../auditTrail.ts";
import { formatCents, listOf, type Maybe } from "../formats.ts";
import { type Detail, invoiceName, liveSessions, paidAmount } from "./accountFacts.tsx";

/**
 * The id is typed by the request contract, so an entry whose action the contract lacks does not
 * compile.
 */
export interface OperatorAction {
  id: DeveloperAccountAction["action"];
  label: string;
  description: string;
  destructive?: boolean;
  /** It shuts the customer out or moves money: the operator types the account's address. */
  confirmedByEmail?: boolean;
}

/**
 * The status alone decides. The ledger is not consulted, so an invoice with refunds behind it
 * stays in the list for as long as its status is "paid".
 */
export const refundableInvoices = (detail: Detail) =>
  listOf(detail.billing?.invoices).filter((invoice) => invoice.status === "paid");

/** What can be done to the account as it stands. */
export function visibleAccountActions(detail: Detail): OperatorAction[] {
  // Without an account the status is undefined, which rules out lock and unlock, while the missing
  // email_verified still offers the resend.
  const account = detail.account ?? {};
  // Cancelling and keeping exclude each other through cancel_at_period_end: the first needs it
  // unset and a status of "active" or "past_due", the second needs it to be exactly true.
  const subscription = detail.billing?.subscription;
  // Each entry carries its own condition, and the order here is the order in which the actions are
  // returned.
  const actions: (OperatorAction & { available: boolean })[] = [
    {
      id: "set_developer",
      label: account.developer ? "Remove the developer flag" : "Make a developer",
      description: account.developer
        ? "Takes this control plane away from the account on its next request."
        : "Gives this account the control plane: every account, every payment, every event.",
      destructive: true,
      available: true,
    },
    {
      id: "lock",
      label: "Lock the account",
      description:
        "Stops every session at once and blocks sign-in. Used when an account is compromised or abusive.",
      destructive: true,
      confirmedByEmail: true,
      available: account.status === "active",
    },
    {
      id: "unlock",
      label: "Unlock the account",
      description:
        "Returns a locked account to active. Sessions are not restored; the customer signs in again.",
      available: account.status === "locked",
    },
    {
      id: "revoke_sessions",
      label: "Sign out everywhere",
      description: "Revokes every session on every device. The account itself is untouched.",
      destructive: true,
      available: liveSessions(detail).length > 0,
    },
    {
      id: "resend_verification",
      label: "Resend the verification email",
      description: "Queues the address verification email again.",
      available: !account.email_verified,
    },
    {
      id: "cancel_subscription",
      label: "Cancel at period end",
      description: "Schedules the Stripe subscription to end when the paid period does. Nothing is refunded.",
      destructive: true,
      available:
        !subscription?.cancel_at_period_end &&
        ["active", "past_due"].includes(subscription?.stripe_status ?? ""),
    },
    {
      id: "reactivate_subscription",
      label: "Keep the subscription",
      description: "Cancels a scheduled cancellation, so billing continues as before.",
      available: subscription?.cancel_at_period_end === true,
    },
    {
      id: "refund_invoice",
      label: "Refund an invoice",
      description: "Refunds a paid invoice in full or in part through Stripe. This moves real money.",
      destructive: true,
      confirmedByEmail: true,
      available: refundableInvoices(detail).length > 0,
    },
    {
      id: "unpost_clip",
      label: "Unpost a clip",
      description: "Takes one clip off the public profile and removes its public copies.",
      destructive: true,
      available: (detail.clips?.posted ?? 0) > 0,
    },
  ];
  return actions.filter((action) => action.available);
}

/**
 * One form serves all the actions, and each reads only its own fields besides the reason and the
 * ticket.
 */
export interface AccountActionForm extends AuditFields {
  /** The value that the staff flag is to take. */
  developer: boolean;
  /**
   * Empty when no paid invoice is there to choose.
   */
  invoiceId: string;
  /**
   * Kept as typed, in cents: "250" is $2.50, and empty means the whole invoice.
   */
  amountCents: string;
  clipId: string;
}

/**
 * The search covers paid invoices only, so an id whose invoice is no longer paid finds nothing,
 * and the refund sentences then vanish.
 */
export const chosenInvoice = (detail: Detail, { invoiceId }: AccountActionForm) =>
  refundableInvoices(detail).find(({ id }) => id === invoiceId);

/** What a refund rests on: all that was paid and paid back. */
export const moneyMoved = (detail: Maybe<Detail>) =>
  [
    ...listOf(detail?.billing?.invoices).map((row) => [row.id, row.status, row.amount_paid_cents]),
    ...listOf(detail?.billing?.ledger).map((row) => [row.id, row.kind, row.amount_cents]),
  ]
    .map((row) => row.join())
    .sort();

/** What a refund comes to, such as "$2.50 of $29.00 from VEL-00012". */
export function refundInWords(detail: Detail, form: AccountActionForm) {
  const invoice = chosenInvoice(detail, form);
  const amount = centsOf(form.amountCents);
  // An empty amount goes on as a full refund. A typed one that gives no cents, such as "29.00" or
  // "0", gets no sentence, since it must not read as a full refund.
  if (!invoice || (form.amountCents.trim() && !amount)) return undefined;
  // Earlier refunds may have been of this invoice, so the whole sum can't be promised once there
  // are some.
  const whole = refundedSince(detail, invoice) > 0 ? "up to" : "all of";
  // With 250 typed on a paid $29.00 this gives "$2.50 of", and the next line adds the rest. The
  // wording for the whole is used only when no amount was typed.
  const part = amount ? `${formatCents(amount, invoice.currency)} of` : whole;
  return `${part} ${paidAmount(invoice)} from ${invoiceName(invoice)}`;
}

/** What was refunded since the chosen invoice, which may have been paid back with it. */
export function earlierRefundsInWords(detail: Detail, form: AccountActionForm) {
  const invoice = chosenInvoice(detail, form);
  const refunded = invoice ? refundedSince(detail, invoice) : 0;
  // A net of zero, as when a created refund later failed, leaves nothing to tell.
  if (!invoice || refunded <= 0) return undefined;
  return `Refunded since then, of this or other invoices: ${formatCents(refunded, invoice.currency)}.`;
}

/** The ledger doesn't say which invoice a refund was of, so this may include refunds of others. */
function refundedSince(detail: Detail, invoice: Unchecked<InvoiceRow>): number {
  // A failed refund takes back what its creation added: 250 created and 250 failed come to 0.
  // Other kinds of row weigh nothing.
  const signs: Record<string, number> = { refund_created: 1, refund_failed: -1 };
  // A row or an invoice without a readable date gives NaN, which no comparison accepts, so such
  // rows are left out. A row from the very moment of the invoice counts.
  return listOf(detail.billing?.ledger)
    .filter(
      ({ occurred_at, currency }) =>
        Date.parse(occurred_at ?? "") >= Date.parse(invoice.created_at ?? "") &&
        currency?.toUpperCase() === invoice.currency?.toUpperCase(),
    )
    .reduce((cents, { kind, amount_cents }) => cents + (signs[kind ?? ""] ?? 0) * (amount_cents ?? 0), 0);
}

/** The amount that was typed; nothing unless it is a whole number above zero. */
const centsOf = (typed: string) => (/^\d+$/.test(typed.trim()) && Number(typed)) || undefined;

/**
 * The flag starts as the opposite of what the account has now. The request thus names the value
 * wanted, fixed when the form is made, and not merely a switch.
 */
export const emptyActionForm = (detail: Detail): AccountActionForm => ({
  developer: !detail.account?.developer,
  invoiceId: refundableInvoices(detail)[0]?.id ?? "",
  amountCents: "",
  clipId: "",
  reason: "",
  ticketId: "",
});

/** The request, or the sentence that says what the form lacks. */
export function buildActionRequest(
  action: OperatorAction["id"],
  form: AccountActionForm,
): DeveloperAccountAction | string {
  // Lengths are measured after trimming, so " ab " counts as two characters and is refused. The
  // sentences below spell out the limits, so they have to change along with REASON_LIMITS.
  const trail = auditTrail(form);
  if (trail.reason.length < REASON_LIMITS.min) return "Give a reason of at least three characters.";
  if (trail.reason.length > REASON_LIMITS.max) return "A reason may be at most 500 characters.";
  switch (action) {
    case "set_developer":
      return { action, developer: form.developer, ...trail };
    case "refund_invoice": {
      const [invoice_id, amount_cents] = [form.invoiceId.trim(), centsOf(form.amountCents)];
      if (!invoice_id) return "Choose the invoice to refund.";
      // This has to come before the check of the cents, because an empty and a malformed amount
      // both give undefined there. Leaving amount_cents out is how a full refund is asked for.
      if (!form.amountCents.trim()) return { action, invoice_id, ...trail };
      if (!amount_cents) return "A partial refund is a whole number of cents above zero.";
      return { action, invoice_id, amount_cents, ...trail };
    }
    case "unpost_clip": {
      // A field of blanks trims to nothing and is refused like an empty one.
      const clip_id = form.clipId.trim();
      return clip_id ? { action, clip_id, ...trail } : "Give the clip id to unpost.";
    }
    // Actions such as lock or revoke_sessions need nothing beyond the reason and the ticket.
    default:
      return { action, ...trail };
  }
}

/**
 * The blank check keeps an unknown, empty address from being matched by an empty field.
 */
export const emailConfirmed = (expected: string, typed: string): boolean =>
  typed.trim() !== "" && expected.trim().toLowerCase() === typed.trim().toLowerCase();
