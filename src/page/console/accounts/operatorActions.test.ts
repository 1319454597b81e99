import { expect, test } from "vitest";
import type { Detail } from "./accountFacts.tsx";
import {
  buildActionRequest,
  emailConfirmed,
  emptyActionForm,
  refundInWords,
  visibleAccountActions,
} from "./operatorActions.ts";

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
  const offered = visibleAccountActions({ account: verified("deleted"), ...detail });
  expect(offered.map(({ id }) => id)).toEqual(["set_developer", ...ids]);
});

const NO_CENTS = "A partial refund is a whole number of cents above zero.";
const invoices = [
  { id: "open", status: "open" },
  { id: "paid", status: "paid" },
];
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
  expect(buildActionRequest(action, { ...FORM, ...typed })).toStrictEqual(expected);
});

test.each([
  ["", "Refunds all of $29.00."],
  ["29", "Refunds $0.29 of $29.00."],
  ["29.00", undefined],
])("a refund of '%s' cents in words", (amountCents, words) => {
  const invoice = { id: "paid", status: "paid", amount_paid_cents: 2900, currency: "usd" };
  const detail = { billing: { invoices: [invoice] } };
  expect(refundInWords(detail, { ...emptyActionForm(detail), amountCents })).toBe(words);
});

test("the typed address may differ in case and blanks only, and an unknown address confirms nothing", () => {
  expect(emailConfirmed("ada@example.com", " ADA@example.com ")).toBe(true);
  expect(emailConfirmed("ada@example.com", "ada@example.org")).toBe(false);
  expect(emailConfirmed("", "")).toBe(false);
});
