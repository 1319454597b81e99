import { EventEmitter } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import type { CloudClipView } from "#contract/account/section.ts";
import { projectStateOf } from "#contract/projectState.ts";
import type { CloudClipProject, CloudClipRecord, PublicClip } from "#contract/service/clips.ts";
import { isoNow, silentLogger, systemClock, systemSleep } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { receiptOf, receiptOfGone } from "#model/receipts.ts";
import { hasStaleProject, withPost } from "../sources/receipt.ts";
import { cameraRefusal } from "../sources/uploadSource.ts";
import { checksumOfFile } from "../storage/checksums.ts";
import type { Collaborators } from "./collaborators.ts";
import { type EntryPatch, heldVideo, isRunning, type JournalEntry } from "./entry.ts";
import { NO_WISH, OUT_OF_QUEUE, TO_BE_DELETED } from "./entryPatches.ts";
import type { CloudSyncJournal } from "./journal.ts";
import {
  afterExport,
  awaiting,
  calledOff,
  endedUnasked,
  enqueued,
  failureOf,
  gated,
  isHeldVideoToBePosted,
  isInLine,
  isUnfinishedCopy,
  isWithdrawn,
  postEnded,
  postedAs,
  renderedInCloud,
  replacedVideo,
  triedAgain,
  type UploadWish,
  withdrawn,
} from "./queueRules.ts";
import { Reconciler } from "./reconciler.ts";
import { projectRevision } from "./revisions.ts";
import { snapshotOf } from "./snapshot.ts";
import { correctCloudSymbol } from "./steps/cloudRecord.ts";
import type { ExplicitSave } from "./steps/projectRules.ts";
import { savedProjectBaseline, saveProjectEdits } from "./steps/projectSave.ts";
import { viewOf } from "./view.ts";
import { Worker } from "./worker.ts";

const NOTING_MS = 1000;

type Defaulted = "clock" | "sleep" | "logger";
export type QueueOptions = Omit<Collaborators, Defaulted | "tell"> & Partial<Pick<Collaborators, Defaulted>>;

export interface QueueEvents {
  /** Every change that the page can see. */
  clip: [CloudClipView];
  "project-saved": [clipId: string];
  /** The service has answered a post, and the clip notes it. */
  posted: [clipId: string];
}

/**
 * The upload queue, as the rest of the core sees it. A wish is written to the journal, which is all that the worker
 * goes by.
 */
export class CloudClipSync extends EventEmitter<QueueEvents> {
  readonly journal: CloudSyncJournal;
  private readonly use: Collaborators;
  private readonly worker: Worker;
  private readonly reconciler: Reconciler;
  private wasSignedOut = false;
  private nextLook: NodeJS.Immediate | undefined;
  /** How often each kind of wish was taken back, by which one that still waits for the cloud's answer learns of it. */
  private readonly takenBack = new Map<string, number>();
  /** The wishes to upload that are not in the journal yet. */
  private readonly unnoted = new Set<Promise<unknown>>();

  constructor(options: QueueOptions) {
    super();
    this.journal = options.journal;
    const tell = { projectSaved: (clipId: string) => void this.emit("project-saved", clipId) };
    this.use = { clock: systemClock, sleep: systemSleep, logger: silentLogger, tell, ...options };
    this.worker = new Worker(this.use);
    this.reconciler = new Reconciler(this.use, this.worker);
    this.journal.on("view", (view) => this.emit("clip", view));
    const change = (clipId: string, fields: (clip: ClipRecord) => Partial<ClipRecord> | undefined) =>
      void this.use.clips.changeClip(clipId, fields).catch(() => {});
    this.journal.on("post", (clipId) => void this.notePost(clipId).catch(() => {}));
    this.journal.on("gone", (clipId) => change(clipId, (clip) => receiptOfGone(clip, this.use.accountId)));
  }

  view(clipId: string): CloudClipView {
    return viewOf(this.journal.of(clipId));
  }

  views(): CloudClipView[] {
    return this.journal.all().map(viewOf);
  }

  /** Whether the clip may be uploaded unasked. One that the trader took out of the cloud waits until it is chosen again. */
  takesUnasked(clipId: string, takesNewClips: boolean): boolean {
    const entry = this.journal.get(clipId);
    return entry ? this.isWanted(clipId) && !isWithdrawn(entry) : takesNewClips;
  }

