import { expect, test } from "vitest";
import { classifyEntry, describeOverflow, parseRecipientEntries, skipReasonFor } from "./recipients.ts";

test("entries are taken once, in their first spelling, without brackets and up to 320 characters", () => {
  const parsed = parseRecipientEntries(
    `Ada@x.io, ADA@X.IO;<b@x.io>\n<> ${"c".repeat(320)} ${"d".repeat(321)}`,
  );
  expect(parsed.entries).toEqual(["Ada@x.io", "b@x.io", "c".repeat(320)]);
  expect(describeOverflow(parsed)).toBeUndefined();
});

test("entries beyond 2,000 are left out, and it is said where the list was cut", () => {
  const parsed = parseRecipientEntries(
    Array.from({ length: 2500 }, (_, index) => `@u${index + 1}`).join(" "),
  );
  expect(parsed.entries).toHaveLength(2000);
  expect(describeOverflow(parsed)).toMatch(/^500 more entries are beyond the limit.* is @u2000;/);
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
  expect(
    skipReasonFor({ status: "active", email_verified: true, marketing_email: false, ...facts }, essential),
  ).toBe(reason);
});
