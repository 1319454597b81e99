import { join } from "node:path";
import { z } from "zod";
import { cloudLacks } from "#contract/projectState.ts";
import type { ProjectObject } from "#contract/service/clips.ts";
import { DesktopApiError, isGone } from "#core/account/index.ts";
import { describeError, isFilledFile, withTimeLimit } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { receiptOf, receiptOfGone, withReceipt } from "#model/receipts.ts";
import { abortable } from "../project/failures.ts";
import { MAX_PROJECT_BYTES } from "../project/inputs.ts";
import { OPENING_DEADLINE_MS } from "../project/savedProject.ts";
import { revisionOf, standingTo } from "../sources/receipt.ts";
import { holdsFile, SHA256_ANY_CASE } from "../storage/verifiedDownload.ts";
import type { AccountClips, CloudClip } from "./accountClips.ts";
import { ensureClipThumbnail } from "./clipThumbnail.ts";
import {
  carriedFactsOf,
  factsLackedBy,
  fieldsOfSavedEdit,
  importLayout,
  OLDER_VERSION,
  type SavedEdit,
  settledEdit,
} from "./savedEdit.ts";

const PROGRESS_INTERVAL_MS = 200;
const PROBE_DEADLINE_MS = 30_000;
const OPENED_AS_IT_WAS =
  "The clip is shown as it was here last, without edits that other devices have saved since.";
const NOT_IN_CLOUD = "This clip's recording is no longer in your cloud library.";

const recordingSchema = z.object({
  bytes: z.int().min(1).max(MAX_PROJECT_BYTES),
  sha256: z.string().regex(SHA256_ANY_CASE),
});

type CloudSource = CloudClip["cloudSource"];

/**
 * Makes one cloud clip playable and editable: its recordings, verified, and its newest saved edit. Edits made on this
 * computer that the cloud lacks win, unless the latest was asked for, so the record is read anew before every decision.
 */
export class Hydration {
  constructor(
    private readonly owned: AccountClips,
    private readonly id: string,
    private readonly signal: AbortSignal,
    private readonly takeLatest: boolean,
  ) {}

  async run(): Promise<ClipRecord> {
    // The clip is open in the editor, which stays as it is until the other version is here.
    if (this.takeLatest) return this.hydrate();
    await this.mark({ downloadState: "downloading", downloadedBytes: 0 });
    try {
      return await this.hydrate();
    } catch (error) {
      if (!this.owned.isOwner || !this.owned.find(this.id)) throw error;
      const wasDeleted = isGone(error);
      const isAway = error instanceof DesktopApiError && error.isPassing;
      // Without a connection or a cloud copy the clip opens as it was here last.
      if ((isAway || wasDeleted) && (await this.hasRecordings().catch(() => false))) {
        const clip = this.current();
        if (isAway) this.tellUnchecked(error);
        return await this.mark(
          { downloadState: "ready", downloadedBytes: clip.cloudSource.totalBytes },
          wasDeleted && cloudLacks(clip, this.owned.accountId) === "nothing"
            ? receiptOfGone(clip, this.owned.accountId)
            : undefined,
        );
      }
      const failure = wasDeleted ? new Error(NOT_IN_CLOUD) : error;
      await this.mark({ downloadState: "failed", error: describeError(failure) });
      throw failure;
    }
  }

  /** Takes a newer edit, if there is one, into a clip that is on this computer. */
  async follow(): Promise<ClipRecord> {
    const saved = await settledEdit(this.owned, this.id, this.signal, OPENING_DEADLINE_MS);
    const isOlder = standingTo(saved, this.current(), this.owned.accountId) === "older";
    return isOlder ? this.hydrate() : this.current();
  }

  private async hydrate(): Promise<ClipRecord> {
    const { owned, id, signal } = this;
    const canWait = this.takeLatest || !(await isFilledFile(this.current().rawPath));
    const saved = await settledEdit(owned, id, signal, canWait ? undefined : OPENING_DEADLINE_MS);
    const { project } = saved;
    const standing = () => standingTo(saved, this.current(), owned.accountId, this.takeLatest);
    const isEdited = () => standing().startsWith("edited");
    if (standing() === "newer") throw new Error(OLDER_VERSION);
    if (standing() === "edited-before") return this.keepPendingVersion(project.revision);

    const { totalBytes, ...files } = await this.download(saved);
    const { durationSeconds, width, height } = await this.measure(files.rawPath, saved.clip);
    const shown = this.current();
    const stillPath = join(owned.directoryFor(id), `thumbnail-${project.source.sha256}.jpg`);
    const video = { rawPath: files.rawPath, durationSeconds };
    const still = await ensureClipThumbnail(shown, owned.use.renderer, video, stillPath);
    const layout = isEdited() ? undefined : await importLayout(owned, saved);

    signal.throwIfAborted();
    const latest = this.current();
    if (standing() === "newer") return this.hydrate();
    if (standing() === "edited-before") return this.keepPendingVersion(project.revision);
    const keepLocal = isEdited();
    const { openedAt, closedAt, segments, hasGaps } = saved.clip;
    return owned.change(id, {
      ...(keepLocal
        ? { ...factsLackedBy(latest, saved), ...this.pendingReceipt(latest) }
        : {
            openedAt,
            closedAt,
            segments,
            hasGaps,
            ...fieldsOfSavedEdit(owned, saved, layout, latest),
          }),
      ...files,
      ...carriedFactsOf(saved, latest),
      durationSeconds: saved.clip.durationSeconds,
      recordedSize: { width, height },
      thumbnailPath: latest.thumbnailPath === shown.thumbnailPath ? still : latest.thumbnailPath,
      cloudSource: {
        accountId: owned.accountId,
        remote: true,
        isAway: latest.cloudSource.isAway,
        downloadState: "ready",
        versionUpdate: false,
        downloadedBytes: totalBytes,
        totalBytes,
        projectRevision: keepLocal ? latest.cloudSource.projectRevision : project.revision,
        latestProjectRevision: project.revision,
        sourceSha256: project.source.sha256,
        cameraSha256: project.camera?.sha256,
        sourceJobId: project.source_job_id ?? undefined,
      },
    });
  }