  /** Whether the cloud has a video of the clip, be it one that is being replaced. */
  hasVideo(clipId: string): boolean {
    const { synced_at, source_uploaded } = this.journal.of(clipId).cloud;
    return synced_at !== null || source_uploaded;
  }

  /** Rejects when the clip's exported file is gone, and the clip has to be exported anew. */
  async findExport(clipId: string): Promise<void> {
    const clip = this.use.clips.getClip(clipId);
    if (clip && !clip.cloudSource)
      await this.use.sources.source(clip, { source: "export", includeMediaTracks: true });
  }

  /**
   * Notes that the export which begins now is to be uploaded, or also posted. From here on, whatever takes back an upload
   * or a post takes back this wish.
   */
  async awaitExport(clipId: string, renderRevision: string, isToBePosted: boolean): Promise<void> {
    const entry = await this.entryOf(clipId);
    const written = this.journal.update(
      clipId,
      awaiting(entry, renderRevision, isToBePosted, this.use.api.serviceTime),
    );
    if (isToBePosted) void this.worker.posts.learn(clipId);
    await written;
  }

  /** The clips whose export is awaited, with its render revision. */
  async awaitedExports(): Promise<[clipId: string, renderRevision: string][]> {
    await this.journal.load();
    return this.journal
      .all()
      .flatMap(({ clip_id, awaited_export }) => (awaited_export ? [[clip_id, awaited_export]] : []));
  }

  /** The export will not come, or a newer one has come before it. */
  async giveUpExport(clipId: string, renderRevision: string | undefined): Promise<void> {
    const entry = await this.entryOf(clipId);
    if (entry.awaited_export && entry.awaited_export === renderRevision) await this.end(entry, NO_WISH);
  }

  async enqueue(clipId: string, wish: UploadWish = {}): Promise<CloudClipView> {
    const noted = this.note(clipId, wish);
    this.unnoted.add(noted);
    const { done } = await noted.finally(() => this.unnoted.delete(noted));
    await done;
    return this.view(clipId);
  }

  /** Leaves out the clips that another computer has given to the cloud library, where their videos may be finished. */
  async withoutOthers<Clip extends { id: string }>(clips: Clip[]): Promise<Clip[]> {
    const [library] = await Promise.all([this.reconciler.readLibrary(), this.journal.load()]);
    return clips.filter(({ id }) => !library.has(id) || this.journal.of(id).cloud.cloud_created);
  }

  /** Answers once the wish is in the journal, or has ended. What may take longer follows as `done`. */
  private async note(clipId: string, wish: UploadWish): Promise<{ done?: Promise<unknown> }> {
    const { accountId, api, journal, gate, clips, clock } = this.use;
    if (wish.projectSnapshot && wish.projectSnapshot.id !== clipId)
      throw new Error("The saved project does not match this clip.");
    const copyIsWished = this.standing("everything", `copy of ${clipId}`);
    const postIsWished = this.standing("every post", `post of ${clipId}`);
    const before = await this.entryOf(clipId);
    if (before.state === "synced" || before.error?.code === "not_found") await this.compareWithCloud();
    // What nobody has chosen gives way to what was said elsewhere.
    const isUnwanted = wish.unasked && journal.get(clipId) && !this.isWanted(clipId);
    if (!copyIsWished() || isUnwanted) return {};
    const postWhenSynced = wish.postWhenSynced && postIsWished();
    // An edit that was saved while the clip was exported is not replaced by the older one that the export shows.
    const snapshotNow = () => {
      const clip = wish.projectSnapshot && clips.getClip(clipId);
      const exported =
        clip && projectStateOf(clip, accountId).state === "synced" ? clip : wish.projectSnapshot;
      return exported && snapshotOf(exported);
    };
    const { awaited_export, post } = before;
    const isAwaitedPost = post !== null && awaited_export !== null && awaited_export === wish.renderRevision;
    // An upload under way would go on with its earlier file, and the post would wait for that one, or even show it. Another
    // upload may have begun by itself while the cloud was asked.
    const mayRestart = postWhenSynced || isAwaitedPost || !isRunning(before);
    if (mayRestart && wish.source && wish.source !== journal.of(clipId).source)
      // The next run may begin before this one's end is heard of here, and must not send the earlier file again.
      await this.worker.restart(
        clipId,
        wish.source === "export" ? { source: "export", project_snapshot: snapshotNow() } : undefined,
      );

    // While signed out nobody knows the consent; the upload looks at it when it begins.
    const isAway = gate.blockedReason() === "not_signed_in" && wish.includeMediaTracks === true;
    const includeMediaTracks = isAway || (gate.mediaTracksConsented() && wish.includeMediaTracks !== false);
    const clip = clips.getClip(clipId);
    const facts = {
      clip,
      blockedReason: gate.blockedReason(),
      now: isoNow(clock),
      pressedAt: api.serviceTime,
    };
    const patch = enqueued(
      journal.of(clipId),
      { ...wish, postWhenSynced, includeMediaTracks, projectSnapshot: snapshotNow() },
      facts,
    );
    this.worker.hurry(clipId);
    const written = journal.update(clipId, patch);
    // Whoever posts a clip that has nothing to upload hears what came of it. An upload may take hours.
    const entry = journal.of(clipId);
    const isToBePosted = entry.state === "synced" && isHeldVideoToBePosted(entry);
    return { done: Promise.all([written, isToBePosted && this.worker.now(clipId)]) };
  }

