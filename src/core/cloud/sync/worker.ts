import { describeError, isoNow } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cloudFingerprint } from "../facts/clipRequests.ts";
import type { Collaborators } from "./collaborators.ts";
import {
  attemptsAt,
  backoffMs,
  enqueued,
  FOLLOW_UP_ORDER,
  type FollowUp,
  failed,
  fileAfterExport,
  type Intent,
  isBackoffOver,
  isDue,
  isOfAccount,
  type Job,
  nextJob,
  started,
  stopped,
} from "./queueRules.ts";
import { exportRevision } from "./revisions.ts";
import { deleteCloudClip, sendMetadata } from "./steps/cloudRecord.ts";
import { publishIfAsked, republishIfPosted } from "./steps/posts.ts";
import { backfillPoster, requestOf, uploadClip } from "./steps/uploadClip.ts";

const FOLLOW_UP_STEPS: Record<
  Exclude<FollowUp, "post">,
  (use: Collaborators, clipId: string, signal: AbortSignal) => Promise<void>
> = {
  poster: backfillPoster,
  repost: republishIfPosted,
  metadata: sendMetadata,
};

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
  private inFlight: InFlight | undefined;
  private draining: Promise<void> | undefined;
  private readonly retryAfter = new Map<string, number>();
  /** The posts that await their answer. */
  private readonly posting = new Map<string, Promise<void>>();
  /** Deletions that run beside the drain. */
  private readonly deleting = new Set<string>();
  private disposed = false;

  constructor(
    private readonly use: Collaborators,
    private readonly onProjectSaved: (clipId: string) => void,
  ) {}

  kick(): void {
    this.draining ??= Promise.resolve().then(() => this.drain());
  }

  retryOverdue(): void {
    const now = this.use.clock.now();
    if ([...this.retryAfter.values()].some((until) => isBackoffOver(until, now))) this.kick();
  }

  forgetBackoff(clipId: string): void {
    this.retryAfter.delete(clipId);
  }

  /** What the trader asks for never waits out an earlier failure. */
  hurry(clipId: string): void {
    this.forgetBackoff(clipId);
    this.kick();
  }

  /** A post does not wait for the uploads of other clips. */
  async postNow(clipId: string): Promise<void> {
    this.backOff(clipId, 0);
    await this.post(clipId);
    if (!isDue("post", this.use.journal.of(clipId))) this.forgetBackoff(clipId);
    this.kick();
  }

  /** Nor does a deletion. */
  async deleteNow(clipId: string): Promise<void> {
    if (this.deleting.has(clipId) || this.isWorkingOn(clipId)) return;
    this.deleting.add(clipId);
    this.forgetBackoff(clipId);
    try {
      await this.delete(clipId);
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

  /** Stops a transfer that the consent no longer covers. */
  async obeyGate(): Promise<void> {
    const { gate, journal } = this.use;
    const clipId = this.inFlight?.clipId;
    if (clipId === undefined) return;
    if (gate.blockedReason()) await this.stop(clipId, "block");
    else if (journal.of(clipId).media_tracks_included && !gate.mediaTracksConsented())
      await this.stop(clipId, "restart");
  }

  dispose(): void {
    this.disposed = true;
    if (this.inFlight) void this.stop(this.inFlight.clipId, "restart");
  }

  private async drain(): Promise<void> {
    try {
      for (let next = this.pick(); next; next = this.pick()) {
        this.inFlight = { clipId: next.clipId, abort: new AbortController() };
        this.inFlight.ended = this.work(next.job, this.inFlight);
        await this.inFlight.ended;
      }
    } catch (error) {
      this.use.logger.error("cloud_sync_drain_failed", { error: describeError(error) });
    } finally {
      this.inFlight = undefined;
      this.draining = undefined;
    }
  }

  private pick() {
    if (this.disposed) return null;
    const { journal, gate, clips, clock } = this.use;
    for (const [clipId, until] of this.retryAfter)
      if (isBackoffOver(until, clock.now())) this.retryAfter.delete(clipId);
    const isFree = (clipId: string) => !this.retryAfter.has(clipId) && !this.deleting.has(clipId);
    const mustRest = gate.isRestricted() ? isOfAccount : () => false;
    const free = journal.all().filter(({ clip_id, error }) => isFree(clip_id) && !mustRest(error));
    return nextJob(free, gate.blockedReason(), (clipId) => clips.getClip(clipId));
  }

  private async work(job: Job, inFlight: InFlight): Promise<void> {
    const { journal, gate, clips } = this.use;
    const { clipId } = inFlight;
    if (job === "follow-up") return this.followUp(inFlight);
    if (job === "delete") return this.delete(clipId);
    const blocked_reason = gate.blockedReason();
    if (blocked_reason) return journal.update(clipId, { state: "blocked", blocked_reason });
    const clip = clips.getClip(clipId);
    if (!clip) return journal.remove(clipId);
    if (!(await this.upload(clip, inFlight, job === "update-project"))) return;
    // First, so that a post waits for the video it was meant for.
    await this.queueNewerExport(clip);
    await this.followUp(inFlight);
  }

  /** The drain can come to a wish that is being granted already. */
  private post(clipId: string): Promise<void> {
    const posting =
      this.posting.get(clipId) ?? publishIfAsked(this.use, clipId).finally(() => this.posting.delete(clipId));
    this.posting.set(clipId, posting);
    return posting;
  }

  private async delete(clipId: string): Promise<void> {
    // Its answer would make the deleted clip a posted one.
    await this.posting.get(clipId);
    await deleteCloudClip(this.use, clipId);
    const { state, deletion_attempts } = this.use.journal.of(clipId);
    if (state === "error") this.backOff(clipId, deletion_attempts ?? 0);
  }

  /** One run; true when the clip is synced. */
  private async upload(clip: ClipRecord, inFlight: InFlight, freshBudget: boolean): Promise<boolean> {
    const { api, journal, gate, clock, logger } = this.use;
    const clip_id = clip.id;
    try {
      const entry = { ...journal.of(clip_id), ...(freshBudget && { attempts: 0 }) };
      const noted = journal.update(clip_id, started(entry, clip, gate.mediaTracksConsented()));
      // What is wished from now on is for the next run.
      const request = requestOf(journal.of(clip_id));
      await noted;
      if (await uploadClip(this.use, clip, request, inFlight.abort.signal)) this.onProjectSaved(clip_id);
      const synced = { synced_at: isoNow(clock), synced_fingerprint: cloudFingerprint(clip) };
      await journal.update(clip_id, { state: "synced", ...synced });
      logger.info("cloud_clip_synced", { clip_id });
      return true;
    } catch (thrown) {
      const { intent } = inFlight;
      const outcome = intent ? stopped(intent, gate.blockedReason()) : failed(thrown, api.lastRequestId);
      if (outcome.error) {
        const { code, request_id } = outcome.error;
        logger.warn("upload_failed", { clip_id, code, request_id, reason: describeError(thrown) });
      }
      if (!intent) this.backOff(clip_id, journal.of(clip_id).attempts);
      await journal.update(clip_id, outcome);
      return false;
    }
  }

  /** Tries each thing that a synced clip still owes, once. */
  private async followUp({ clipId, abort }: InFlight): Promise<void> {
    const { journal, gate } = this.use;
    for (const step of FOLLOW_UP_ORDER) {
      if (abort.signal.aborted || gate.blockedReason() || !isDue(step, journal.of(clipId))) continue;
      await (step === "post" ? this.post(clipId) : FOLLOW_UP_STEPS[step](this.use, clipId, abort.signal));
      const entry = journal.of(clipId);
      if (isDue(step, entry)) this.backOff(clipId, attemptsAt(step, entry));
    }
  }

  /** An export that finished during the run could not queue itself. */
  private async queueNewerExport(uploaded: ClipRecord): Promise<void> {
    const { journal, gate, clips, clock } = this.use;
    const clip = clips.getClip(uploaded.id);
    const entry = journal.of(uploaded.id);
    if (!clip?.exportPath || entry.state !== "synced") return;
    if ([entry.uploaded_export_revision, exportRevision(uploaded)].includes(exportRevision(clip))) return;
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
