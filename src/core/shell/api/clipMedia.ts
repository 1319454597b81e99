import { rm } from "node:fs/promises";
import { detectGaps } from "#core/capture/index.ts";
import { describeError, exists, isFilledFile, markOfThisComputer } from "#core/common/index.ts";
import { assertOwnRecordings, fileBytes } from "#core/library/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { tickerOf } from "#model/trades.ts";
import { footageBytes } from "../roomForWork.ts";
import { hasPreview } from "../sparePreviews.ts";
import { ClipWork } from "./clipWork.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** Gives a clip what edits, previews and exports work with: a folder of its own and one playable recording. */
export class ClipMedia {
  readonly work = new ClipWork();
  private readonly running = new Map<string, Promise<ClipRecord>>();

  constructor(
    private readonly services: Pick<
      Services,
      "store" | "clips" | "vault" | "renderer" | "previews" | "room" | "remote"
    >,
    private readonly events: PageEvents,
  ) {}

  /**
   * Copies the clip's footage into its folder the first time it is needed; a failure leaves the clip where it is.
   * Answers the clip as it is afterwards, with everything that was saved while the copying went on.
   */
  adopt(clip: ClipRecord): Promise<ClipRecord> {
    return this.share(`folder of ${clip.id}`, () => this.copyIntoFolder(clip));
  }

  private async copyIntoFolder({ id }: ClipRecord): Promise<ClipRecord> {
    const { clips, vault } = this.services;
    const clip = await this.latest(id);
    if (clip.cloudSource) return clip;
    try {
      const { clip: adopted, adopted: isNew, report = "" } = await vault.adopt(clip);
      // When more footage has landed meanwhile, the next need for the folder completes it.
      if (!isNew || !hasSameFootage(clips.current(clip.id), clip)) return clips.current(clip.id);
      const settled = await clips.apply(clip.id, (latest) => ({
        segments: adopted.segments,
        webcamPath: adopted.webcamPath ?? latest.webcamPath,
        webcamOffsetSeconds: adopted.webcamOffsetSeconds ?? latest.webcamOffsetSeconds,
        vault: adopted.vault,
      }));
      this.events.notify({
        level: settled.vault?.warnings ? "warning" : "info",
        title: `${tickerOf(settled)} now has a folder of its own`,
        message: report,
        clipId: clip.id,
      });
      return settled;
    } catch (error) {
      await clips.assertKept(clip.id);
      this.events.notify({
        level: "warning",
        title: "This clip is still in the shared capture cache",
        message: `Velmora could not copy ${tickerOf(clip)}'s footage into a folder of its own, so a later recording could still overwrite it: ${describeError(error)}`,
      });
      return clips.current(clip.id);
    }
  }

  /**
   * Copies footage into the clips' folders that could not be copied when it was recorded, as on a full disk. In the
   * capture cache it would go on taking the room of newer trades.
   */
  async adoptLeftBehind(): Promise<void> {
    const { store } = this.services;
    const mayBeLeft = ({ cloudSource, segments, vault: folder, webcamPath }: ListedClip) =>
      !cloudSource &&
      segments.length > 0 &&
      (!folder ||
        folder.warnings !== undefined ||
        !(webcamPath ?? folder.directory).startsWith(folder.directory));
    for (const clip of store.getClips(mayBeLeft)) await this.adopt(clip).catch(() => {});
  }

  /**
   * The clip as it is now, also on the disk. It has no preview any more if that was deleted, replaced, or has come only in
   * part. And footage that a preview or an export lacks may have come since, as from another computer that shares the folder:
   * then these are to be made anew.
   */
  async latest(id: string): Promise<ClipRecord> {
    const { clips } = this.services;
    const clip = await clips.latest(id);
    const { rawPath, lostFootage, lostAmongBytes = 0, lastExport, segments, vault, cloudSource } = clip;
    if (!vault || cloudSource || !(await exists(vault.directory))) return clip;
    // The recording of a merged clip is all that there is of it.
    const isJoined = segments.length > 0;
    const exportedBytes = (clip.status === "ready" && lastExport?.lostAmongBytes) || undefined;
    const bytes = lostFootage || exportedBytes ? await footageBytes(clip) : 0;
    const hasMore = isJoined && lostFootage !== undefined && bytes > lostAmongBytes;
    const change: Partial<ClipRecord> = {
      ...(hasMore && { ...NOTHING_LOST, hasGaps: detectGaps(segments) }),
      ...(isJoined && rawPath && (hasMore || !(await hasPreview(clip))) && { rawPath: undefined }),
      ...(exportedBytes && bytes > exportedBytes && { status: "raw" }),
    };
    return Object.keys(change).length > 0 ? clips.apply(id, () => change) : clip;
  }

