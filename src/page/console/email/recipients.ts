/*
 * Turns the typed recipient text into distinct entries, guesses the kind of each, and sorts the
 * accounts a lookup returned into those who will get the message and those who will not.
 * `skipReasonFor` is the single rule behind that division, and `describeSkip` puts its codes into
 * words. Nothing here keeps state, so one resolution can be sorted again when `essential` changes.
 */
import type { RecipientResolution, ResolvedRecipient, Unchecked } from "#contract/account/staffAnswers.ts";
import { listOf, type Maybe } from "../formats.ts";

export const RECIPIENT_LIMIT = 2000;
const ENTRY_MAX = 320;

/** Addresses, usernames and account ids, each once, in its first spelling; and how many are too many for one send. */
export function parseRecipientEntries(typed: string): { entries: string[]; leftOut: number } {
  // Keyed by the lower-case form, with the first spelling as value. A Map keeps insertion order,
  // so the limit below cuts off what was typed last.
  const taken = new Map<string, string>();
  for (const piece of typed.split(/[\s,;]+/)) {
    const entry = piece.replace(/^</, "").replace(/>$/, "");
    if (entry && entry.length <= ENTRY_MAX && !taken.has(entry.toLowerCase()))
      taken.set(entry.toLowerCase(), entry);
  }
  const entries = [...taken.values()].slice(0, RECIPIENT_LIMIT);
  // Counts distinct entries only: 2,500 different ones give 500, while repeats and overlong pieces
  // add nothing.
  return { entries, leftOut: taken.size - entries.length };
}

export function classifyEntry(entry: string): string {
  if (entry.startsWith("@")) return "username";
  if (entry.startsWith("acct_")) return "account";
  // Asks for exactly one "@" and a dot with something on both sides after it: `a@b` is unclear.
  return /^[^@]+@[^@]+\.[^@]+$/.test(entry) ? "email" : "unclear";
}

const SKIP_SENTENCES = new Map<Maybe<string>, string>([
  ["unknown", "No account matches this entry."],
  ["not_active", "This account is not active."],
  ["email_unverified", "This address has never been verified."],
  ["marketing_opt_out", "This account has turned marketing email off."],
  ["duplicate", "This account is already on the list."],
  ["enqueue_failed", "The message could not be queued for this account."],
]);

export const describeSkip = (reason: Maybe<string>): string =>
  SKIP_SENTENCES.get(reason) ?? "This entry was skipped.";

type Recipient = Unchecked<ResolvedRecipient>;

/** Why the service will not write to an account. An `essential` message goes also to those who want no marketing. */
export function skipReasonFor(recipient: Recipient, essential: boolean): string | undefined {
  // The first match wins, so a locked account with an unverified address is reported as not
  // active. A missing status or verification also counts as a reason to skip.
  if (recipient.status !== "active") return "not_active";
  if (!recipient.email_verified) return "email_unverified";
  if (!essential && !recipient.marketing_email) return "marketing_opt_out";
  return undefined;
}

export function sortRecipients(resolution: Unchecked<RecipientResolution>, essential: boolean) {
  const resolved = listOf(resolution.resolved);
  return {
    deliverable: resolved.filter((recipient) => !skipReasonFor(recipient, essential)),
    skipped: resolved.filter((recipient) => skipReasonFor(recipient, essential)),
    unknown: listOf(resolution.unknown),
  };
}
export type SortedRecipients = ReturnType<typeof sortRecipients>;
