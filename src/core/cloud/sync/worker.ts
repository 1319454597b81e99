import { describeError, isoNow } from "#core/common/index.ts";
import { isStop, throwIfAborted } from "../storage/uploadError.ts";
import { ChangedClips } from "./changedClips.ts";
import type { Collaborators } from "./collaborators.ts";
import { Outage } from "./outage.ts";
import { type Parcel, packed } from "./parcel.ts";
import { isToBePosted, noLongerAsked } from "./postWish.ts";
import {
  backoffMs,
  enqueued,
  failureOf,
  fileAfterExport,
  type Intent,
  isBackoffOver,
  isOfAccount,
  started,
  stopped,
} from "./queueRules.ts";
import { exportRevision } from "./revisions.ts";
import { type Job, nextJob } from "./schedule.ts";
import { Posts } from "./steps/posts.ts";
import { FOLLOW_UPS, isDue, STEPS, type StepName } from "./steps/table.ts";

interface InFlight {
  clipId: string;
  abort: AbortController;
  intent?: Intent;
  ended?: Promise<void>;
}

/**
 * Works through the journal, one clip at a time. It alone knows what is in flight and what waits out a failure; a
 * restart forgets both.
 */
export class Worker {
  readonly posts: Posts;
  readonly outage: Outage;
  readonly changes: ChangedClips;
  private inFlight: InFlight | undefined;
  private draining: Promise<void> | undefined;
  private readonly retryAfter = new Map<string, number>();
  /** Deletions that run beside the drain. */
  private readonly deleting = new Set<string>();
  private readonly end = new AbortController();

  constructor(private readonly use: Collaborators) {
    this.posts = new Posts(use);
    this.outage = new Outage(use.clock);
    this.changes = new ChangedClips(use);
  }

  kick(): void {
    this.draining ??= Promise.resolve().then(() => this.drain());
  }

  /** The service can be reached. */
  retryOverdue(): void {
    const now = this.use.clock.now();
    const wasAway = this.outage.metBy.size > 0;
    this.outage.reached();
    if (wasAway || [...this.retryAfter.values()].some((until) => isBackoffOver(until, now))) this.kick();
  }

  forgetBackoff(clipId: string): void {
    this.retryAfter.delete(clipId);
  }

  /** What the trader asks for never waits out an earlier failure. */
  hurry(clipId: string): void {
    this.forgetBackoff(clipId);
    this.outage.hurry();
    this.kick();
  }

  /** A post does not wait for the uploads of other clips. */
  async postNow(clipId: string): Promise<void> {
    this.backOff(clipId, 0);
    if ((await this.attempt("post", clipId, new AbortController().signal)) === "done")
      this.forgetBackoff(clipId);
    this.kick();
  }

  /** Fails when the clip's public page is not yet as it was wished; what passes by itself is tried again later. */
  async settlePost(clipId: string) {
    try {
      return await this.posts.settle(clipId);
    } catch (thrown) {
      if (this.outage.begins(thrown, clipId)) void this.goOnAfter(this.outage.leftMs);
      throw thrown;
    }
  }

  /** Nor does a deletion. */
  async deleteNow(clipId: string): Promise<void> {
    if (this.deleting.has(clipId) || this.isWorkingOn(clipId)) return;
    this.deleting.add(clipId);
    this.forgetBackoff(clipId);
    try {
      await this.delete(clipId, new AbortController().signal);
    } finally {
      this.deleting.delete(clipId);
      this.kick();
    }
  }

  async idle(): Promise<void> {
    await this.draining;
  }

  isWorkingOn(clipId: string): boolean {
    return this.inFlight?.clipId === clipId;
  }

  /** Ends the work on the clip, if any, and keeps the worker away from it while the caller decides what follows. */
  async stop(clipId: string, intent: Intent): Promise<void> {
    const { inFlight } = this;
    if (inFlight?.clipId !== clipId) return;
    if (intent === "pause" || intent === "remove") {
      inFlight.intent = intent;
      this.backOff(clipId, 0);
    }
    inFlight.intent ??= intent;
    inFlight.abort.abort();
    await inFlight.ended?.catch(() => {});
  }

  /** Stops what the consent no longer covers. */
  async obeyGate(): Promise<void> {
    const { gate, journal } = this.use;
    const clipId = this.inFlight?.clipId;
    if (clipId === undefined) return;
    if (gate.blockedReason()) await this.stop(clipId, "block");
    else if (journal.of(clipId).media_tracks_included && !gate.mediaTracksConsented())
      await this.stop(clipId, "restart");
  }

  dispose(): void {
    this.end.abort();
    if (this.inFlight) void this.stop(this.inFlight.clipId, "restart");
  }

  private async drain(): Promise<void> {
    try {
      for (let next = await this.next(); next; next = await this.next()) {
        this.inFlight = { clipId: next.clipId, abort: new AbortController() };
        this.inFlight.ended = this.work(next.job, this.inFlight);
        await this.inFlight.ended;
        this.inFlight = undefined;
      }
    } catch (error) {
      this.use.logger.error("cloud_sync_drain_failed", { error: describeError(error) });
    } finally {
      this.inFlight = undefined;
      this.draining = undefined;
    }
  }

  private async next() {
    if (this.outage.isOver && !this.use.gate.blockedReason()) await this.changes.compare();
    return this.pick();
  }

