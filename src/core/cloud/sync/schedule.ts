import { isRunning, type JournalEntry, MAX_AUTO_RETRIES } from "./entry.ts";
import { type BlockedReason, isRetried } from "./queueRules.ts";
import { FOLLOW_UPS, isDue, STEPS } from "./steps/table.ts";

export type Job = "delete" | "take-down" | "upload" | "follow-up";

interface Facts {
  blockedReason: BlockedReason | null;
  owesProject(clipId: string): boolean;
  /** Whether the clip may come back to the library: until then its cloud copy may be all that is left of it. */
  isMissing(clipId: string): boolean;
}

export interface Turn {
  clipId: string;
  job: Job;
  /** When, in epoch milliseconds. */
  at: number;
}

/**
 * The next of these jobs that the journal still owes, now or later. What was asked for comes before what is repeated,
 * each in the order of the queue. `from` answers the earliest time at which a clip may have its turn.
 */
export function nextTurn(
  entries: readonly JournalEntry[],
  jobs: readonly Job[],
  facts: Facts,
  from: (clipId: string) => number,
): Turn | null {
  let next = null as (Turn & { rank: string }) | null;
  for (const entry of entries) {
    const { clip_id: clipId } = entry;
    const asked = askedJob(entry, facts);
    const job = asked ?? repeatedJob(entry, facts);
    if (!job || !jobs.includes(job)) continue;
    // A deletion needs no consent, but its account.
    if (job === "delete" && facts.blockedReason === "not_signed_in") continue;
    if (job !== "take-down" && facts.isMissing(clipId)) continue;
    const at = from(clipId);
    const rank = `${asked ? 0 : 1}${entry.queued_at ?? ""}`;
    if (!next || at < next.at || (at === next.at && rank < next.rank)) next = { clipId, job, at, rank };
  }
  return next;
}

function askedJob(entry: JournalEntry, { blockedReason }: Facts): Job | null {
  if (STEPS.delete.isOwed(entry)) return "delete";
  if (STEPS["take-down"].isOwed(entry) && blockedReason !== "not_signed_in") return "take-down";
  // Clips that are being worked on are not among the entries, so one that says "uploading" was cut off.
  return STEPS.upload.isOwed(entry) || isRunning(entry) ? "upload" : null;
}

function repeatedJob(entry: JournalEntry, { blockedReason, owesProject }: Facts): Job | null {
  if (isRetried(entry)) return entry.deletion ? "delete" : "upload";
  if (blockedReason) return null;
  // The service refused an old token, but the user is still signed in.
  if (entry.state === "blocked" && entry.blocked_reason === "not_signed_in")
    return entry.attempts < MAX_AUTO_RETRIES ? "upload" : null;
  if (entry.state !== "synced") return null;
  if (FOLLOW_UPS.some((step) => isDue(step, entry, blockedReason))) return "follow-up";
  return owesProject(entry.clip_id) ? "upload" : null;
}
