import { EventEmitter } from "node:events";
import { type ClipRecord, receiptOfGone } from "#model/clip.ts";
import { withTickerOf } from "#model/trades.ts";
import { withTimeLimit } from "../common/index.ts";
import { FOLDER_IS_AWAY, isFolderAway } from "./clipFolder.ts";
import type { ClipVault } from "./clipVault.ts";
import { asDescribed, changedHere, isPartOf } from "./sharedClip.ts";
import { isNewsFor, readSidecar, sidecarOrigin } from "./sidecar.ts";
import type { ClipStore } from "./store/clipStore.ts";
import { withNewerEdit } from "./store/newerEdit.ts";

type Change = (latest: ClipRecord) => Partial<ClipRecord> | undefined;

interface Look {
  before: ClipRecord;
  changes: Change[];
  end: Promise<void>;
}

const LONGEST_LOOK_MS = 2_000;

/**
 * Every change to a stored clip goes through here. A change is a function of the present record, so that long work
 * never overwrites what others changed meanwhile. Emits "changed" with the stored record.
 */
export class ClipChanges extends EventEmitter<{ changed: [ClipRecord] }> {
  private readonly looks = new Map<string, Look>();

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
    await this.look(this.current(id)).end;
    return this.current(id);
  }

  /**
   * Lays the fields that `change` answers over the clip, stores it, writes its sidecar and tells of it; no answer
   * changes nothing. It is asked again where another computer has written into the clip's folder meanwhile. Answers the clip
   * as it is afterwards, and fails when it is gone.
   */
  async apply(id: string, change: Change): Promise<ClipRecord> {
    if (this.store.isClipDeleted(id)) await this.assertKept(id);
    if (this.store.lacksLists(id)) await this.readFolder(this.current(id));
    const latest = this.current(id);
    const fields = change(latest);
    if (!fields) return latest;
    const look = this.look(latest);
    look.changes.push(change);
    try {
      await this.store.upsertClip(changedHere(latest, fields));
    } finally {
      await look.end;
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
    return this.apply(id, (latest) => ({ ...moved, ...receiptOfGone(latest) }));
  }

  /** The folder tells what the library has lost of its clip, until a change is written there. */
  private async readFolder(known: ClipRecord): Promise<void> {
    if (await isFolderAway(known)) throw new Error(FOLDER_IS_AWAY);
    const found = known.vault && (await readSidecar(known.vault.directory, () => known));
    if (found) await this.store.upsertClip(withNewerEdit(found.clip, known));
  }

  /** Looks for what another computer has written into the clip's folder. Whoever asks meanwhile gets the same look. */
  private look(before: ClipRecord): Look {
    const { id } = before;
    const running = this.looks.get(id);
    if (running) return running;
    const look: Look = { before, changes: [], end: Promise.resolve() };
    this.looks.set(id, look);
    // A drive that is asleep holds nothing up for long.
    look.end = withTimeLimit(this.takeNews(look), LONGEST_LOOK_MS, "")
      .catch(() => {})
      .finally(() => this.looks.delete(id));
    return look;
  }

  /** What is changed here during the look is changed anew on what it has found. */
  private async takeNews(look: Look): Promise<void> {
    const { before, changes } = look;
    const { id, vault, cloudSource } = before;
    if (!vault || cloudSource || !isNewsFor(before, await sidecarOrigin(vault.directory))) return;
    const found = await readSidecar(vault.directory, () => before);
    const isGone = this.looks.get(id) !== look || !this.store.getListedClip(id);
    if (isGone || found?.clip.id !== id || isPartOf(before, found.clip)) return;
    const { clip, isUntold } = asDescribed(found.clip, before);
    const latest = changes.reduce((changed, change) => changedHere(changed, change(changed)), clip);
    await this.store.upsertClip(latest);
    if (changes.length > 0) return;
    if (isUntold) await this.vault.writeSidecar(latest);
    this.emit("changed", latest);
  }

  /** All clips that show a trade name it themselves, as each may outlive the others. */
  private async renameInOthers(clip: ClipRecord): Promise<void> {
    for (const { id } of this.store.getClips((other) => withTickerOf(clip, other) !== undefined))
      await this.apply(id, (other) => withTickerOf(clip, other));
  }

  /** Fails when the clip was deleted. Work that ended later may have made its folder anew, so that is removed again. */
  async assertKept(id: string): Promise<void> {
    if (this.store.isClipDeleted(id)) await this.vault.remove(id);
    this.current(id);
  }
}
