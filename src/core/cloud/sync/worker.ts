import { isPassing, toDesktopApiError } from "#core/account/index.ts";
import { describeError, exponentialBackoff, isoNow } from "#core/common/index.ts";
import { isStop, throwIfAborted, UploadError } from "../storage/uploadError.ts";
import { ChangedClips } from "./changedClips.ts";
import type { Collaborators } from "./collaborators.ts";
import type { JournalEntry } from "./entry.ts";
import { type Parcel, packed } from "./parcel.ts";
import { enqueued, failureOf, type Intent, isExportLeftOut, started, stopped } from "./queueRules.ts";
import { type Job, nextTurn } from "./schedule.ts";
import { Posts } from "./steps/posts.ts";
import { FOLLOW_UPS, isDue, STEPS, type StepName } from "./steps/table.ts";

const LONGEST_REST_MS = 30 * 60_000;
const restMs = exponentialBackoff(30_000, LONGEST_REST_MS);
const awayMs = exponentialBackoff(30_000, 5 * 60_000);
/** A computer that slept, or a clock that was set, is noticed after a minute. */
const LONGEST_SLEEP_MS = 60_000;

/** A clip waits out a failure. */
interface Rest {
  until: number;
  /** How often in a row the service was away. */
  away: number;
}

/** A clip is being worked on. */
interface Run {
  abort: AbortController;
  intent?: Intent;
  /** What follows, should it have failed. */
  rest?: Rest;
  away: number;
  ended: Promise<void>;
}

/**
 * Works through the journal, one clip at a time. It alone knows what is in flight and what waits out a failure; a
 * restart forgets both.
 */
export class Worker {
  readonly posts: Posts;
  readonly changes: ChangedClips;
  /** The clips that cannot have their turn now. */
  private readonly held = new Map<string, Run | Rest>();
  private draining: Promise<void> | undefined;
  private timer: NodeJS.Timeout | undefined;
  private isDisposed = false;

  constructor(private readonly use: Collaborators) {
    this.posts = new Posts(use);
    this.changes = new ChangedClips(use);
    use.journal.on("change", () => this.look());
  }

  /** Does all that is due, and sets the time of the next look. */
  look(): void {
    if (this.isDisposed) return;
    this.draining ??= this.drain().finally(() => {
      this.draining = undefined;
      const next = this.next();
      if (!next || this.isDisposed) return;
      const waitMs = Math.min(next.at - this.use.clock.now(), LONGEST_SLEEP_MS);
      clearTimeout(this.timer);
      this.timer = setTimeout(() => this.look(), waitMs).unref();
    });
  }

  /** What the trader asks for never waits out an earlier failure. */
  hurry(clipId: string): void {
    if (!this.runOf(clipId)) this.held.delete(clipId);
    this.look();
  }

  /** Does what the clip owes beside the queue, for a post or a deletion does not wait for the uploads of other clips. */
  async now(clipId: string): Promise<void> {
    this.hurry(clipId);
    while (this.runOf(clipId)) await this.runOf(clipId)?.ended;
    const next = this.next(clipId);
    if (next && next.job !== "upload") await this.begin(clipId, next.job);
  }

  async idle(): Promise<void> {
    await this.draining;
  }

  isWorkingOn(clipId: string): boolean {
    return this.runOf(clipId) !== undefined;
  }

  /** Ends the work on the clip, if any. */
  async stop(clipId: string, intent: Intent): Promise<void> {
    const run = this.runOf(clipId);
    if (!run) return;
    // What the trader wants goes before what the consent or the end of the application asks.
    if (intent === "pause" || intent === "remove") run.intent = intent;
    run.intent ??= intent;
    run.abort.abort();
    await run.ended;
  }

