import { EventEmitter } from "node:events";
import type { CloudClipView, CloudSyncSummary } from "#contract/account/section.ts";
import type { CloudClipProject, PublicClip } from "#contract/service/clips.ts";
import { isoNow, silentLogger, systemClock, systemSleep } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { CAMERA_NOT_CONSENTED } from "../sources/uploadSource.ts";
import type { Collaborators } from "./collaborators.ts";
import { OUT_OF_QUEUE, viewOf } from "./entry.ts";
import { enqueued, gated, isInLine, renderedInCloud, type UploadWish } from "./queueRules.ts";
import { Reconciler } from "./reconciler.ts";
import { correctCloudSymbol } from "./steps/cloudRecord.ts";
import { post, unpost } from "./steps/posts.ts";
import type { ExplicitSave } from "./steps/projectRules.ts";
import { savedProjectBaseline, saveProjectEdits } from "./steps/projectSave.ts";
import { Worker } from "./worker.ts";

type Defaulted = "clock" | "sleep" | "logger";

/**
 * What can be asked of the cloud library. A wish is written to the journal, which is all that the worker goes by;
 * "clip" tells of every change that the page can see.
 */
export class CloudClipSync extends EventEmitter<{
  clip: [CloudClipView];
  "project-saved": [clipId: string];
}> {
  private readonly use: Collaborators;
  private readonly worker: Worker;
  private readonly reconciler: Reconciler;

  constructor(options: Omit<Collaborators, Defaulted> & Partial<Pick<Collaborators, Defaulted>>) {
    super();
    this.use = { clock: systemClock, sleep: systemSleep, logger: silentLogger, ...options };
    this.worker = new Worker(this.use, (clipId) => this.emit("project-saved", clipId));
    this.reconciler = new Reconciler(this.use, this.worker);
    options.journal.on("view", (view) => this.emit("clip", view));
  }

  view(clipId: string): CloudClipView {
    return viewOf(this.use.journal.of(clipId));
  }

  views(): CloudClipView[] {
    return this.use.journal.all().map(viewOf);
  }

  summary(): CloudSyncSummary {
    return this.use.journal.summary();
  }

  /** Whether the trader has given the clip to the cloud library, and not taken it back. */
  isWanted(clipId: string): boolean {
    const { state, deletion_attempts } = this.use.journal.of(clipId);
    return state !== "local_only" && deletion_attempts === null;
  }

  async enqueue(clipId: string, wish: UploadWish = {}): Promise<CloudClipView> {
    const { journal, gate, clips, clock } = this.use;
    if (wish.projectSnapshot && wish.projectSnapshot.id !== clipId)
      throw new Error("The saved project does not match this clip.");
    const { state, error, source } = await this.entryOf(clipId);
    // A run keeps its file whatever is wished meanwhile, unless that would publish another file than the chosen one.
    if (wish.postWhenSynced && wish.source && wish.source !== source) await this.worker.stop(clipId, "pause");
    if (state === "synced" || error?.code === "not_found") await this.compareWithCloud();

    const includeMediaTracks = gate.mediaTracksConsented() && wish.includeMediaTracks !== false;
    const facts = { clip: clips.getClip(clipId), blockedReason: gate.blockedReason(), now: isoNow(clock) };
    const patch = enqueued(journal.of(clipId), { ...wish, includeMediaTracks }, facts);
    if (Object.keys(patch).length > 0) await journal.update(clipId, patch);
    if (patch.post_when_synced && journal.of(clipId).state === "synced") await this.worker.postNow(clipId);
    else this.worker.hurry(clipId);
    return this.view(clipId);
  }

  /** A cloud render has put the clip's export into the library, and its edit as this revision. The rest follows. */
  async adoptRendered(exported: ClipRecord, revision: number | undefined): Promise<void> {
    const { journal, gate } = this.use;
    if ((await this.entryOf(exported.id)).deletion_attempts !== null) return;
    await this.worker.stop(exported.id, "pause");
    await journal.update(exported.id, renderedInCloud(exported, revision, gate.mediaTracksConsented()));
    await this.enqueue(exported.id, { source: "export" });
  }

  /** The upload session stays, so the transfer can go on where it stopped. */
  async pause(clipId: string): Promise<CloudClipView> {
    await this.worker.stop(clipId, "pause");
    if (isInLine(await this.entryOf(clipId)))
      await this.use.journal.update(clipId, { state: "paused", error: null });
    return this.view(clipId);
  }

  async resume(clipId: string): Promise<CloudClipView> {
    return (await this.entryOf(clipId)).state === "paused" ? this.retry(clipId) : this.view(clipId);
  }

  async retry(clipId: string): Promise<CloudClipView> {
    const { state, error, source, media_tracks_included, deletion_attempts } = await this.entryOf(clipId);
    if (state !== "error" && state !== "blocked" && state !== "paused") return this.view(clipId);
    if (deletion_attempts !== null) return this.requestDeletion(clipId);
    // The refusal told the trader to widen the consent and try again.
    const includeMediaTracks = media_tracks_included || error?.message === CAMERA_NOT_CONSENTED;
    return this.enqueue(clipId, { includeMediaTracks, source: source ?? undefined });
  }

  /** Nothing is deleted; a partial upload expires at the service. */
  async removeFromQueue(clipId: string): Promise<CloudClipView> {
    await this.worker.stop(clipId, "remove");
    const { state } = await this.entryOf(clipId);
    if (state !== "synced" && state !== "local_only") await this.use.journal.update(clipId, OUT_OF_QUEUE);
    return this.view(clipId);
  }

  /** Answers once the deletion has been tried. The local clip stays. */
  async deleteCloudCopy(clipId: string): Promise<CloudClipView> {
    if (!(await this.entryOf(clipId)).cloud_created) return this.view(clipId);
    await this.worker.stop(clipId, "remove");
    return this.requestDeletion(clipId);
  }

  /** To be called whenever the sign-in or the consent may have changed. */
  async refreshGate(): Promise<void> {
    const { journal, gate, clock } = this.use;
    await journal.load();
    if (gate.blockedReason()) this.reconciler.reset();
    await this.worker.obeyGate();
    await this.compareWithCloud();
    const changes = journal.all().map((entry) => {
      const patch = gated(entry, gate.blockedReason(), isoNow(clock));
      if (patch) this.worker.forgetBackoff(entry.clip_id);
      return patch && journal.update(entry.clip_id, patch);
    });
    this.worker.kick();
    await Promise.all(changes);
  }

  /** Never fails, so the views can be answered without a connection too. */
  async reconcile(): Promise<void> {
    await this.use.journal.load();
    await this.compareWithCloud();
    if (!this.use.gate.blockedReason()) this.worker.kick();
  }

  async post(clipId: string): Promise<{ clip: PublicClip; view: CloudClipView }> {
    return { clip: await post(this.use, clipId), view: this.view(clipId) };
  }

  /** `id` is a clip's id or its post's. */
  async unpost(id: string): Promise<CloudClipView> {
    const { journal } = this.use;
    await journal.load();
    const entry = journal.get(id) ?? journal.all().find(({ public_id }) => public_id === id);
    const clipId = entry?.clip_id ?? id;
    await unpost(this.use, clipId);
    return this.view(clipId);
  }

  /** Replaces the recipe of the clip's cloud project; a `ProjectConflict` names the revision that is in the way. */
  async saveProjectEdits(clipId: string, save: ExplicitSave): Promise<CloudClipProject> {
    await this.use.journal.load();
    const project = await saveProjectEdits(this.use, clipId, save, this.worker.isWorkingOn(clipId));
    this.emit("project-saved", clipId);
    return project;
  }

  savedProjectBaseline(clip: ClipRecord) {
    return savedProjectBaseline(this.use.journal.of(clip.id), clip);
  }

  /** Carries a symbol that was corrected by hand to the cloud copy, if there is one. */
  async correctSymbol(clip: ClipRecord): Promise<"updated" | "not-synced"> {
    if (!(await this.entryOf(clip.id)).cloud_created && !clip.cloudSource) return "not-synced";
    await correctCloudSymbol(this.use, clip);
    this.worker.hurry(clip.id);
    return "updated";
  }

  idle(): Promise<void> {
    return this.worker.idle();
  }

  /** A transfer that is cut off here goes on at the next start. */
  async dispose(): Promise<void> {
    this.removeAllListeners();
    this.reconciler.reset();
    this.worker.dispose();
    await this.use.journal.settled();
  }

  private async entryOf(clipId: string) {
    await this.use.journal.load();
    return this.use.journal.of(clipId);
  }

  private async compareWithCloud(): Promise<void> {
    if (!this.use.gate.blockedReason()) await this.reconciler.run();
  }

  private async requestDeletion(clipId: string): Promise<CloudClipView> {
    const { journal, clock } = this.use;
    await journal.update(clipId, {
      state: "deletion_pending",
      deletion_attempts: 0,
      blocked_reason: null,
      error: null,
      queued_at: isoNow(clock),
    });
    this.worker.hurry(clipId);
    await this.worker.idle();
    return this.view(clipId);
  }
}
