import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { z } from "zod";
import type { CloudClipRecord } from "#contract/service/clips.ts";
import { checkAnswer, toDesktopApiError, usableOf } from "#core/account/index.ts";
import { describeError, isoNow } from "#core/common/index.ts";
import { isRecord } from "#model/isRecord.ts";
import { cloudFactsMatch } from "../facts/clipRequests.ts";
import type { Collaborators } from "./collaborators.ts";
import { type EntryPatch, isRunning, type JournalEntry } from "./entry.ts";
import { isLeaving, postEndedElsewhere, postedAs, replacedVideo, withoutCopy } from "./queueRules.ts";
import { asHeld, isOtherVideoPublic } from "./toldTrades.ts";
import type { Worker } from "./worker.ts";

const RECONCILE_PAGE_SIZE = 100;
/** A service that keeps naming further pages must not be asked for ever. */
const RECONCILE_MAX_PAGES = 500;
const RECONCILE_INTERVAL_MS = 30_000;
/** For each page: a library of many years has hundreds. */
const RECONCILE_DEADLINE_MS = 12_000;
/** Nobody who presses something waits longer for the whole library. What it corrects later is told then. */
const PATIENCE_MS = 3000;
/** Comparing pauses after this many clips, so that the page's requests are not held up. */
const AT_ONCE = 20;

const pageSchema = z.object({ items: z.array(z.unknown()), next_cursor: z.string().nullish() });
const recordSchema = z.custom<CloudClipRecord>((item) => isRecord(item) && typeof item.id === "string");

/** Withdraws the journal's claims that the account's cloud library does not confirm. It never adds one. */
export class Reconciler {
  /** The version of each record that was last compared with its clip. */
  private readonly compared = new Map<string, string>();
  private last: { startedAt: number; cancel: AbortController; running?: Promise<void> } | undefined;
  private next: NodeJS.Timeout | undefined;

  constructor(
    private readonly use: Pick<
      Collaborators,
      "api" | "journal" | "clips" | "siteOrigin" | "clock" | "logger"
    >,
    private readonly worker: Pick<Worker, "isWorkingOn" | "hurry">,
  ) {}

  /** Joins the pass that is running, or starts one: later, when the last is recent. Waits no longer than a press may. */
  async run(): Promise<void> {
    const patience = new AbortController();
    const isLate = pause(PATIENCE_MS, undefined, { signal: patience.signal, ref: false }).catch(() => {});
    await Promise.race([this.passed(), isLate]);
    patience.abort();
  }

  /** Never fails. */
  private async passed(): Promise<void> {
    const { journal, clock } = this.use;
    if (this.last?.running) return this.last.running;
    if (journal.all().length === 0) return;
    // A clock that was set back is no reason to wait for hours.
    const waitMs = this.last ? RECONCILE_INTERVAL_MS - Math.abs(clock.now() - this.last.startedAt) : 0;
    if (waitMs > 0) {
      // Someone who has just come back from the web site may have deleted a clip there.
      this.next ??= setTimeout(() => {
        this.next = undefined;
        void this.run();
      }, waitMs).unref();
      return;
    }
    const pass: typeof this.last = { startedAt: clock.now(), cancel: new AbortController() };
    this.last = pass;
    pass.running = this.pass(pass.cancel.signal);
    await pass.running;
    pass.running = undefined;
  }

  /** The service has said that it no longer has the clip. */
  async noteGone(clipId: string): Promise<void> {
    const { journal, siteOrigin, clock } = this.use;
    const entry = journal.get(clipId);
    if (!entry || this.worker.isWorkingOn(clipId)) return;
    await this.correct(entry, corrections(entry, undefined, false, { now: isoNow(clock), siteOrigin }));
  }

  noteChange(clipId: string): void {
    this.compared.delete(clipId);
  }

  /** Another account may sign in next, which has a library of its own. */
  reset(): void {
    clearTimeout(this.next);
    this.next = undefined;
    this.last?.cancel.abort();
    this.last = undefined;
  }

