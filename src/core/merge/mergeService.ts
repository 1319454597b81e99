import { randomUUID } from "node:crypto";
import { mkdir, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { DesktopEvent } from "#contract/desktopApi.ts";
import { describeError, exists, isFilledFile } from "#core/common/index.ts";
import { type ClipStore, type ClipVault, FOLDER_IS_AWAY, ownFolder } from "#core/library/index.ts";
import { removeUnfinished, type Video } from "#core/render/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { cameraSecondAt, holesIn } from "#model/editing/cameraClock.ts";
import { describeLost } from "#model/editing/lostFootage.ts";
import { MERGE_MAX_PARTS, MERGE_MIN_PARTS, mergeEligibility } from "#model/editing/mergeRules.ts";
import { type CameraLane, effectiveEdit, hasCameraPicture, type SourceRange } from "#model/effectiveEdit.ts";
import { showsMore } from "#model/exporting/uncovered.ts";
import { isVoiced } from "#model/exporting/voice.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { cameraInExport } from "#model/layouts/layoutCamera.ts";
import { tickerOf } from "#model/trades.ts";
import {
  isCameraUndecided,
  type MergePlanInput,
  placeholderMergedClip,
  planMergedClip,
} from "./mergedClip.ts";
import { attempt, MergeFailure } from "./mergeFailure.ts";
import type { ClipMergeMedia, MergeCameraPart } from "./mergeMedia.ts";

/** Joins clips of the library into a new one. A merge is refused at once, or carried out in the background. */

export interface ClipMergeServiceOptions {
  store: Pick<ClipStore, "getClip" | "getClips" | "upsertClip" | "removeClip">;
  clipVault: Pick<ClipVault, "directoryFor" | "writeSidecar" | "remove">;
  media: Pick<ClipMergeMedia, "inWorkingFolder" | "open" | "openCamera" | "join" | "mergeCameras">;
  /** Answers the clip with all its footage on this computer. */
  ensureFootage: (clip: ClipRecord) => Promise<ClipRecord>;
  /** Makes room for what the work writes, and does it. The work ends with its signal. */
  inRoom: <T>(
    clips: readonly ClipRecord[],
    directory: string,
    signal: AbortSignal,
    work: (signal: AbortSignal) => Promise<T>,
  ) => Promise<T>;
  thumbnail: (clip: ClipRecord) => Promise<string | undefined>;
  getLayout: (layoutId: string) => ClipLayout | undefined;
  /** Triggers when the work on this clip has to end, as when it is deleted. */
  signalOf: (clipId: string) => AbortSignal;
  sendEvent: (event: DesktopEvent) => void;
  /** Fails with a sentence when the signed-in user may not use the clip. */
  assertOwner?: (clip: ClipRecord) => void;
  now?: () => Date;
}

interface MergeSource {
  clip: ClipRecord;
  probe: Video;
}

interface Merge {
  id: string;
  directory: string;
  clips: readonly ClipRecord[];
  report: (ratio: number) => void;
  signal: AbortSignal;
}

/** Where the progress bar stands after each stage. */
const PREPARED = 0.3;
const JOINED = 0.8;
const CAMERA_MERGED = 0.95;

const WHOLE_CLIP: CameraLane = { startSeconds: 0, endSeconds: Number.POSITIVE_INFINITY };
const PREVIEW_FILE = "preview.mp4";
const CAMERA_FILE = join("camera", "merged-camera.mp4");

export class ClipMergeService {
  private busy = false;
  private background: Promise<void> = Promise.resolve();
  /** Triggers when the card of the latest merge is deleted, which ends that merge. */
  private signal?: AbortSignal;

  constructor(private readonly options: ClipMergeServiceOptions) {}

  /** Completes when the latest merge has ended, however it did. */
  settled(): Promise<void> {
    return this.background;
  }

  /** Answers as soon as the new clip's card is in the library. */
  async merge(clipIds: readonly string[]): Promise<{ clipId: string }> {
    if (this.signal?.aborted) await this.background;
    if (this.busy)
      throw new MergeFailure(
        "Another merge is still running. Wait for it to finish before starting the next one.",
        "validate",
      );
    this.busy = true;
    try {
      const { store, clipVault, sendEvent } = this.options;
      const clips = this.partsFor(clipIds);
      const id = randomUUID();
      const directory = clipVault.directoryFor(id);
      await attempt(
        mkdir(directory, { recursive: true }),
        "prepare",
        "Velmora could not make a folder for the merged clip",
      );
      const card = placeholderMergedClip({ id, directory, parts: clips, now: this.now() });
      // When the card cannot be stored, as on a full disk, it must not stay in the library's memory.
      await store.upsertClip(card).catch(async (error) => {
        await store.removeClip(id).catch(() => {});
        throw error;
      });
      sendEvent({ type: "clip-created", payload: card });
      const report = this.reporter(id);
      report(0);
      this.signal = this.options.signalOf(id);
      const merge = { id, directory, clips, report, signal: this.signal };
      this.background = this.run(merge)
        .catch((error: unknown) => this.failed(merge, error))
        .catch((error: unknown) => console.error(`[merge] ${id} could not be marked as failed:`, error))
        .finally(() => {
          this.busy = false;
        });
      return { clipId: id };
    } catch (error) {
      this.busy = false;
      throw error;
    }
  }

  /** Merges that the last exit cut off have left failed cards; this clears away what they had written. */
  async clearInterrupted(): Promise<void> {
    const { store, clipVault } = this.options;
    const isCutOff = ({ merge, status, rawPath, cloudSource }: ListedClip) =>
      merge !== undefined && status === "failed" && !rawPath && !cloudSource;
    for (const { id } of store.getClips(isCutOff)) await removeMergedMedia(clipVault.directoryFor(id));
  }

  private now(): string {
    return (this.options.now?.() ?? new Date()).toISOString();
  }

  private partsFor(clipIds: readonly string[]): ClipRecord[] {
    const refuse = (sentence: string) => new MergeFailure(sentence, "validate");
    if (clipIds.length < MERGE_MIN_PARTS) throw refuse("A merge needs at least two clips.");
    if (clipIds.length > MERGE_MAX_PARTS) throw refuse(`A merge takes at most ${MERGE_MAX_PARTS} clips.`);
    if (new Set(clipIds).size < clipIds.length) throw refuse("A clip can only be in a merge once.");
    return clipIds.map((id) => {
      const clip = this.options.store.getClip(id);
      if (!clip) throw refuse("One of those clips is no longer in the library.");
      try {
        this.options.assertOwner?.(clip);
      } catch (error) {
        throw error instanceof MergeFailure ? error : refuse(describeError(error));
      }
      const eligibility = mergeEligibility(clip);
      if (!eligibility.ok) throw refuse(`${tickerOf(clip)}: ${eligibility.reason}`);
      return clip;
    });
  }

  private run(merge: Merge): Promise<void> {
    return this.options.media.inWorkingFolder((folder) => this.mergeIn(folder, merge));
  }

  private async mergeIn(workingFolder: string, merge: Merge): Promise<void> {
    const { id, directory, clips, report, signal } = merge;
    const { media, store, clipVault, sendEvent } = this.options;
    const within = (from: number, to: number) => (ratio: number) => report(from + (to - from) * ratio);
    const losses: string[] = [];
    const sources: MergeSource[] = [];
    const cameraParts: MergeCameraPart[] = [];
    for (const clip of clips) {
      signal.throwIfAborted();
      sources.push(await this.prepare(clip, workingFolder));
      report((sources.length / clips.length) * PREPARED);
    }
    // Asked only now, as another computer's edit may just have come.
    const keepsFaces = isCameraUndecided(sources.map(({ clip }) => clip));
    for (const source of sources) {
      signal.throwIfAborted();
      cameraParts.push(...(await this.cameraPartsOf(source, keepsFaces, workingFolder, losses)));
    }
    for (const { clip } of sources)
      if (clip.lostFootage?.length) losses.push(`${tickerOf(clip)}: ${describeLost(clip.lostFootage)}`);
    const warnings = [...losses];

    const joinedPath = join(directory, PREVIEW_FILE);
    const joinParts = sources.map(({ clip, probe }) => ({ video: probe, region: clip.region }));
    const recorded = sources.map(({ clip }) => clip);
    const joining = this.options.inRoom(recorded, directory, signal, async (until) => {
      const joined = await media.join(joinParts, joinedPath, within(PREPARED, JOINED), until);
      report(JOINED);
      const tell = within(JOINED, CAMERA_MERGED);
      const camera = cameraParts.some((part) => part.camera)
        ? await this.mergeCameras({ ...merge, signal: until }, cameraParts, tell, warnings)
        : undefined;
      return { joined, camera };
    });
    const { joined, camera } = await attempt(joining, "join", "The clips could not be joined");
    report(CAMERA_MERGED);

    const layout = this.layoutOf(sources[0]!.clip);
    const planned = await this.plan({
      id,
      directory,
      parts: sources,
      joined: { ...joined, path: joinedPath, sourceBytes: await bytesOf(joinedPath) },
      camera,
      now: this.now(),
      warnings,
    });
    const thumbnailPath = await this.options.thumbnail(planned);
    report(1);

    // During the merge the user may have typed a ticker on the card, or for one of its trades.
    const card = store.getClip(id) ?? planned;
    const { symbol, symbolEditedAt, cloudSymbol, levels } = card;
    const parts = planned.merge!.parts.map((part, index) => ({
      ...part,
      ...typedTicker(card.merge?.parts[index]),
    }));
    const lostFootage = lostFootageOf(sources);
    const uncovered = sources
      .map(({ clip }) => clip)
      .filter((clip) => showsMore({ clip: planned, layout }, { clip, layout: this.layoutOf(clip) }))
      .map(tickerOf)
      .join(", ");
    const awaitsLook = sources.some(({ clip }) => clip.awaitsLook);
    const merged: ClipRecord = {
      ...planned,
      merge: { ...planned.merge!, parts },
      ...(lostFootage.length > 0 && { lostFootage }),
      ...(awaitsLook && { awaitsLook }),
      symbol,
      symbolEditedAt,
      cloudSymbol,
      levels,
      ...(thumbnailPath && { thumbnailPath }),
    };
    await attempt(store.upsertClip(merged), "save", "The merged clip could not be saved");
    if (!store.getClip(id)) {
      // The user deleted the card while its merge ran: nothing of it stays.
      await removeMergedMedia(directory);
      await clipVault.remove(id);
      return;
    }
    await clipVault.writeSidecar(merged);
    sendEvent({ type: "render-progress-cleared", payload: { clipId: id } });
    sendEvent({ type: "clip-updated", payload: merged });
    const warn = (title: string, message: string) =>
      sendEvent({ type: "notice", payload: { level: "warning", title, message, clipId: id } });
    if (losses.length > 0) warn("Some footage is missing", losses.join(" "));
    const unedited = sources.map(({ clip }) => clip).filter((clip) => isCameraUndecided([clip]));
    const faceless = unedited.filter(hasCameraPicture).map(tickerOf);
    if (!keepsFaces && camera?.filmed.length && faceless.length > 0)
      warn(
        `The merged clip lacks the camera of ${faceless.join(", ")}`,
        "To include it, place the camera in the clip's editor and merge again.",
      );
    if (uncovered)
      warn(
        `The merged clip may show more of ${uncovered}`,
        "Check in the editor that everything you had left out is still hidden.",
      );
  }

  private async prepare(clip: ClipRecord, workingFolder: string): Promise<MergeSource> {
    const { ensureFootage, media } = this.options;
    const name = tickerOf(clip);
    const prepared = await attempt(ensureFootage(clip), "prepare", name);
    const { video, lost } = await attempt(media.open(prepared, workingFolder), "prepare", name);
    const isDamaged = lost.length > 0;
    const lostFootage = isDamaged ? [...lost] : undefined;
    return { clip: { ...prepared, lostFootage, hasGaps: prepared.hasGaps || isDamaged }, probe: video };
  }

  /** The camera ran on through the recording's holes. So behind each a new part begins, without what it filmed meanwhile. */
  private async cameraPartsOf(
    { clip, probe }: MergeSource,
    keepsFaces: boolean,
    workingFolder: string,
    losses: string[],
  ): Promise<MergeCameraPart[]> {
    const { durationSeconds } = probe;
    const { webcamPath: path } = clip;
    const { layoutId, camera } = effectiveEdit(clip);
    const layout = this.layoutOf(clip);
    const { seen, heard: spoken } = cameraInExport(clip, keepsFaces ? WHOLE_CLIP : camera, layout);
    const heard = isVoiced(clip) ? spoken : [];
    // A layout that was deleted may have left out both.
    if (!path || (layoutId && !layout) || seen.length + heard.length === 0) return [{ durationSeconds }];
    try {
      if (!(await isFilledFile(path))) throw new Error("it is missing or empty");
      const video = await this.options.media.openCamera(path, workingFolder);
      const starts = [0, ...holesIn(clip).map((hole) => hole.mediaOffsetSeconds)];
      const from = (start: number) => (stretch: SourceRange) => ({
        start: stretch.start - start,
        end: stretch.end - start,
      });
      return starts.map((start, index) => ({
        durationSeconds: (starts[index + 1] ?? durationSeconds) - start,
        camera: {
          offsetSeconds: -cameraSecondAt(clip, start),
          video,
          seen: seen.map(from(start)),
          heard: heard.map(from(start)),
        },
      }));
    } catch (error) {
      if (this.deletedOf([clip])) throw error;
      losses.push(
        `${tickerOf(clip)}: the camera recording at ${path} could not be used (${describeError(error)}), so the merged clip lacks its picture and sound.`,
      );
      return [{ durationSeconds }];
    }
  }

  private layoutOf(clip: ClipRecord): ClipLayout | undefined {
    const { layoutId } = effectiveEdit(clip);
    return layoutId ? this.options.getLayout(layoutId) : undefined;
  }

  /** A camera that cannot be joined costs the merge its camera, nothing else. */
  private async mergeCameras(
    { id: clipId, directory, clips, signal }: Merge,
    parts: readonly MergeCameraPart[],
    onProgress: (ratio: number) => void,
    warnings: string[],
  ): Promise<MergePlanInput["camera"]> {
    const path = join(directory, CAMERA_FILE);
    try {
      return { path, ...(await this.options.media.mergeCameras(parts, path, onProgress, signal)) };
    } catch (error) {
      signal.throwIfAborted();
      if (this.deletedOf(clips)) throw error;
      const message = describeError(error);
      warnings.push(message);
      const title = "Merged without the camera track";
      this.options.sendEvent({ type: "notice", payload: { level: "warning", title, message, clipId } });
      return undefined;
    }
  }

  /** The first of these clips that the user has deleted meanwhile, and its recordings with it. */
  private readonly deletedOf = (clips: readonly ClipRecord[]): ClipRecord | undefined =>
    clips.find(({ id }) => !this.options.store.getClip(id));

  private async plan(input: MergePlanInput): Promise<ClipRecord> {
    try {
      return planMergedClip(input);
    } catch (error) {
      throw error instanceof MergeFailure ? error : new MergeFailure(describeError(error), "plan", error);
    }
  }

  private async failed({ id, directory, clips, signal }: Merge, error: unknown): Promise<void> {
    const { store, clipVault, sendEvent } = this.options;
    const isAway = !(await exists(directory));
    await removeMergedMedia(directory);
    const card = store.getClip(id);
    if (!card) {
      await clipVault.remove(id);
      return;
    }
    // The next start tells of a merge that quitting cut off.
    if (signal.aborted) return;
    const deleted = this.deletedOf(clips);
    const told = error instanceof MergeFailure ? error.message : `The merge failed: ${describeError(error)}`;
    const reason = isAway ? FOLDER_IS_AWAY : told;
    console.error(`[merge] ${id} failed: ${reason}`, error);
    const message = deleted ? `${tickerOf(deleted)} was deleted before it had been merged.` : reason;
    const { rawPath, webcamPath, webcamOffsetSeconds, webcamHasAudio, ...facts } = card;
    const failed: ClipRecord = { ...facts, status: "failed", failureReason: message };
    // The user is told even when the library cannot be written.
    await store
      .upsertClip(failed)
      .catch((unwritten: unknown) => console.error(`[merge] ${id} was not stored as failed:`, unwritten));
    sendEvent({ type: "render-progress-cleared", payload: { clipId: id } });
    sendEvent({ type: "clip-updated", payload: failed });
    sendEvent({ type: "notice", payload: { level: "error", title: "Merge failed", message, clipId: id } });
  }

  /** The progress bar never moves back. */
  private reporter(clipId: string): (ratio: number) => void {
    const { sendEvent } = this.options;
    let furthest = -1;
    return (ratio) => {
      if (ratio <= furthest) return;
      furthest = ratio;
      sendEvent({ type: "render-progress", payload: { clipId, ratio, stage: "merging" } });
    };
  }
}

/** The lost stretches of all sources, in seconds of the joined recording. */
function lostFootageOf(sources: readonly MergeSource[]): NonNullable<ClipRecord["lostFootage"]> {
  let offset = 0;
  return sources.flatMap(({ clip, probe }) => {
    const began = offset;
    offset += probe.durationSeconds;
    return (clip.lostFootage ?? [])
      .map(({ start, end }) => ({ start: began + start, end: Math.min(began + end, offset) }))
      .filter(({ start, end }) => end > start);
  });
}

/** Everything that a merge may have written into its folder, whole or not. */
async function removeMergedMedia(directory: string): Promise<void> {
  for (const path of [PREVIEW_FILE, CAMERA_FILE].map((name) => join(directory, name)))
    await ownFolder(dirname(path))
      .then(() => rm(path, { force: true }))
      .catch(() => {});
  await removeUnfinished(directory);
}

async function bytesOf(path: string): Promise<number> {
  const file = await stat(path).catch(() => undefined);
  if (!file?.isFile()) throw new MergeFailure("The joined recording is not on disk.", "join");
  return file.size;
}

const typedTicker = ({ symbol, symbolEditedAt, levels }: Partial<ClipRecord> = {}) =>
  symbolEditedAt && { symbol, symbolEditedAt, levels };
