import { EventEmitter } from "node:events";
import type { ClipRecord } from "#model/clip.ts";
import { laterThan } from "#model/laterTime.ts";
import { receiptOfGone } from "#model/receipts.ts";
import { withTickerOf } from "#model/trades.ts";
import { exists, withTimeLimit } from "../common/index.ts";
import { FOLDER_IS_AWAY, isFolderAway } from "./clipFolder.ts";
import type { ClipVault } from "./clipVault.ts";
import { isUntold, withNews } from "./sharedClip.ts";
import { isNewsFor, readSidecar, sidecarOrigin, sidecarPath } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";
import { withNewerEdit } from "./store/newerEdit.ts";

/** A drive that sleeps, or is out of reach in a network, holds nothing up for longer. */
export const DISK_PATIENCE_MS = 2_000;

/**
 * Every change to a stored clip goes through here. A change is a function of the present record, so that long work
 * never overwrites what others changed meanwhile. Emits "changed" with the stored record.
 */
export class ClipChanges extends EventEmitter<{ changed: [ClipRecord] }> {
  constructor(
    private readonly store: ClipStore,
    private readonly vault: ClipVault,
  ) {
    super();
  }

  /** The clip as it is now; fails when it is gone. */
  current(id: string): ClipRecord {
    const clip = this.store.getClip(id);
    if (!clip) throw new Error("That clip is no longer in the library.");
    return clip;
  }

  /** The clip as it is now, also with what another computer has written into its folder meanwhile. */
  async latest(id: string): Promise<ClipRecord> {
    const clip = this.current(id);
    const described = await this.takeNews(clip);
    const latest = this.current(id);
    if (described) this.emit("changed", latest);
    if (described && isUntold(latest, described)) await this.vault.writeSidecar(latest);
    return latest;
  }

  /**
   * Lays the fields that `change` answers over the clip, stores it, writes its sidecar and tells of it; no answer
   * changes nothing. Answers the clip as it is afterwards, and fails when it is gone.
   */
  async apply(
    id: string,
    change: (latest: ClipRecord) => Partial<ClipRecord> | undefined,
  ): Promise<ClipRecord> {
    if (this.store.isClipDeleted(id)) await this.assertKept(id);
    if (this.store.lacksLists(id)) await this.readFolder(this.current(id));
    const latest = this.current(id);
    const fields = change(latest);
    if (!fields) return latest;
    const changed = { ...latest, ...fields };
    const isVoiced = fields.autoEdit?.isVoiced;
    if (isVoiced !== undefined && isVoiced !== latest.autoEdit?.isVoiced)
      changed.voiceEditedAt = laterThan(latest.voiceEditedAt);
    try {
      await this.store.upsertClip(changed);
    } finally {
      await this.takeNews(changed);
      // The change holds in memory even when it could not be written to disk, so it is told either way.
      const stored = this.store.getClip(id);
      if (stored && !stored.cloudSource) await this.vault.writeSidecar(stored);
      else await this.vault.noteTime();
      await this.assertKept(id);
      this.emit("changed", this.current(id));
    }
    if (fields.symbolEditedAt) await this.renameInOthers(this.current(id));
    return this.current(id);
  }

  /** A downloaded clip, whose cloud copy is gone, becomes one of this computer. */
  async takeIn(id: string, download: string): Promise<ClipRecord> {
    const moved = await this.vault.takeIn(this.current(id), download);
    return this.apply(id, (latest) => ({
      ...moved,
      ...receiptOfGone(latest, latest.cloudSource?.accountId),
    }));
  }

  /** The folder tells what the library has lost of its clip, until a change is written there. */
  private async readFolder(known: ClipRecord): Promise<void> {
    if (await isFolderAway(known)) throw new Error(FOLDER_IS_AWAY);
    const found = known.vault && (await readSidecar(known.vault.directory, () => known));
    if (found) await this.store.upsertClip(withNewerEdit(found.clip, known));
  }

  /**
   * Takes in what another computer has written into the clip's folder since the last look, if anything, and answers it. Whoever
   * writes there looks first.
   */
  private async takeNews({ id, vault, cloudSource }: ClipRecord): Promise<ClipRecord | undefined> {
    if (!vault || cloudSource) return undefined;
    const read = async () => {
      const known = this.store.getListedClip(id);
      if (!known || !isNewsFor(known, await sidecarOrigin(vault.directory))) return undefined;
      return readSidecar(vault.directory, (clipId) => this.store.getClip(clipId));
    };
    const found = await withTimeLimit(read(), DISK_PATIENCE_MS, "").catch(() => undefined);
    const latest = this.store.getClip(id);
    if (!latest || found?.clip.id !== id) return undefined;
    await this.store.upsertClip(withNews(latest, found.clip)).catch(() => {});
    return found.clip;
  }

  /** All clips that show a trade name it themselves, as each may outlive the others. */
  private async renameInOthers(clip: ClipRecord): Promise<void> {
    for (const { id } of this.store.getClips((other) => withTickerOf(clip, other) !== undefined))
      await this.apply(id, (other) => withTickerOf(clip, other));
  }

  /**
   * Fails when the clip was deleted. Work that ended later may have made its folder anew, which is removed then. A folder that
   * describes the clip stays: it is still on its way to the trash, or was put back from there.
   */
  async assertKept(id: string): Promise<void> {
    const isMadeAnew =
      this.store.isClipDeleted(id) && !(await exists(sidecarPath(this.vault.directoryFor(id))));
    if (isMadeAnew) await this.vault.remove(id);
    this.current(id);
  }
}
