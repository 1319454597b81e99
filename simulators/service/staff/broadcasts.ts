/*
 * Looks up recipients, sends broadcasts and seeds a history of them. resolveRecipients only
 * reports whom the entries name, while sendBroadcast decides entry by entry who reads the message
 * and who is skipped, then mails, stores and audits it. The seeding goes through the same function
 * with past times, so the history follows the same rules as a new message.
 */
import { z } from "zod";
import { broadcastDocumentSchema } from "#contract/account/broadcast.ts";
import { auditReason, developerText } from "#contract/account/staff.ts";
import type { BroadcastRow, RecipientResolution } from "#contract/account/staffAnswers.ts";
import { type Account, randomId } from "../accounts.ts";
import { nth } from "./world/rows.ts";
import { DAY_MS, iso, type StoredBroadcast, type World } from "./world/world.ts";

export const entriesSchema = z.array(z.string().min(1).max(320)).min(1).max(2000);

export const sendSchema = z.strictObject({
  document: broadcastDocumentSchema,
  recipients: entriesSchema,
  test_only: z.boolean(),
  reason: auditReason,
  ticket_id: developerText.optional(),
});

export function resolveRecipients(world: World, entries: string[]): RecipientResolution {
  // The set folds entries that name the same account into one row. An entry that finds nobody adds
  // nothing here and appears under unknown instead.
  const accounts = new Set(entries.flatMap((entry) => world.findAccount(entry) ?? []));
  return {
    resolved: [...accounts].map((account) => {
      const { id, email, username, status, email_verified } = account;
      return {
        account_id: id,
        email,
        username,
        status,
        email_verified,
        marketing_email: world.acceptsMarketing(account),
      };
    }),
    unknown: entries.filter((entry) => !world.findAccount(entry)),
  };
}

export function sendBroadcast(
  world: World,
  operator: Account,
  send: z.infer<typeof sendSchema>,
  time = world.now,
): StoredBroadcast {
  const { document, recipients, test_only, reason, ticket_id } = send;
  const readers = new Set<Account>();
  const skipped: BroadcastRow["skipped"] = [];
  // Gives the reason to skip an account, or undefined if it may be mailed. Only accepted readers
  // count for duplicates, so a locked account listed twice is reported as not_active both times.
  // An essential message overrides the marketing choice, but not the checks on status and verified
  // address.
  const whyNot = (account: Account) => {
    if (readers.has(account)) return "duplicate";
    if (account.status !== "active") return "not_active";
    if (!account.email_verified) return "email_unverified";
    return document.essential || world.acceptsMarketing(account) ? undefined : "marketing_opt_out";
  };
  // A test ignores the recipients and goes to the operator alone, who must still pass the same
  // checks.
  for (const entry of test_only ? [operator.email] : recipients) {
    const account = world.findAccount(entry);
    // This reason is why the entry is skipped. It hides the sender's reason inside the loop only;
    // the stored row and the audit entry use the outer one.
    const reason = account ? whyNot(account) : "unknown";
    if (reason) skipped.push({ entry, reason });
    else readers.add(account!);
  }

  // Mail for a broadcast more than a day old is recorded as already settled, and newer mail as
  // queued.
  const isPast = time < world.now - DAY_MS;
  const delivery = { queued: 0, sent: 0, retrying: 0, dead_letter: 0, cancelled: 0 };
  for (const reader of readers) {
    const state = isPast ? (delivery.sent % 30 === 29 ? "dead_letter" : "sent") : "queued";
    delivery[state]++;
    world.mail(reader, "broadcast", time, state);
  }
  const id = randomId("bc");
  const { subject, essential } = document;
  const broadcast = {
    id,
    subject,
    reason,
    ticket_id,
    essential,
    test_only,
    recipient_count: readers.size,
    skipped,
    delivery,
    created_at: iso(time),
    document,
  };
  world.broadcasts.push(broadcast);
  // The entry carries the broadcast's own time, so that seeded history is not dated now.
  world.audit(operator, operator, "email.broadcast", {
    at: iso(time),
    reason,
    ticket_id,
    subject: { type: "broadcast", id },
  });
  return broadcast;
}

const NEWS = [
  "Auto Edit cuts to the trade",
  "Layouts for every shape",
  "Faster exports on Windows",
  "Merge a day into one clip",
];

/** A message every other week, each tried on its sender first. */
export function seedBroadcasts(world: World, operator: Account): void {
  for (let number = 1; number <= 16; number++) {
    // Number 1 falls 16 × 14 − 3 = 221 days ago and number 16 falls 11 days ago, so each one
    // counts as past when it is sent.
    const time = world.now - (17 - number) * 14 * DAY_MS + 3 * DAY_MS;
    const essential = number % 7 === 0;
    const subject = essential ? "A change to our terms" : `Update ${number}: ${nth(NEWS, number)}`;
    const blocks = [{ type: "paragraph" as const, runs: [{ text: `${subject}.` }] }];
    // The index counts all the accounts, not just those old enough, so an account's place among
    // every fourth does not shift as others join.
    const readers = [...world.habits.keys()].filter(
      (account, index) => account.created_at < iso(time) && index % 4 === 0,
    );
    const send = {
      document: { subject, essential, sections: [{ blocks }] },
      recipients: readers.map((account) => account.email),
      reason: essential ? "Required notice of new terms" : "Product update",
    };
    // The trial run goes out ten minutes before the real one.
    sendBroadcast(world, operator, { ...send, test_only: true }, time - 600_000);
    sendBroadcast(world, operator, { ...send, test_only: false }, time);
  }
}