  /**
   * A cloud render has put the clip's export into the cloud library, and saved its edit there as this revision. The
   * queue sends what is still missing.
   */
  async adoptRendered(exported: ClipRecord, revision: number | undefined): Promise<void> {
    const { accountId, journal, gate, clips } = this.use;
    const video = await checksumOfFile(exported.exportPath ?? "").catch(() => undefined);
    if ((await this.entryOf(exported.id)).deletion) {
      // The deletion may have taken this computer's own export for that of another, and kept it.
      const cloud = { source_checksum: video?.sha256, project_revision: revision };
      await journal.update(exported.id, { ...TO_BE_DELETED, cloud });
      return this.worker.hurry(exported.id);
    }
    const reason = gate.blockedReason();
    // The trader took the clip out of the cloud, or ended the sync, while it was rendered there. Another computer's copy
    // stays.
    if (!exported.cloudSource) {
      if (!this.takesUnasked(exported.id, gate.isNewClip(exported))) return this.deleteRendered(exported.id);
      const hasCamera = exported.webcamPath !== undefined && !gate.mediaTracksConsented();
      if (reason !== "not_signed_in" && (reason || hasCamera) && !this.hasVideo(exported.id)) {
        await this.deleteRendered(exported.id);
        // The chart alone may still go there.
        const isGone = !journal.of(exported.id).deletion;
        return void (isGone && !reason && (await this.enqueue(exported.id, { source: "raw" })));
      }
    }
    await this.worker.restart(exported.id);
    const { cloudProject } = exported;
    const latest = clips.getClip(exported.id);
    // The render has stored its older edit over one that was saved meanwhile, which is therefore saved again: the clip's, or
    // the one before it.
    const isSavedNow = latest && projectStateOf({ ...latest, cloudProject }, accountId).state === "synced";
    const saved = isSavedNow ? snapshotOf(latest) : journal.of(exported.id).project_snapshot;
    const isOlder = (saved?.userEdit?.updatedAt ?? "") < (exported.userEdit?.updatedAt ?? "");
    await journal.update(exported.id, {
      ...renderedInCloud(exported, revision, gate.mediaTracksConsented(), video?.sha256),
      ...afterExport(journal.of(exported.id), exported, exported.renderRevision),
      project_snapshot: isOlder ? null : saved,
      bytes_sent: video?.bytes,
      bytes_total: video?.bytes,
    });
    await this.enqueue(exported.id, { source: "export" });
  }

  /**
   * Deletes what a cloud render has put into the cloud library for a clip that was deleted here meanwhile. A copy that
   * was there before stays, unless it is to be deleted as well: that must not take the render for another computer's.
   */
  async forgetRendered(clipId: string): Promise<void> {
    const { deletion } = await this.entryOf(clipId);
    if (deletion || !this.hasVideo(clipId)) await this.deleteRendered(clipId);
  }

  /** The upload session stays, so the transfer can go on where it stopped. */
  async pause(clipId: string): Promise<CloudClipView> {
    const entry = await this.entryOf(clipId);
    if (isInLine(entry) || isRunning(entry)) await this.worker.stop(clipId, { state: "paused", error: null });
    return this.view(clipId);
  }

  async resume(clipId: string): Promise<CloudClipView> {
    return (await this.entryOf(clipId)).state === "paused" ? this.retry(clipId) : this.view(clipId);
  }

