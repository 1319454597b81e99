import { isPassing, toDesktopApiError } from "#core/account/index.ts";
import { describeError, exponentialBackoff, isoNow } from "#core/common/index.ts";
import { clamp } from "#model/clamp.ts";
import { isOfThisComputer, isStop, throwIfAborted, UploadError } from "../storage/uploadError.ts";
import { ChangedClips } from "./changedClips.ts";
import type { Collaborators } from "./collaborators.ts";
import { type EntryPatch, isRunning, type JournalEntry } from "./entry.ts";
import { type Parcel, packed } from "./parcel.ts";
import {
  enqueued,
  failureOf,
  fileAfterExport,
  isExportLeftOut,
  isHeldVideoToBePosted,
  started,
} from "./queueRules.ts";
import { type Job, nextTurn } from "./schedule.ts";
import { Posts } from "./steps/posts.ts";
import { FOLLOW_UPS, isDue, STEPS, type StepName } from "./steps/table.ts";

const LONGEST_REST_MS = 30 * 60_000;
const restMs = exponentialBackoff(30_000, LONGEST_REST_MS);
const awayMs = exponentialBackoff(30_000, 5 * 60_000);
/** The wait of all uploads while the service is away. It is short at first, for one dropped connection is no outage. */
const outageMs = exponentialBackoff(2000, 5 * 60_000);
/** The timer is set for no longer than this, so that a clock that was set, or a computer that has slept, is noticed. */
const LONGEST_SLEEP_MS = 60_000;

/** A clip whose last job has failed waits until this time. */
interface Rest {
  until: number;
  /** How often in a row the service was away. */
  away: number;
}

/** A clip is being worked on, after the service was away for it so many times in a row. */
interface Run {
  abort: AbortController;
  /** How long the clip waits afterwards, if the job has failed. */
  rest?: Rest;
  /** The trader has asked for something since, which waits out no failure of this run. */
  isHurried?: boolean;
  away: number;
  /** As it was known when the run began. */
  outage: Rest;
  ended: Promise<void>;
}

/** Jobs that are worked through one after the other, beside those of the other lanes. */
interface Lane {
  jobs: readonly Job[];
  draining?: Promise<void> | undefined;
  timer?: NodeJS.Timeout;
}

/**
 * Works through the journal. It alone knows what is in flight and what waits out a failure; a restart forgets both.
 */
export class Worker {
  readonly posts: Posts;
  readonly changes: ChangedClips;
  /** The clips that are being worked on or wait out a failure, by id. */
  private readonly held = new Map<string, Run | Rest>();
  /** What leaves the cloud never waits for what goes there, nor a post for the uploads of other clips. */
  private readonly lanes: Lane[] = [
    { jobs: ["delete", "take-down"] },
    { jobs: ["upload"] },
    { jobs: ["follow-up"] },
  ];
  /** Once the service was away for two uploads in a row, the others need not try either. */
  private outage: Rest = { until: 0, away: 0 };
  private isDisposed = false;

  constructor(private readonly use: Collaborators) {
    this.posts = new Posts(use);
    this.changes = new ChangedClips(use);
    use.journal.on("change", () => this.look());
  }

  /** Does all that is due, and sets the time of the next look. */
  look(): void {
    if (this.isDisposed) return;
    for (const lane of this.lanes)
      lane.draining ??= this.drain(lane).finally(() => {
        lane.draining = undefined;
        const next = this.next(lane.jobs);
        if (!next || this.isDisposed) return;
        const waitMs = clamp(next.at - this.use.clock.now(), 0, LONGEST_SLEEP_MS);
        clearTimeout(lane.timer);
        lane.timer = setTimeout(() => this.look(), waitMs).unref();
      });
  }

  /** What the trader asks for never waits out an earlier failure. */
  hurry(clipId: string): void {
    const run = this.runOf(clipId);
    if (run) run.isHurried = true;
    else this.held.delete(clipId);
    this.outage = { ...this.outage, until: 0 };
    this.look();
  }

  /**
   * Does at once what the clip owes, beside the lanes, since a post or a deletion does not wait for those of other
   * clips.
   */
  async now(clipId: string): Promise<void> {
    this.hurry(clipId);
    await this.runOf(clipId)?.ended;
    // A lane may have begun the job meanwhile.
    const taken = this.runOf(clipId);
    const next = taken ? null : this.next(["delete", "take-down", "follow-up"], clipId);
    await (next ? this.begin(clipId, next.job) : taken?.ended);
  }

