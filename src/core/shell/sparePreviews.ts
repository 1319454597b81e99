import { rm } from "node:fs/promises";
import { join } from "node:path";
import { SerialQueue } from "#core/common/index.ts";
import {
  type ClipChanges,
  type ClipStore,
  type ClipVault,
  freeBytes,
  ROOM_FOR_NEXT_TRADE,
} from "#core/library/index.ts";
import type { RenderService } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { MainWindow } from "./windows/mainWindow.ts";

interface Parts {
  store: ClipStore;
  clips: ClipChanges;
  vault: ClipVault;
  renderer: Pick<RenderService, "isIntact">;
  mainWindow: Pick<MainWindow, "current">;
}

/**
 * A clip's preview is as large as its footage, and can be joined from it again at any time. On a disk that has too little
 * room for the next trade, those that nobody uses go.
 */
export class SparePreviews {
  private readonly jobs = new SerialQueue();
  /** Previews of damaged footage, which may show what it has lost. */
  private readonly needed = new Set<string>();

  constructor(private readonly parts: Parts) {}

  pathOf(clipId: string): string {
    return join(this.parts.vault.directoryFor(clipId), "preview.mp4");
  }

  /** Deletes as many as it takes to have room for the next trade, and for so many bytes beside it. */
  makeRoom(bytes = 0): Promise<void> {
    // Whoever then lacks the room says so.
    return this.jobs.run(() => this.deleteSpare(bytes)).catch(() => {});
  }

  private async deleteSpare(bytes: number): Promise<void> {
    const { store, clips, vault } = this.parts;
    const hasRoom = async () => (await freeBytes(vault.root())) >= bytes + ROOM_FOR_NEXT_TRADE;
    if (await hasRoom()) return;
    const oldestFirst = store.getClips((clip) => this.isSpare(clip)).reverse();
    for (const { id } of oldestFirst) {
      const path = this.pathOf(id);
      // Someone may open it while its footage is examined.
      if ((await this.isUsed(id)) || !(await this.canBeJoined(id)) || (await this.isUsed(id))) continue;
      // A full disk takes no new record either; this one holds in memory, and is stored with the next change.
      await clips.apply(id, () => ({ rawPath: undefined })).catch(() => {});
      await rm(path, { force: true }).catch(() => clips.apply(id, ({ rawPath = path }) => ({ rawPath })));
      if (await hasRoom()) return;
    }
  }

  private isSpare({ id, rawPath, segments, lostFootage, cloudSource, status }: ClipRecord): boolean {
    const path = this.pathOf(id);
    const hasFootage = segments.length > 0 && !lostFootage && !cloudSource && !this.needed.has(path);
    return hasFootage && rawPath === path && status !== "rendering";
  }

  private async canBeJoined(id: string): Promise<boolean> {
    const clip = this.parts.store.getClip(id);
    const isIntact = clip !== undefined && (await this.parts.renderer.isIntact(clip));
    if (!isIntact) this.needed.add(this.pathOf(id));
    return isIntact;
  }

  private async isUsed(id: string): Promise<boolean> {
    const { store, mainWindow } = this.parts;
    const shown = await mainWindow.current?.run("globalThis.velmoraShownClips?.()").catch(() => undefined);
    if (Array.isArray(shown) && shown.includes(id)) return true;
    // A merge reads the previews of its clips.
    const merging = store.getClips(({ merge, status }) => merge !== undefined && status === "rendering");
    const clip = store.getClip(id);
    return merging.length > 0 || !clip || !this.isSpare(clip);
  }
}