  private pick() {
    if (this.end.signal.aborted || !this.outage.isOver) return null;
    const { journal, gate, clips, clock } = this.use;
    for (const [clipId, until] of this.retryAfter)
      if (isBackoffOver(until, clock.now())) this.retryAfter.delete(clipId);
    const isAway = (clipId: string) => clips.isIncomplete && !clips.getClip(clipId);
    const isFree = (clipId: string) =>
      !this.retryAfter.has(clipId) && !this.deleting.has(clipId) && !isAway(clipId);
    const mustRest = gate.isRestricted() ? isOfAccount : () => false;
    const free = journal.all().filter(({ clip_id, error }) => isFree(clip_id) && !mustRest(error));
    const others = free.filter(({ clip_id }) => !this.outage.metBy.has(clip_id));
    const next = (entries: typeof free) => nextJob(entries, gate.blockedReason(), this.changes.owesProject);
    return next(others) ?? next(free);
  }

  private async work(job: Job, { clipId, abort: { signal } }: InFlight): Promise<void> {
    const { journal, gate, clips } = this.use;
    if (job === "delete") return this.delete(clipId, signal);
    const clip = clips.getClip(clipId);
    if (job === "upload") {
      const blocked_reason = gate.blockedReason();
      if (blocked_reason) return journal.update(clipId, { state: "blocked", blocked_reason });
      if (!clip) return journal.remove(clipId);
      this.changes.settled(clipId);
      const noted = journal.update(clipId, started(journal.of(clipId), clip, gate.mediaTracksConsented()));
      // What is wished from now on is for the next run.
      const parcel = packed(this.use, clip, journal.of(clipId));
      await noted;
      if ((await this.attempt("upload", clipId, signal, parcel)) !== "done") return;
      // First, so that a post waits for the video it was meant for.
      await this.queueNewerExport(parcel);
      await this.followUp(clipId, signal, parcel);
    } else {
      const entry = journal.of(clipId);
      const mediaTracks = entry.media_tracks_included && gate.mediaTracksConsented();
      await this.followUp(clipId, signal, clip && packed(this.use, clip, entry, mediaTracks));
    }
  }

  /** Tries each thing that the clip still owes, once. */
  private async followUp(clipId: string, signal: AbortSignal, parcel: Parcel | undefined): Promise<void> {
    const { journal, gate } = this.use;
    for (const step of FOLLOW_UPS) {
      if (!isDue(step, journal.of(clipId)) || (gate.blockedReason() && step !== "take-down")) continue;
      if ((await this.attempt(step, clipId, signal, parcel)) === "stopped") return;
    }
  }

  private async delete(clipId: string, signal: AbortSignal): Promise<void> {
    // Its answer would make the deleted clip a posted one.
    await this.posts.answered(clipId);
    await this.attempt("delete", clipId, signal);
  }

  /** The one place that decides what a failure means, and when the clip has its next turn. */
  private async attempt(
    name: StepName,
    clipId: string,
    signal: AbortSignal,
    parcel?: Parcel,
  ): Promise<"done" | "failed" | "stopped"> {
    const { api, journal, gate, logger } = this.use;
    const step = STEPS[name];
    try {
      throwIfAborted(signal);
      await step.run({ ...this.use, posts: this.posts, parcel }, clipId, signal);
      this.outage.ends(clipId);
      return "done";
    } catch (thrown) {
      const entry = journal.of(clipId);
      const isUpload = name === "upload";
      if (signal.aborted || isStop(thrown)) {
        if (!signal.aborted) this.backOff(clipId, 0);
        if (isUpload)
          await journal.update(clipId, stopped(entry, this.inFlight?.intent, gate.blockedReason()));
        return "stopped";
      }
      if (this.outage.begins(thrown, clipId)) {
        void this.goOnAfter(this.outage.leftMs);
        logger.info("cloud_sync_waits", { step: name, reason: describeError(thrown) });
        if (isUpload) await journal.update(clipId, stopped(entry));
        return "stopped";
      }
      const failure = failureOf(thrown, api.lastRequestId);
      const { code, request_id } = failure.error;
      const facts = { clip_id: clipId, code, request_id, terminal: !failure.passing };
      logger.warn(step.failureEvent, { ...facts, reason: describeError(thrown) });
      const failed = step.failed(entry, failure);
      const isRefusal =
        name === "post" ? !isDue(name, { ...entry, ...failed }) : isUpload && !failure.passing;
      const refusesPost = isRefusal && isToBePosted(entry);
      const patch = { ...failed, ...(refusesPost && noLongerAsked(entry)) };
      this.backOff(clipId, step.attempts({ ...entry, ...patch }));
      await journal.update(clipId, patch);
      if (refusesPost) this.use.tell.notPosted(clipId, failure.error.message);
      return "failed";
    }
  }

  private async goOnAfter(milliseconds: number): Promise<void> {
    await this.use.sleep(milliseconds, this.end.signal).catch(() => {});
    this.kick();
  }

  /** An export that finished during the run could not queue itself. */
  private async queueNewerExport({ clipId, exportRevision: sent }: Parcel): Promise<void> {
    const { journal, gate, clips, clock } = this.use;
    const clip = clips.getClip(clipId);
    const entry = journal.of(clipId);
    if (!clip?.exportPath || entry.state !== "synced") return;
    if ([entry.uploaded_export_revision, sent].includes(exportRevision(clip))) return;
    const includeMediaTracks = entry.media_tracks_included;
    const wish = { source: fileAfterExport(clip, includeMediaTracks), includeMediaTracks };
    this.forgetBackoff(clip.id);
    const facts = { clip, blockedReason: gate.blockedReason(), now: isoNow(clock) };
    await journal.update(clip.id, enqueued(entry, wish, facts));
  }

  private backOff(clipId: string, attempts: number): void {
    this.retryAfter.set(clipId, this.use.clock.now() + backoffMs(attempts));
  }
}