  async retry(clipId: string): Promise<CloudClipView> {
    const { state, error, source, media_tracks_included, deletion } = await this.entryOf(clipId);
    if (state !== "error" && state !== "blocked" && state !== "paused") return this.view(clipId);
    if (deletion) return this.requestDeletion(clipId);
    // The refusal told the trader to widen the consent and try again.
    const includeMediaTracks = media_tracks_included || error?.remedy === "camera consent";
    return this.enqueue(clipId, { includeMediaTracks, source: source ?? undefined });
  }

  /** Gives up the clip's upload. What has arrived of it expires at the service; a whole video is deleted there. */
  async removeFromQueue(clipId: string, clip = this.use.clips.getListedClip(clipId)): Promise<CloudClipView> {
    this.takeBack(`copy of ${clipId}`);
    const entry = await this.entryOf(clipId);
    const leaving = entry.state !== "synced" && this.isWanted(clipId);
    if (leaving && isUnfinishedCopy(entry, () => clip)) return this.requestDeletion(clipId);
    await this.worker.stop(clipId, {
      ...(leaving && OUT_OF_QUEUE),
      ...NO_WISH,
      ...calledOff(this.journal.of(clipId), this.use.api.serviceTime),
    });
    return this.view(clipId);
  }

  /** Gives up the clip's upload, too. Answers once the deletion has been tried. The local clip stays. */
  async deleteCloudCopy(clipId: string): Promise<CloudClipView> {
    const { cloud } = await this.entryOf(clipId);
    // The first request of an upload may have made the copy already.
    const mayHaveCopy = cloud.cloud_created || this.worker.isWorkingOn(clipId);
    return mayHaveCopy ? this.requestDeletion(clipId) : this.removeFromQueue(clipId);
  }

  /** To be called whenever the sign-in or the consent may have changed. */
  async refreshGate(): Promise<void> {
    const { journal, gate } = this.use;
    await journal.load();
    const reason = gate.blockedReason();
    if (reason) this.reconciler.reset();
    if (reason && reason !== "not_signed_in") this.takeBack("every post");
    // What is to leave the cloud has waited for its account alone.
    if (this.wasSignedOut && reason !== "not_signed_in")
      for (const { clip_id, take_down, deletion } of journal.all())
        if (take_down || deletion) this.worker.hurry(clip_id);
    this.wasSignedOut = reason === "not_signed_in";
    this.worker.obeyGate();
    await this.endUnasked();
    await this.compareWithCloud();
    await this.changeAll((entry) => gated(entry, gate.blockedReason()) ?? this.withoutCamera(entry));
    this.worker.look();
  }

  /**
   * To be called for every clip that changes: only those are compared with their cloud copies, not all the thousands.
   */
  noteChange(clipId: string): void {
    this.worker.changes.note(clipId);
    this.reconciler.noteChange(clipId);
    const clip = this.use.clips.getListedClip(clipId);
    if (!clip || !hasStaleProject(clip, this.use.accountId)) return;
    // What was removed from a layout must not be drawn on another computer. All its clips change together.
    this.nextLook ??= setImmediate(() => {
      this.nextLook = undefined;
      this.worker.look();
    });
  }

  /** The clip has taken over this version of its project. A layout that was deleted here stays there. */
  async noteTaken(clipId: string, revision: number): Promise<void> {
    const { state, media_tracks_included } = await this.entryOf(clipId);
    const clip = this.use.clips.getClip(clipId);
    if (state !== "synced" || !clip) return;
    const project_fingerprint = projectRevision(clip, media_tracks_included);
    await this.journal.update(clipId, { cloud: { project_fingerprint, project_revision: revision } });
  }

  /** The trader has ended the consent: nothing that was asked for under it happens any more, also under the next one. */
  async withdraw(): Promise<void> {
    this.takeBack("everything");
    await this.journal.load();
    this.worker.obeyGate();
    await this.changeAll((entry) => withdrawn(entry, () => this.use.clips.getListedClip(entry.clip_id)));
  }

  /**
   * To be called when an account that was locked, or not yet set up, can be used: uploads that were given up get one
   * more try.
   */
  async tryAgain(): Promise<void> {
    await this.journal.load();
    await this.changeAll(triedAgain);
  }

