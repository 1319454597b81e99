/*
 * Runs plain values through the account schemas and compares the outcome with the expected
 * sentence or with a bare refusal. Commands go through `reasonOf`, broadcasts straight through
 * their schema, and staff answers through the size check. Several rows sit exactly on a limit with
 * a neighbour one step past it, so moving a limit breaks a row here.
 */
import { expect, test } from "vitest";
import { type BroadcastDocument, broadcastDocumentSchema } from "./broadcast.ts";
import { accountCommandSchema } from "./commands.ts";
import { DEVELOPER_PAYLOAD_LIMIT_BYTES, developerPayloadWithinLimit } from "./staff.ts";

const reasonOf = (command: unknown) => {
  const checked = accountCommandSchema.safeParse(command);
  return checked.success ? "passes" : checked.error.issues[0]?.message;
};

// An unknown key passes because zod objects drop it instead of refusing it. `auto_upload: false`
// and an empty bio count as changes, since the refinements compare with undefined and not with
// truthiness.
test.each([
  [{ type: "account.get-state", extra: 1 }, "passes"],
  [{ type: "account.cloud.preferences" }, "Name at least one cloud sync preference to change."],
  [{ type: "account.cloud.preferences", auto_upload: false }, "passes"],
  [{ type: "account.profile.update", settings: {} }, "Name at least one profile field to change."],
  [{ type: "account.profile.update", settings: { bio: "" } }, "passes"],
  [{ type: "account.profile.update", settings: { socials: { x: "me", unknown: "me" } } }, "passes"],
  [{ type: "developer.accounts.list", filter: { status: ["active", "locked"], min_views: 0 } }, "passes"],
  [
    { type: "developer.accounts.action", account_id: "a", request: { action: "lock", reason: "spam" } },
    "passes",
  ],
])("the command %j", (command, expected) => expect(reasonOf(command)).toBe(expected));

// Any refusal will do here, whatever its wording. A limit of 26 is one over the 25 allowed, and
// `#FF453A` fails because the accent pattern takes lower-case digits only.
test.each([
  { type: "account.delete" },
  { type: "tickers.search", asset_class: "future", limit: 26 },
  { type: "account.profile.update", settings: { theme: { accent: "#FF453A" } } },
  { type: "account.profile.update", settings: { links: [{ title: "me", url: "http://example.com" }] } },
  { type: "developer.accounts.list", filter: { status: ["active", 500] } },
  {
    type: "developer.accounts.action",
    account_id: "a",
    request: { action: "refund_invoice", reason: "err" },
  },
  { type: "developer.live.subscribe", streams: [] },
])("the command %j is refused", (command) => expect(reasonOf(command)).not.toBe("passes"));

const message = (blocks: BroadcastDocument["sections"][number]["blocks"]): BroadcastDocument => ({
  subject: "News",
  essential: false,
  sections: [{ blocks }],
});
const button = { type: "button", label: "Go", url: "https://example.com" } as const;
const text = (length: number) => ({ type: "paragraph", runs: [{ text: "x".repeat(length) }] }) as const;

// 31 buttons stay under the 40 blocks of a section, so the refusal comes from the link total. Ten
// runs of 5000 characters reach 50000 exactly.
test.each<[string, BroadcastDocument, string | undefined]>([
  ["with 30 links", message(Array(30).fill(button)), undefined],
  ["with 31 links", message(Array(31).fill(button)), "A message can hold 30 links."],
  ["of 50000 characters", message(Array(10).fill(text(5000))), undefined],
  [
    "of 50001 characters",
    message([...Array(10).fill(text(5000)), text(1)]),
    "A message can hold 50000 characters.",
  ],
  [
    "with a line break in a run",
    message([{ type: "quote", runs: [{ text: "a\nb" }] }]),
    "Text cannot contain control characters.",
  ],
  [
    "with a subject of two lines",
    { ...message([button]), subject: "a\nb" },
    "A subject cannot span more than one line.",
  ],
])("a message %s", (_, document, fault) => {
  // A document that parses has no error, so undefined marks an accepted one.
  expect(broadcastDocumentSchema.safeParse(document).error?.issues[0]?.message).toBe(fault);
});

test("a staff answer is measured in bytes, not in characters", () => {
  // JSON adds a quotation mark at each end of the string, two bytes in all.
  const quotes = 2;
  expect(developerPayloadWithinLimit("x".repeat(DEVELOPER_PAYLOAD_LIMIT_BYTES - quotes))).toBe(true);
  expect(developerPayloadWithinLimit("x".repeat(DEVELOPER_PAYLOAD_LIMIT_BYTES - quotes + 1))).toBe(false);
  // A euro sign takes three bytes in UTF-8, so this string has 4,500,000 bytes.
  expect(developerPayloadWithinLimit("€".repeat(1_500_000))).toBe(false);
  // JSON cannot express an object that holds itself; the check has to answer false, not throw.
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  expect(developerPayloadWithinLimit(cycle)).toBe(false);
});
