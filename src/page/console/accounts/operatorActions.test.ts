/*
 * Checks the functions behind the operator actions against small hand-made account details. Four
 * tables and one plain test cover which actions are offered, what request or refusal a form
 * yields, how a refund reads in words, and when a typed address confirms. Each row lays its few
 * fields over a shared base, so only what the row names can change the outcome.
 */
import { expect, test } from "vitest";
import type { Detail } from "./accountFacts.tsx";
import {
  buildActionRequest,
  earlierRefundsInWords,
  emailConfirmed,
  emptyActionForm,
  refundInWords,
  visibleAccountActions,
} from "./operatorActions.ts";

/**
 * The address counts as verified, which keeps resend_verification out of the expected lists and
 * leaves the status to decide.
 */
const verified = (status: string) => ({ status, email_verified: true });
const subscribed = (stripe_status: string, cancel_at_period_end = false) => ({
  billing: { subscription: { stripe_status, cancel_at_period_end } },
});

test.each<[string, Detail, string[]]>([
  ["active", { account: verified("active") }, ["lock"]],
  ["locked", { account: verified("locked") }, ["unlock"]],
  ["unverified", { account: { status: "pending_email" } }, ["resend_verification"]],
  ["signed in", { sessions: [{ revoked_at: "2026" }, { revoked_at: null }] }, ["revoke_sessions"]],
  ["signed out", { sessions: [{ revoked_at: "2026" }] }, []],
  ["past due", subscribed("past_due"), ["cancel_subscription"]],
  ["cancelled", subscribed("canceled"), []],
  ["leaving", subscribed("active", true), ["reactivate_subscription"]],
  ["billed", { billing: { invoices: [{ status: "open" }] } }, []],
  ["paid up", { billing: { invoices: [{ status: "open" }, { status: "paid" }] } }, ["refund_invoice"]],
  ["posting", { clips: { posted: 1 } }, ["unpost_clip"]],
])("the actions on an account that is %s", (_, detail, ids) => {
  // The base account is verified and "deleted", so it adds neither lock, unlock nor
  // resend_verification. A row with its own account replaces the base whole, which is why the
  // "pending_email" row has no email_verified and gets the resend.
  const offered = visibleAccountActions({ account: verified("deleted"), ...detail });
  // Order counts here: set_developer is available on every account and stands first in the list.
  expect(offered.map(({ id }) => id)).toEqual(["set_developer", ...ids]);
});

const NO_CENTS = "A partial refund is a whole number of cents above zero.";
/**
 * The unpaid invoice comes first, so a form that starts on "paid" shows that the first refundable
 * one was picked and not just the first.
 */
const invoices = [
  { id: "open", status: "open" },
  { id: "paid", status: "paid" },
];
/**
 * The account is already a developer, so the form asks for false. The blanks around the reason
 * must be trimmed, and the blank ticket must leave no ticket_id behind.
 */
const FORM = {
  ...emptyActionForm({ account: { developer: true }, billing: { invoices } }),
  reason: " why ",
  ticketId: " ",
};

test.each([
  ["lock", { reason: " ab " }, "Give a reason of at least three characters."],
  ["lock", { reason: "a".repeat(501) }, "A reason may be at most 500 characters."],
  ["lock", { ticketId: " T-1 " }, { ticket_id: "T-1" }],
  ["set_developer", {}, { developer: false }],
  ["refund_invoice", {}, { invoice_id: "paid" }],
  ["refund_invoice", { amountCents: " 250 " }, { invoice_id: "paid", amount_cents: 250 }],
  ["refund_invoice", { invoiceId: "" }, "Choose the invoice to refund."],
  ...["2.50", "0", "-5", "1,000", "1e3", "0x10"].map(
    (amountCents) => ["refund_invoice", { amountCents }, NO_CENTS] as const,
  ),
  ["unpost_clip", { clipId: " " }, "Give the clip id to unpost."],
  ["unpost_clip", { clipId: " c1 " }, { clip_id: "c1" }],
] as const)("%s with %j", (action, typed, outcome) => {
  const expected = typeof outcome === "string" ? outcome : { action, reason: "why", ...outcome };
  // The strict comparison also fails on a key that is present but undefined, so a full refund must
  // leave amount_cents out altogether.
  expect(buildActionRequest(action, { ...FORM, ...typed })).toStrictEqual(expected);
});

/**
 * The rows say "USD" and the invoice below says "usd", so they count only if case is ignored.
 */
const booked = (kind: string, day: string, amount_cents: number, currency = "USD") => ({
  kind,
  occurred_at: `2026-02-${day}T09:00:00Z`,
  amount_cents,
  currency,
});
const PARTIAL = booked("refund_created", "12", 250);
const ALL = "all of $29.00 from VEL-7";

// The invoice dates from the 10th, so a refund of the 9th is left out. A failed 250 cancels a
// created 250 and gives "all of" again. Two created ones make 500 cents, to which the invoice_paid
// row adds nothing.
test.each([
  ["that is left empty", "", [], ALL],
  ["in part", "29", [], "$0.29 of $29.00 from VEL-7"],
  ["that is no whole number", "29.00", [], undefined],
  ["after one of an earlier invoice", "", [booked("refund_created", "09", 250)], ALL],
  ["after one in another currency", "", [booked("refund_created", "12", 250, "EUR")], ALL],
  ["after one that failed", "", [booked("refund_failed", "13", 250), PARTIAL], ALL],
  [
    "after two others",
    "",
    [PARTIAL, PARTIAL, booked("invoice_paid", "10", 2900)],
    "up to $29.00 from VEL-7",
    "Refunded since then, of this or other invoices: $5.00.",
  ],
  [
    "after those of several invoices",
    "250",
    [booked("refund_created", "12", 5800)],
    "$2.50 of $29.00 from VEL-7",
    "Refunded since then, of this or other invoices: $58.00.",
  ],
])("a refund %s, in words", (_, amountCents, ledger, refund, earlier?: string) => {
  const paid = { status: "paid", amount_paid_cents: 2900, currency: "usd" };
  const invoice = { ...paid, id: "paid", number: "VEL-7", created_at: "2026-02-10T09:00:00Z" };
  const detail = { billing: { invoices: [invoice], ledger } };
  const form = { ...emptyActionForm(detail), amountCents };
  expect([refundInWords(detail, form), earlierRefundsInWords(detail, form)]).toEqual([refund, earlier]);
});

test("the typed address may differ in case and blanks only, and an unknown address confirms nothing", () => {
  expect(emailConfirmed("ada@example.com", " ADA@example.com ")).toBe(true);
  expect(emailConfirmed("ada@example.com", "ada@example.org")).toBe(false);
  // The two strings are equal, yet an account without a known address must not be confirmed by
  // typing nothing.
  expect(emailConfirmed("", "")).toBe(false);
});
