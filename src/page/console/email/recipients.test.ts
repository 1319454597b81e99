/*
 * Pins down how typed recipients are split, limited and classified, and which reason for skipping
 * an account comes out. The functions are pure, so each case compares a plain input with its
 * result.
 */
import { expect, test } from "vitest";
import { classifyEntry, parseRecipientEntries, skipReasonFor } from "./recipients.ts";

test("entries are taken once, in their first spelling, without brackets and up to 320 characters", () => {
  // The second spelling of Ada's address and the empty `<>` disappear. The entry of 321 characters
  // does too, without counting as left out: that number is only for entries beyond the limit.
  const parsed = parseRecipientEntries(
    `Ada@x.io, ADA@X.IO;<b@x.io>\n<> ${"c".repeat(320)} ${"d".repeat(321)}`,
  );
  expect(parsed).toEqual({ entries: ["Ada@x.io", "b@x.io", "c".repeat(320)], leftOut: 0 });
});

test("entries beyond 2,000 are left out, and counted", () => {
  const typed = Array.from({ length: 2500 }, (_, index) => `@u${index + 1}`);
  expect(parseRecipientEntries(typed.join(" "))).toEqual({ entries: typed.slice(0, 2000), leftOut: 500 });
});

test.each([
  ["@a@b.c", "username"],
  ["acct_123", "account"],
  ["a@b.c", "email"],
  ["a@b", "unclear"],
  ["a@b@c.d", "unclear"],
])("%s reads as %s", (entry, kind) => expect(classifyEntry(entry)).toBe(kind));

test.each([
  [{ status: "locked" }, true, "not_active"],
  [{ email_verified: false }, true, "email_unverified"],
  [{}, false, "marketing_opt_out"],
  [{}, true, undefined],
  [{ marketing_email: true }, false, undefined],
])("an account with %j, service notice %s", (facts, essential, reason) => {
  // The facts are spread last, so each case overrides an active, verified account without
  // marketing email.
  expect(
    skipReasonFor({ status: "active", email_verified: true, marketing_email: false, ...facts }, essential),
  ).toBe(reason);
});