  /** Never fails, so the views can be answered without a connection too. */
  async reconcile(): Promise<void> {
    await this.journal.load();
    await this.compareWithCloud();
    this.worker.look();
  }

  /**
   * To be called before the cloud's clips are listed. The answered function takes each listed record, and corrects
   * whether the clip is public, and whose video that is.
   */
  beforeListing(): (record: CloudClipRecord) => void {
    const { journal, siteOrigin } = this.use;
    const entries = new Map(journal.all().map((entry) => [entry.clip_id, entry]));
    return (record) => {
      const entry = entries.get(record.id);
      // An entry that has changed since is newer than the list.
      if (!entry || journal.get(record.id) !== entry) return;
      const video = this.worker.isWorkingOn(record.id) ? null : replacedVideo(entry, record);
      for (const patch of [postedAs(entry, record, siteOrigin), video])
        if (patch) journal.update(record.id, patch).catch(() => {});
    };
  }

  /** The service has said that it no longer has the clip, which is not uploaded again by itself. */
  noteGone(clipId: string): Promise<void> {
    return this.reconciler.noteGone(clipId);
  }

  async post(clipId: string): Promise<{ clip: PublicClip; view: CloudClipView }> {
    await this.journal.load();
    const clip = await this.worker.posts.post(clipId).finally(() => this.worker.look());
    return { clip, view: this.view(clipId) };
  }

  /** Withdraws a post that is not known to be made yet. An earlier one stays, and so does the upload. */
  async callOffPost(clipId: string): Promise<CloudClipView> {
    this.takeBack(`post of ${clipId}`);
    const entry = await this.entryOf(clipId);
    await this.journal.update(clipId, calledOff(entry, this.use.api.serviceTime));
    this.worker.hurry(clipId);
    return this.view(clipId);
  }

  /** `id` is a clip's id or its post's. What fails is tried again until it is done. */
  async unpost(id: string): Promise<CloudClipView> {
    const { journal } = this.use;
    await journal.load();
    const entry = journal.get(id) ?? journal.all().find(({ posted }) => posted?.public_id === id);
    const clipId = entry?.clip_id ?? id;
    this.takeBack(`post of ${clipId}`);
    this.worker.posts.press(clipId);
    // The entry is for trying again later, so a failure is told only once it is on disk. If it cannot be written, the
    // post may still be taken down right now.
    const written = journal.update(clipId, postEnded(this.use.api.serviceTime)).catch(() => {});
    const takenDown = this.worker.posts.takeDown(clipId).catch((error) => {
      // The next try must not wait for the clip's upload, which may take hours.
      void this.worker.restart(clipId);
      throw error;
    });
    await takenDown.finally(() => written);
    if (!entry) await journal.remove(clipId).catch(() => {});
    return this.view(clipId);
  }

  /** Tries once more, without waiting for its turn, what was asked to be taken down. Never fails. */
  async takeDownPosts(): Promise<void> {
    const waiting = this.journal.all().filter(({ take_down }) => take_down);
    await Promise.allSettled(waiting.map(({ clip_id }) => this.worker.posts.takeDown(clip_id)));
  }

  /** Replaces the recipe of the clip's cloud project; a `ProjectConflict` names the revision that is in the way. */
  async saveProjectEdits(clipId: string, save: ExplicitSave): Promise<CloudClipProject> {
    const isWanted = this.standing("everything", `copy of ${clipId}`);
    await this.journal.load();
    const isUploading = this.worker.isWorkingOn(clipId);
    const project = await saveProjectEdits(this.use, clipId, { ...save, isWanted }, isUploading);
    this.emit("project-saved", clipId);
    return project;
  }

  savedProjectBaseline(clip: ClipRecord) {
    return savedProjectBaseline(this.journal.of(clip.id), clip);
  }

  /** Carries a symbol that was corrected by hand to the cloud copy, if there is one. */
  async correctSymbol(clip: ClipRecord): Promise<"updated" | "not-synced"> {
    const { cloud, error } = await this.entryOf(clip.id);
    // The refusal told the trader to change it.
    if (error?.remedy === "ticker") await this.retry(clip.id);
    // A clip whose folder was copied here, or came back, has been uploaded by another computer.
    const isInCloud =
      cloud.cloud_created || clip.cloudSource || receiptOf(clip, this.use.accountId)?.revision;
    if (!isInCloud) return "not-synced";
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
    // The service may check an upload for minutes. A wish that waits for that has told the journal of its file already.
    await Promise.race([Promise.allSettled(this.unnoted), pause(NOTING_MS, undefined, { ref: false })]);
    await this.journal.close();
  }