  private async download(saved: SavedEdit) {
    const { owned, id, signal } = this;
    const { project, clip } = saved;
    const { source, camera } = project;
    if (clip.webcamPath && !camera)
      throw new Error("The cloud project is missing its editable camera recording.");
    if (![source, camera ?? source].every((recording) => recordingSchema.safeParse(recording).success))
      throw new Error("The editable cloud recording has invalid verification details.");
    if (source.object_kind !== "editable_source" || (camera && camera.object_kind !== "editable_camera"))
      throw new Error("The cloud project did not identify editable originals.");

    const totalBytes = source.bytes + (camera?.bytes ?? 0);
    const report = this.progressReporter(saved, totalBytes);
    const fetch = async (recording: ProjectObject, extension: string, bytesBefore: number) => {
      const path = join(owned.directoryFor(id), recording.sha256 + extension);
      await owned.download(id, recording, path, signal, (bytes) => report(bytesBefore + bytes));
      return path;
    };
    report(0);
    const rawPath = await fetch(source, ".mp4", 0);
    const cameraExtension = camera?.content_type === "video/webm" ? ".webm" : ".mp4";
    const webcamPath = camera ? await fetch(camera, cameraExtension, source.bytes) : undefined;
    return { rawPath, webcamPath, totalBytes };
  }

  /** Tells the page how far the download is, but stores none of it. */
  private progressReporter(saved: SavedEdit, totalBytes: number) {
    const { revision: latestProjectRevision } = saved.project;
    const before = this.current();
    const isOlder = standingTo(saved, before, this.owned.accountId) === "older";
    const versionUpdate = isOlder && before.cloudSource.projectRevision !== undefined;
    let reportedAt = 0;
    return (downloadedBytes: number) => {
      if (downloadedBytes < totalBytes && Date.now() - reportedAt < PROGRESS_INTERVAL_MS) return;
      reportedAt = Date.now();
      const clip = this.current();
      const progress = { latestProjectRevision, versionUpdate, totalBytes, downloadedBytes };
      this.owned.send({
        type: "clip-updated",
        payload: { ...clip, cloudSource: { ...clip.cloudSource, ...progress } },
      });
    };
  }

  private async measure(path: string, { userEdit, autoEdit, durationSeconds }: ClipRecord) {
    const probe = await withTimeLimit(
      abortable(this.owned.use.renderer.probe(path), this.signal),
      PROBE_DEADLINE_MS,
      "Recording verification was interrupted. Retry to reconnect.",
    );
    const required = (userEdit ?? autoEdit)?.sourceDurationSeconds ?? durationSeconds;
    const covers = probe.durationSeconds + Math.max(0.25, 0.02 * required) >= required;
    if (!(covers && probe.width > 0 && probe.height > 0))
      throw new Error("The downloaded recording does not cover the editable source timeline.");
    return probe;
  }

  /** Whether an earlier download is still here, whole. */
  private async hasRecordings(): Promise<boolean> {
    const { rawPath, webcamPath, cloudSource } = this.current();
    const isIntact = async (path?: string, sha256?: string) =>
      path !== undefined && sha256 !== undefined && holdsFile(path, { sha256 }, this.signal);
    return (
      (await isIntact(rawPath, cloudSource.sourceSha256)) &&
      (!webcamPath || (await isIntact(webcamPath, cloudSource.cameraSha256)))
    );
  }

  /**
   * The cloud's recordings were replaced after an edit was made here. That edit goes on with the recordings that it was
   * made for.
   */
  private async keepPendingVersion(latestProjectRevision: number): Promise<ClipRecord> {
    if (!(await this.hasRecordings()))
      throw new Error(
        "The cloud recording changed while this device has unsynced edits. Its earlier local recording is unavailable; your edits were kept.",
      );
    const downloadedBytes = this.current().cloudSource.totalBytes;
    return this.mark(
      { downloadState: "ready", downloadedBytes, latestProjectRevision },
      this.pendingReceipt(this.current()),
    );
  }

  private tellUnchecked({ message }: Error): void {
    const title = "Could not check the latest saved version";
    const payload = {
      level: "warning",
      title,
      message: `${message} ${OPENED_AS_IT_WAS}`,
      clipId: this.id,
    } as const;
    this.owned.send({ type: "notice", payload });
  }

  private mark(state: Partial<CloudSource>, fields?: Partial<ClipRecord>): Promise<ClipRecord> {
    const cloudSource = { ...this.current().cloudSource, versionUpdate: false, error: undefined, ...state };
    return this.owned.change(this.id, { ...fields, cloudSource });
  }

  private current(): CloudClip {
    this.owned.assertOwner();
    const clip = this.owned.find(this.id);
    if (!clip) throw new Error("That cloud clip is no longer in this library.");
    return clip;
  }

  private pendingReceipt(clip: CloudClip): Partial<ClipRecord> {
    const { accountId } = this.owned;
    if (cloudLacks(clip, accountId) === "nothing") return {};
    const revision = revisionOf(clip, accountId);
    return withReceipt(clip, { ...receiptOf(clip, accountId), accountId, revision, localEditsPending: true });
  }
}