  async idle(): Promise<void> {
    while (this.lanes.some(({ draining }) => draining))
      await Promise.all(this.lanes.map(({ draining }) => draining));
  }

  isWorkingOn(clipId: string): boolean {
    return this.runOf(clipId) !== undefined;
  }

  async ended(clipId: string): Promise<void> {
    await this.runOf(clipId)?.ended;
  }

  /**
   * Ends the work on the clip, if any. The changes that take its place are written down at once, without waiting for
   * the service, which may take minutes to answer; a run that is stopped no longer changes the clip's state.
   */
  async stop(clipId: string, instead: EntryPatch): Promise<void> {
    this.runOf(clipId)?.abort.abort();
    if (this.use.journal.get(clipId)) await this.use.journal.update(clipId, instead);
  }

  /** Puts the clip's upload, if it is under way, back in line; resolves when it has ended. */
  async restart(clipId: string, choice: EntryPatch = {}): Promise<void> {
    if (!isRunning(this.use.journal.of(clipId))) return;
    // What a full disk does not take now is written with the next change.
    const stopped = this.stop(clipId, { state: "queued", ...choice }).catch(() => {});
    await Promise.all([stopped, this.runOf(clipId)?.ended]);
  }

  /** Stops what the consent no longer covers. */
  obeyGate(): void {
    const { gate, journal } = this.use;
    for (const clipId of this.held.keys()) {
      if (gate.blockedReason()) this.runOf(clipId)?.abort.abort();
      else if (journal.of(clipId).media_tracks_included && !gate.mediaTracksConsented())
        void this.restart(clipId);
    }
  }

  dispose(): void {
    this.isDisposed = true;
    for (const { timer } of this.lanes) clearTimeout(timer);
    for (const clipId of this.held.keys()) this.runOf(clipId)?.abort.abort();
  }

  private runOf(clipId: string): Run | undefined {
    const held = this.held.get(clipId);
    return held && "ended" in held ? held : undefined;
  }

  private async drain({ jobs }: Lane): Promise<void> {
    for (;;) {
      // Waits at least a moment, so that `now` can begin its clip's job, and hear what came of it.
      await (jobs.includes("upload") ? this.changes.compare() : undefined);
      const next = this.next(jobs);
      if (!next || next.at > this.use.clock.now() || this.isDisposed) return;
      await this.begin(next.clipId, next.job);
    }
  }

  /** The next of these jobs, now or later: of this clip, or of all. */
  private next(jobs: readonly Job[], clipId?: string) {
    const { journal, gate, clips, clock } = this.use;
    const now = clock.now();
    const entries = clipId === undefined ? journal.all() : [journal.of(clipId)];
    /** While a video is being posted, no other may take its place in the cloud. */
    const isHeldBack = (id: string) => jobs.includes("upload") && this.posts.isPublishing(id);
    const isFree = (id: string) => !this.runOf(id) && !isHeldBack(id);
    const facts = {
      blockedReason: gate.blockedReason(),
      owesProject: this.changes.owesProject,
      isMissing: (id: string) => clips.isClipMissing(id),
    };
    const end = (rest: Rest | undefined) => {
      const until = rest?.until ?? 0;
      // A clock that was set back is no reason to wait for hours.
      return until > now + LONGEST_REST_MS ? 0 : until;
    };
    const from = (id: string) => {
      const rested = end(this.held.get(id) as Rest | undefined);
      return jobs.includes("upload") ? Math.max(rested, this.posts.openUntil(id, "chosen")) : rested;
    };
    // Whoever has waited longest goes first, so that a clip that always breaks the connection holds up no other.
    const next = nextTurn(
      entries.filter(({ clip_id }) => isFree(clip_id)),
      jobs,
      facts,
      from,
    );
    return next && { ...next, at: next.job === "upload" ? Math.max(next.at, end(this.outage)) : next.at };
  }

  private begin(clipId: string, job: Job): Promise<void> {
    const { away } = (this.held.get(clipId) as Rest | undefined) ?? { away: 0 };
    const { outage } = this;
    const run: Run = { abort: new AbortController(), away, outage, ended: Promise.resolve() };
    this.held.set(clipId, run);
    run.ended = this.work(job, clipId, run)
      .catch((error) => {
        this.use.logger.error("cloud_sync_drain_failed", { error: describeError(error) });
        run.rest ??= this.restAfter(1);
      })
      .finally(() => {
        if (run.rest && !run.isHurried) this.held.set(clipId, run.rest);
        else this.held.delete(clipId);
        this.look();
      });
    return run.ended;
  }