  private async pass(cancelled: AbortSignal): Promise<void> {
    const { journal, siteOrigin, clock, logger } = this.use;
    const entries = journal.all();
    let compared = 0;
    try {
      const library = await this.readLibrary(cancelled);
      for (const entry of entries) {
        const { clip_id } = entry;
        const record = library.get(clip_id);
        const isKnown = record !== undefined && this.compared.get(clip_id) === record.updated_at;
        if (!isKnown && ++compared % AT_ONCE === 0) await setImmediate();
        // An entry that changed meanwhile is newer than the service's answer.
        if (cancelled.aborted || journal.get(clip_id) !== entry || this.worker.isWorkingOn(clip_id)) continue;
        const hasStaleFacts = record !== undefined && !isKnown && this.tellsOther(record, entry);
        const found = corrections(entry, record, hasStaleFacts, { now: isoNow(clock), siteOrigin });
        if (record && entry.state === "synced") this.compared.set(clip_id, record.updated_at);
        await this.correct(entry, found);
      }
    } catch (thrown) {
      const { code, status, requestId } = toDesktopApiError(thrown);
      const request_id = requestId ?? undefined;
      logger.warn("cloud_reconcile_failed", { code, status, request_id, error: describeError(thrown) });
    }
  }

  /** Whether the record tells something else of this computer's clip than it should. */
  private tellsOther(record: CloudClipRecord, entry: JournalEntry): boolean {
    const { clips } = this.use;
    const listed = clips.getListedClip(entry.clip_id);
    if (!listed || listed.cloudSource) return false;
    if (!listed.merge) return !cloudFactsMatch(record, listed);
    const clip = isOtherVideoPublic(entry) ? undefined : clips.getClip(entry.clip_id);
    const told = clip && asHeld(clip, entry);
    // Another computer may have chosen the ticker, and would send it again in turn.
    return told !== undefined && !cloudFactsMatch(record, told);
  }

  private async correct(entry: JournalEntry, found: Record<string, EntryPatch>): Promise<void> {
    const { clip_id, state: was_state, posted } = entry;
    for (const [change, patch] of Object.entries(found)) {
      const was_posted = posted !== null;
      this.use.logger.info("cloud_clip_reconciled", { clip_id, change, was_state, was_posted });
      this.worker.hurry(clip_id);
      await this.use.journal.update(clip_id, patch);
    }
  }

  /** Answers the whole library or fails: a clip that is missing from a part of it would count as deleted. */
  async readLibrary(signal?: AbortSignal): Promise<Map<string, CloudClipRecord>> {
    const library = new Map<string, CloudClipRecord>();
    let cursor: string | null | undefined;
    for (let pages = 0; pages < RECONCILE_MAX_PAGES; pages++) {
      const options = { signal, totalTimeoutMs: RECONCILE_DEADLINE_MS };
      const answer = await this.use.api.call((client) =>
        client.listClips({ limit: RECONCILE_PAGE_SIZE, cursor }, options),
      );
      const page = checkAnswer(pageSchema, answer);
      for (const record of usableOf(recordSchema, page.items)) library.set(record.id, record);
      cursor = page.next_cursor;
      if (!cursor) return library;
    }
    throw new Error("The cloud library could not be read to its end.");
  }
}

function corrections(
  entry: JournalEntry,
  record: CloudClipRecord | undefined,
  hasStaleFacts: boolean,
  { now, siteOrigin }: { now: string; siteOrigin: string },
): Record<string, EntryPatch> {
  // A deletion that waits looks itself what was said since.
  if (isRunning(entry) || isLeaving(entry)) return {};
  const synced = entry.state === "synced";
  if (!record) {
    const claimsCopy = entry.cloud.cloud_created || entry.cloud.source_uploaded || entry.posted;
    const post_ended = claimsCopy && postEndedElsewhere(entry, record);
    if (post_ended) return { post_ended };
    return synced || claimsCopy ? { cloud_copy_gone: withoutCopy(entry) } : {};
  }
  const leaving = record.state === "deletion_pending" || record.state === "deleted";
  const factsStale = synced && !leaving && hasStaleFacts;
  const facts_stale: EntryPatch = {
    state: "update_pending",
    cloud: { synced_fingerprint: null, cloud_updated_at: record.updated_at },
    queued_at: entry.queued_at ?? now,
  };
  const post = postedAs(entry, record, siteOrigin);
  const video_replaced = replacedVideo(entry, record);
  return {
    ...(video_replaced && { video_replaced }),
    ...(factsStale && { facts_stale }),
    ...(post && { [record.post ? "post_found" : "post_gone"]: post }),
  };
}
