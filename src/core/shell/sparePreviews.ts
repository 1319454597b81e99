import { rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { FULL_DISK, SerialQueue } from "#core/common/index.ts";
import {
  type ClipChanges,
  type ClipStore,
  type ClipVault,
  freeBytes,
  readSidecar,
} from "#core/library/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";

const MEGABYTE = 1024 ** 2;
/** Some minutes of chart and camera. */
const KEPT_FOR_SESSION = 128 * MEGABYTE;

interface Parts {
  store: ClipStore;
  clips: ClipChanges;
  vault: ClipVault;
  renderer: Pick<RenderService, "isIntact">;
  isSessionOn: () => boolean;
}

/**
 * Previews and exports can be made at any time, but a trade is recorded only once. So both leave a running session some
 * room on the disk. Where there is too little, previews are deleted: each is as large as its clip's footage, from which
 * it is joined again when the clip is opened.
 */
export class SparePreviews {
  private readonly jobs = new SerialQueue();
  /** Previews that show what their clip's footage has lost since, or that another program has open. */
  private readonly kept = new Set<string>();

  constructor(private readonly parts: Parts) {}

  pathOf(clipId: string): string {
    return join(this.parts.vault.directoryFor(clipId), "preview.mp4");
  }

  /**
   * Fails where a preview or an export of this clip may not fit. A preview is as large as the footage. An export is mostly
   * far smaller than the footage that it plays, so it is refused only while a session needs the room.
   */
  async makeRoomFor(purpose: "preview" | "export", clip: ClipRecord): Promise<void> {
    const { segments, rawPath = "" } = clip;
    const footage = segments.length > 0 ? segments.map(({ path }) => path) : [rawPath];
    const sizes = footage.map((path) =>
      stat(path).then(
        ({ size }) => size,
        () => 0,
      ),
    );
    const recorded = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
    const bytes = purpose === "export" ? recorded * playedShare(clip) : recorded;
    const isSessionOn = this.parts.isSessionOn();
    const kept = isSessionOn ? KEPT_FOR_SESSION : 0;
    await this.makeRoom(bytes + kept);
    const left = (await freeBytes(this.parts.vault.root())) - kept;
    if (left >= bytes || (purpose === "export" && !isSessionOn)) return;
    const needed = `This clip needs ${Math.ceil(bytes / MEGABYTE)} MB on the disk, and`;
    const free = `${Math.max(0, Math.floor(left / MEGABYTE))} MB`;
    const message = isSessionOn
      ? `${needed} the session leaves it only ${free}. It has to wait for the end of the session, or for more space.`
      : `${needed} only ${free} are free. Free some space, then open it again.`;
    throw Object.assign(new Error(message), { code: FULL_DISK });
  }

  /** Deletes as many previews as it takes to have so many bytes free. Whoever then lacks the room says so. */
  makeRoom(bytes = KEPT_FOR_SESSION): Promise<void> {
    return this.jobs.run(() => this.deleteSpare(bytes)).catch(() => {});
  }

  /** Deletes the preview in the folder of a deleted clip whose footage is all there. */
  async deleteFrom(directory: string): Promise<void> {
    const { vault, renderer } = this.parts;
    const { clip, isWhole } = (await readSidecar(directory)) ?? {};
    // A merged clip has no other recording.
    if (!isWhole || !clip?.segments.length || !vault.isAdopted(clip) || !(await renderer.isIntact(clip)))
      return;
    await rm(this.pathOf(clip.id), { force: true });
  }

  private async deleteSpare(bytes: number): Promise<void> {
    const { store, clips, vault, renderer } = this.parts;
    const hasRoom = async () => (await freeBytes(vault.root())) >= bytes;
    if (await hasRoom()) return;
    for (const { id } of this.spareClips().toReversed()) {
      const path = this.pathOf(id);
      const clip = store.getClip(id);
      if (!clip || !(await renderer.isIntact(clip))) this.kept.add(path);
      // An export or a merge may have begun to read it meanwhile.
      if (!this.spareClips().some((spare) => spare.id === id)) continue;
      // Windows deletes nothing that is being read. Only a recursive deletion is tried again.
      const deletion = rm(path, { force: true, recursive: true, maxRetries: 3 });
      await deletion.catch(() => this.kept.add(path));
      if (this.kept.has(path)) continue;
      // Not before the deletion: a full disk would not take the record.
      await clips.apply(id, () => ({ rawPath: undefined })).catch(() => {});
      if (await hasRoom()) return;
    }
  }

  /** The newest first. */
  private spareClips(): readonly ListedClip[] {
    const { store } = this.parts;
    const isMerging =
      store.listClips(({ merge, status }) => Boolean(merge) && status === "rendering").length > 0;
    return store.listClips(({ id, rawPath, segments, lostFootage, cloudSource, status }) => {
      const path = this.pathOf(id);
      const isReadable = segments.length > 0 && !lostFootage && !cloudSource && !this.kept.has(path);
      return isReadable && rawPath === path && status !== "rendering" && !isMerging;
    });
  }
}

function playedShare(clip: ClipRecord): number {
  const { plan } = effectiveEdit(clip);
  return plan ? Math.min(1, plan.estimatedDurationSeconds / plan.sourceDurationSeconds) : 1;
}