  /** Answers the clip with all that was recorded of it in its own folder, or downloaded. */
  async ensureFootage({ id }: ClipRecord): Promise<ClipRecord> {
    const { clips, remote } = this.services;
    const clip = clips.current(id);
    await assertOwnRecordings(clip);
    if (clip.cloudSource) {
      if (clip.cloudSource.downloadState === "ready" && (await isFilledFile(clip.rawPath))) return clip;
      if (!remote) throw new Error("Sign in to download this cloud recording.");
      return remote.ensure(id);
    }
    const adopted = clip.segments.length > 0 ? await this.adopt(clip) : clip;
    const { directory } = adopted.vault ?? {};
    // A new folder would take the place of the one that comes back with its drive or its name.
    if (directory && !(await exists(directory)))
      throw new Error(
        `This clip's folder ${directory} is not there. If it lies on a drive that is not connected, connect it and open the clip again.`,
      );
    return adopted;
  }

  /** Answers the clip with its whole recording as one playable file. */
  ensurePreview({ id }: ClipRecord): Promise<ClipRecord> {
    return this.share(`preview of ${id}`, () => this.makePreview(id));
  }

  /** Callers that come while the same work runs share it. */
  private share(name: string, work: () => Promise<ClipRecord>): Promise<ClipRecord> {
    const running = this.running.get(name) ?? work().finally(() => this.running.delete(name));
    this.running.set(name, running);
    return running;
  }

  private async makePreview(id: string): Promise<ClipRecord> {
    const { clips, renderer, previews, room } = this.services;
    const clip = await this.latest(id);
    if (!clip.cloudSource && (await isFilledFile(clip.rawPath))) {
      await assertOwnRecordings(clip);
      return clip;
    }
    const adopted = await this.ensureFootage(clip);
    if (adopted.cloudSource) return adopted;
    const usual = previews.pathOf(id);
    // What another computer has joined, or a friend has cut, is not written over.
    const isOthers = (await isFilledFile(usual)) && (await fileBytes(usual)) !== adopted.rawBytes;
    const destination = isOthers ? previews.pathOf(id, markOfThisComputer()) : usual;
    // Before the joining: what comes meanwhile may not be in it.
    const lostAmongBytes = await footageBytes(adopted);
    const { path, lostFootage } = await room.forCopy(adopted, destination, this.work.signalOf(id), (signal) =>
      renderer.materializeClipPreview(adopted, destination, signal),
    );
    const rawBytes = await fileBytes(path);
    // Whoever has joined the other one had the same footage.
    const isSame = isOthers && (await fileBytes(usual)) === rawBytes;
    if (isSame) await rm(path);
    const rawPath = isSame ? usual : path;
    const isDamaged = lostFootage.length > 0;
    // By its size the file is known as one that may be written over.
    const joined = await clips.apply(id, (latest) =>
      hasSameFootage(latest, adopted)
        ? {
            ...{ rawPath, rawBytes },
            ...(isDamaged ? { lostFootage, lostAmongBytes } : NOTHING_LOST),
            hasGaps: latest.hasGaps || isDamaged,
          }
        : { rawBytes },
    );
    // More footage may have landed while this much was joined.
    return hasSameFootage(joined, adopted) ? joined : this.makePreview(id);
  }
}

const NOTHING_LOST = { lostFootage: undefined, lostAmongBytes: undefined };

/** False when more footage has reached the clip, if only the rest of a fragment that was still being written. */
export const hasSameFootage = (one: ClipRecord, other: ClipRecord): boolean =>
  one.segments.length === other.segments.length && one.durationSeconds === other.durationSeconds;
