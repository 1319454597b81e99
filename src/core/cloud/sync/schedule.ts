import type { JournalEntry } from "./entry.ts";
import { type BlockedReason, isRetried, MAX_AUTO_RETRIES } from "./queueRules.ts";
import { FOLLOW_UPS, isDue, STEPS } from "./steps/table.ts";

export type Job = "delete" | "upload" | "follow-up";

/** The work that comes next: what was asked for before what is repeated, each in the order of the queue. */
export function nextJob(
  entries: readonly JournalEntry[],
  blockedReason: BlockedReason | null,
  owesProject: (clipId: string) => boolean,
): { clipId: string; job: Job } | null {
  const repeated = (entry: JournalEntry) =>
    retriedJob(entry) ?? (blockedReason ? null : upkeep(entry, owesProject));
  for (const jobOf of [askedJob, repeated]) {
    let next = null as { clipId: string; job: Job; since: string } | null;
    for (const entry of entries) {
      const since = entry.queued_at ?? "";
      const job: Job | null = next && next.since <= since ? null : jobOf(entry);
      // Neither a deletion nor a take-down needs a consent, but both need their account.
      if (job && !(job !== "upload" && blockedReason === "not_signed_in"))
        next = { clipId: entry.clip_id, job, since };
    }
    if (next) return next;
  }
  return null;
}

function askedJob(entry: JournalEntry): Job | null {
  if (STEPS.delete.isOwed(entry)) return "delete";
  if (isDue("take-down", entry)) return "follow-up";
  return STEPS.upload.isOwed(entry) ? "upload" : null;
}

function retriedJob(entry: JournalEntry): Job | null {
  if (!isRetried(entry)) return null;
  return entry.deletion_attempts === null ? "upload" : "delete";
}

function upkeep(entry: JournalEntry, owesProject: (clipId: string) => boolean): Job | null {
  // Refused for a token that could not be renewed just then; its sign-in has lasted.
  if (entry.state === "blocked" && entry.blocked_reason === "not_signed_in")
    return entry.attempts < MAX_AUTO_RETRIES ? "upload" : null;
  if (entry.state !== "synced") return null;
  if (FOLLOW_UPS.some((step) => isDue(step, entry))) return "follow-up";
  return owesProject(entry.clip_id) ? "upload" : null;
}