  private async notePost(clipId: string): Promise<void> {
    const { clips, accountId } = this.use;
    const entry = this.journal.of(clipId);
    // Another computer may have posted the video that has taken its place in the cloud.
    const posted = entry.posted?.posted_video === heldVideo(entry) ? entry.posted : null;
    await clips.changeClip(clipId, (clip) => withPost(clip, posted, accountId));
    await this.worker.ended(clipId);
    if (posted) this.emit("posted", clipId);
  }

  private takeBack(what: string): void {
    this.takenBack.set(what, (this.takenBack.get(what) ?? 0) + 1);
  }

  /** The answered function tells whether none of it has been taken back since. */
  private standing(...wishes: string[]): () => boolean {
    const count = () => wishes.map((what) => this.takenBack.get(what)).join();
    const before = count();
    return () => count() === before;
  }

  /** Whether the trader has given the clip to the cloud library, and not taken it back. */
  private isWanted(clipId: string): boolean {
    const { state, deletion, awaited_export } = this.journal.of(clipId);
    return awaited_export !== null || (state !== "local_only" && !deletion);
  }

  private async deleteRendered(clipId: string): Promise<void> {
    await this.journal.update(clipId, { cloud: { cloud_created: true } });
    await this.requestDeletion(clipId);
  }

  private async entryOf(clipId: string) {
    await this.journal.load();
    return this.journal.of(clipId);
  }

  /** A post that is on its way shows a camera whose consent has ended. One that still waits is refused, and says so. */
  private withoutCamera(entry: JournalEntry): EntryPatch | null {
    const { clip_id, post_asked, post } = entry;
    // While signed out nobody knows the consent.
    if (post_asked === null || this.use.gate.blockedReason()) return null;
    const video = post?.video ?? heldVideo(entry);
    if (!this.worker.posts.lacksConsent(clip_id, video)) return null;
    return { post: null, error: failureOf(cameraRefusal(), null) };
  }

  private async compareWithCloud(): Promise<void> {
    if (!this.use.gate.blockedReason()) await this.reconciler.run();
  }

  private async endUnasked(): Promise<void> {
    const { journal, gate, clips } = this.use;
    if (gate.blockedReason() || gate.autoUploadEnabled()) return;
    const ended = journal.all().map((entry) => {
      const patch = endedUnasked(entry, () => clips.getListedClip(entry.clip_id));
      return patch && this.worker.stop(entry.clip_id, patch);
    });
    await Promise.all(ended);
  }

  private async changeAll(change: (entry: JournalEntry) => EntryPatch | null): Promise<void> {
    const { journal } = this.use;
    const changes = journal.all().map((entry) => {
      const patch = change(entry);
      if (patch) this.worker.hurry(entry.clip_id);
      if (patch?.state === "synced") this.noteChange(entry.clip_id);
      const isCalledOff = patch?.post === null;
      return (
        patch && this.end(entry, { ...patch, ...(isCalledOff && calledOff(entry, this.use.api.serviceTime)) })
      );
    });
    await Promise.all(changes);
  }

  /** An entry that only held a wish goes with it: it would read as if the clip had been taken out of the cloud. */
  private end(entry: JournalEntry, patch: EntryPatch): Promise<void> {
    const { clip_id, state, awaited_export, cloud, posted, take_down } = entry;
    const heldOnlyWish =
      state === "local_only" && awaited_export && !cloud.cloud_created && !posted && !take_down;
    return heldOnlyWish ? this.journal.remove(clip_id) : this.journal.update(clip_id, patch);
  }

  private async requestDeletion(clipId: string): Promise<CloudClipView> {
    this.takeBack(`copy of ${clipId}`);
    this.worker.posts.press(clipId);
    const { posted, post_asked } = this.journal.of(clipId);
    const written = this.worker.stop(clipId, {
      ...TO_BE_DELETED,
      queued_at: isoNow(this.use.clock),
      post_seen_at: this.use.api.serviceTime,
      // Also if another upload takes the place of the deletion.
      take_down: posted !== null || post_asked !== null ? { attempts: 0 } : undefined,
    });
    await Promise.all([written, this.worker.now(clipId)]);
    return this.view(clipId);
  }
}