  private async work(job: Job, clipId: string, run: Run): Promise<void> {
    const { journal, gate, clips } = this.use;
    if (job === "delete" || job === "take-down") return void (await this.attempt(job, clipId, run));
    const clip = clips.getClip(clipId);
    if (job === "upload") {
      const blocked_reason = gate.blockedReason();
      if (blocked_reason) return journal.update(clipId, { state: "blocked", blocked_reason });
      if (!clip) return journal.remove(clipId);
      this.changes.settled(clipId);
      // If the journal cannot be written, the first step fails for it and says so.
      journal.update(clipId, started(journal.of(clipId), clip, gate.mediaTracksConsented())).catch(() => {});
    }
    // What the trader asks for from now on is for the next run.
    const entry = journal.of(clipId);
    const mediaTracks = entry.media_tracks_included && gate.mediaTracksConsented();
    const parcel = clip && packed(this.use, clip, entry, mediaTracks);
    if (job === "upload" && !(await this.attempt("upload", clipId, run, parcel))) return;
    for (const step of FOLLOW_UPS) {
      // An export that finished meanwhile follows after the post of this one.
      if (parcel && !isHeldVideoToBePosted(journal.of(clipId))) await this.queueLeftOutExport(parcel);
      if (isDue(step, journal.of(clipId), gate.blockedReason()))
        await this.attempt(step, clipId, run, parcel);
    }
    if (parcel) await this.queueLeftOutExport(parcel);
  }

  /** The one place that decides what follows a failure. */
  private async attempt(name: StepName, clipId: string, run: Run, parcel?: Parcel): Promise<boolean> {
    const { api, journal, logger } = this.use;
    const { signal } = run.abort;
    const step = STEPS[name];
    try {
      throwIfAborted(signal);
      await step.run({ ...this.use, posts: this.posts, parcel }, clipId, signal);
      if (name === "upload") this.outage = { until: 0, away: 0 };
      // An earlier post may still be made, and is to be taken down after that.
      if (name === "take-down" && journal.of(clipId).take_down)
        run.rest = { until: this.posts.openUntil(clipId, "made"), away: 0 };
      // The step has given the clip's record a new version.
      if (journal.of(clipId).post_asked) await journal.update(clipId, { post_asked: "" });
      return true;
    } catch (thrown) {
      if (signal.aborted || isStop(thrown)) {
        if (name !== "upload" || !signal.aborted) run.rest = this.restAfter(1);
        if (isRunning(journal.of(clipId))) await journal.update(clipId, { state: "queued" });
        return false;
      }
      const entry = journal.of(clipId);
      const error = failureOf(thrown, api.lastRequestId);
      const patch = step.failed(entry, error);
      const away = error.verdict === "away" ? run.away + 1 : 0;
      run.rest = this.restAfter(step.tries({ ...entry, ...patch } as JournalEntry), away);
      if (name === "upload" && this.outage === run.outage && !isOfThisComputer(thrown))
        this.outage = this.outageAfter(error.verdict === "away" ? run.outage.away + 1 : 0);
      logger.warn(step.failureEvent, {
        clip_id: clipId,
        code: error.code,
        kind: thrown instanceof UploadError ? thrown.kind : undefined,
        status: toDesktopApiError(thrown).status || undefined,
        terminal: !isPassing(error),
        attempt: step.tries(entry) + 1,
        request_id: error.request_id,
        [name === "poster" ? "error" : "reason"]: describeError(thrown),
      });
      await journal.update(clipId, patch);
      return false;
    }
  }

  private outageAfter(away: number): Rest {
    return { until: away > 1 ? this.use.clock.now() + outageMs(away - 1) : 0, away };
  }

  private restAfter(tries: number, away = 0): Rest {
    return { until: this.use.clock.now() + (away ? awayMs(away) : restMs(tries)), away };
  }

  private async queueLeftOutExport(parcel: Parcel): Promise<void> {
    const { api, journal, gate, clips, clock } = this.use;
    const clip = clips.getClip(parcel.clipId);
    const entry = journal.of(parcel.clipId);
    if (!clip || !isExportLeftOut(entry, clip, parcel)) return;
    const includeMediaTracks = entry.media_tracks_included;
    const source = entry.source === "export" ? "export" : fileAfterExport(clip, includeMediaTracks);
    const facts = {
      clip,
      blockedReason: gate.blockedReason(),
      now: isoNow(clock),
      pressedAt: api.serviceTime,
    };
    await journal.update(clip.id, enqueued(entry, { source, includeMediaTracks, unasked: true }, facts));
  }
}
