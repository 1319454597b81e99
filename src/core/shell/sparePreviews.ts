import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isFilledFile, markOfThisComputer, SerialQueue } from "#core/common/index.ts";
import {
  type ClipChanges,
  type ClipStore,
  type ClipVault,
  fileBytes,
  freeBytes,
} from "#core/library/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { ListedClip } from "#model/clip.ts";

/** Some minutes of chart and camera. */
export const KEPT_FOR_SESSION = 128 * 1024 ** 2;

/** Whether the clip's preview lies there as it was joined, and not what a friend has cut, or a part of it. */
export async function hasPreview({ rawPath, rawBytes }: ListedClip): Promise<boolean> {
  // Those of libraries up to schema 4 tell no size.
  return (
    (await isFilledFile(rawPath)) && (rawBytes === undefined || (await fileBytes(rawPath!)) === rawBytes)
  );
}

interface Parts {
  store: ClipStore;
  clips: ClipChanges;
  vault: ClipVault;
  renderer: Pick<RenderService, "isIntact">;
  /** The ids of the clips whose recordings the window shows. */
  shownClips: () => Promise<readonly string[]>;
}

type Which = "shown" | "not shown";

/**
 * Where a trade, or work on clips, lacks room on the disk, previews are deleted: each is as large as its clip's footage,
 * from which it is joined again when the clip is opened.
 */
export class SparePreviews {
  private readonly jobs = new SerialQueue();
  /** Previews that show what their clip's footage has lost since, or that another program has open. */
  private readonly kept = new Set<string>();

  constructor(private readonly parts: Parts) {}

  /** Where the usual one is somebody else's, a computer joins its own beside it. */
  pathOf(clipId: string, computer?: string): string {
    const name = computer ? `preview-${computer}.mp4` : "preview.mp4";
    return join(this.parts.vault.directoryFor(clipId), name);
  }

  /**
   * Deletes as many previews as it takes to have so many bytes free for a trade. Whoever then lacks the room says so.
   * What is on the screen would be joined again at once, and goes last, for what is kept for a session alone.
   */
  async makeRoomForTrade(bytes = KEPT_FOR_SESSION): Promise<void> {
    await this.makeRoomForWork(bytes);
    await this.makeRoom(KEPT_FOR_SESSION, "shown");
  }

  /** As for a trade, but what is on the screen stays there. */
  makeRoomForWork(bytes: number): Promise<void> {
    return this.makeRoom(bytes, "not shown");
  }

  private makeRoom(bytes: number, which: Which): Promise<void> {
    return this.jobs.run(() => this.deleteSpare(bytes, which)).catch(() => {});
  }

  private async deleteSpare(bytes: number, which: Which): Promise<void> {
    const { store, clips, vault, renderer } = this.parts;
    const hasRoom = async () => (await freeBytes(vault.root())) >= bytes;
    if (await hasRoom()) return;
    for (const { id, rawPath: path = "" } of (await this.spareClips(which)).toReversed()) {
      const clip = store.getClip(id);
      if (!clip || !(await hasPreview(clip)) || !(await renderer.isIntact(clip))) this.kept.add(path);
      // An export may have begun to read it meanwhile, or somebody opened it.
      if (!(await this.spareClips(which)).some((spare) => spare.id === id)) continue;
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
  private async spareClips(which: Which): Promise<readonly ListedClip[]> {
    const shown = await this.parts.shownClips();
    return this.parts.store.listClips(({ id, rawPath = "", segments, lostFootage, cloudSource, status }) => {
      const isPreview = [this.pathOf(id), this.pathOf(id, markOfThisComputer())].includes(rawPath);
      const isReadable = segments.length > 0 && !lostFootage && !cloudSource && !this.kept.has(rawPath);
      const isWanted = shown.includes(id) === (which === "shown");
      return isWanted && isReadable && isPreview && status !== "rendering";
    });
  }
}