  /** Stops what the consent no longer covers. */
  obeyGate(): void {
    const { gate, journal } = this.use;
    for (const clipId of this.held.keys()) {
      if (gate.blockedReason()) void this.stop(clipId, "block");
      else if (journal.of(clipId).media_tracks_included && !gate.mediaTracksConsented())
        void this.stop(clipId, "restart");
    }
  }

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.timer);
    for (const clipId of this.held.keys()) void this.stop(clipId, "restart");
  }

  private runOf(clipId: string): Run | undefined {
    const held = this.held.get(clipId);
    return held && "ended" in held ? held : undefined;
  }

  private async drain(): Promise<void> {
    for (;;) {
      await this.changes.compare();
      const next = this.next();
      if (!next || next.at > this.use.clock.now() || this.isDisposed) return;
      await this.begin(next.clipId, next.job);
    }
  }

  /** The next turn, also if it is only later: of the clip, or of all. */
  private next(clipId?: string) {
    const { journal, gate, clips, clock } = this.use;
    const now = clock.now();
    const entries = clipId === undefined ? journal.all() : [journal.of(clipId)];
    const isFree = (id: string) => !this.runOf(id) && !(clips.isIncomplete && !clips.getClip(id));
    const facts = { blockedReason: gate.blockedReason(), owesProject: this.changes.owesProject };
    return nextTurn(
      entries.filter(({ clip_id }) => isFree(clip_id)),
      facts,
      (id) => {
        const { until } = (this.held.get(id) as Rest | undefined) ?? { until: now };
        // A clock that was set back is no reason to wait for hours.
        return until > now + LONGEST_REST_MS ? now : Math.max(until, now);
      },
    );
  }

  private begin(clipId: string, job: Job): Promise<void> {
    const { away } = this.held.get(clipId) ?? { away: 0 };
    const run: Run = { abort: new AbortController(), away, ended: Promise.resolve() };
    this.held.set(clipId, run);
    run.ended = this.work(job, clipId, run)
      .catch((error) => {
        this.use.logger.error("cloud_sync_drain_failed", { error: describeError(error) });
        run.rest ??= this.restAfter(1);
      })
      .finally(() => {
        if (run.rest) this.held.set(clipId, run.rest);
        else this.held.delete(clipId);
        this.look();
      });
    return run.ended;
  }

  private async work(job: Job, clipId: string, run: Run): Promise<void> {
    const { journal, gate, clips } = this.use;
    if (job === "delete") return void (await this.attempt("delete", clipId, run));
    const clip = clips.getClip(clipId);
    if (job === "upload") {
      const blocked_reason = gate.blockedReason();
      if (blocked_reason) return journal.update(clipId, { state: "blocked", blocked_reason });
      if (!clip) return journal.remove(clipId);
      this.changes.settled(clipId);
      // If the journal cannot be written, the first step fails for it and says so.
      journal.update(clipId, started(journal.of(clipId), clip, gate.mediaTracksConsented())).catch(() => {});
    }
    // What is wished from now on is for the next run.
    const entry = journal.of(clipId);
    const mediaTracks = entry.media_tracks_included && gate.mediaTracksConsented();
    const parcel = clip && packed(this.use, clip, entry, mediaTracks);
    if (job === "upload" && !(await this.attempt("upload", clipId, run, parcel))) return;
    for (const step of FOLLOW_UPS) {
      // Before the post, which may be meant for that export.
      if (parcel) await this.queueLeftOutExport(parcel);
      if (isDue(step, journal.of(clipId), gate.blockedReason()))
        await this.attempt(step, clipId, run, parcel);
    }
  }

  /** The one place that decides what follows a failure. */
  private async attempt(name: StepName, clipId: string, run: Run, parcel?: Parcel): Promise<boolean> {
    const { api, journal, gate, logger } = this.use;
    const { signal } = run.abort;
    const step = STEPS[name];
    try {
      throwIfAborted(signal);
      await step.run({ ...this.use, posts: this.posts, parcel }, clipId, signal);
      return true;
    } catch (thrown) {
      if (signal.aborted || isStop(thrown)) {
        if (name === "upload")
          await journal.update(clipId, stopped(journal.of(clipId), run.intent, gate.blockedReason()));
        if (name !== "upload" || !signal.aborted) run.rest = this.restAfter(1);
        return false;
      }
      const entry = journal.of(clipId);
      const error = failureOf(thrown, api.lastRequestId);
      const patch = step.failed(entry, error);
      const away = error.verdict === "away" ? run.away + 1 : 0;
      run.rest = this.restAfter(step.tries({ ...entry, ...patch } as JournalEntry), away);
      logger.warn(step.failureEvent, {
        clip_id: clipId,
        code: error.code,
        kind: thrown instanceof UploadError ? thrown.kind : undefined,
        status: toDesktopApiError(thrown).status || undefined,
        terminal: !isPassing(error),
        // An upload's tries are counted when it begins.
        attempt: step.tries(entry) + Number(name !== "upload"),
        request_id: error.request_id,
        [name === "poster" ? "error" : "reason"]: describeError(thrown),
      });
      await journal.update(clipId, patch);
      return false;
    }
  }

  private restAfter(tries: number, away = 0): Rest {
    return { until: this.use.clock.now() + (away ? awayMs(away) : restMs(tries)), away };
  }

  private async queueLeftOutExport(parcel: Parcel): Promise<void> {
    const { journal, gate, clips, clock } = this.use;
    const clip = clips.getClip(parcel.clipId);
    const entry = journal.of(parcel.clipId);
    if (!clip || !isExportLeftOut(entry, clip, parcel)) return;
    const wish = { source: "export", includeMediaTracks: entry.media_tracks_included } as const;
    const facts = { clip, blockedReason: gate.blockedReason(), now: isoNow(clock) };
    await journal.update(clip.id, enqueued(entry, wish, facts));
  }
}
