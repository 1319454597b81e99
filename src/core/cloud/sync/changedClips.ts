import { setImmediate } from "node:timers/promises";
import type { Collaborators } from "./collaborators.ts";
import { isProjectOwed } from "./queueRules.ts";

/** Comparing pauses after this many clips, so that the page's requests are not held up. */
const AT_ONCE = 20;

/**
 * Finds the synced clips whose edit has changed since it was saved in the cloud. Each is compared once after a change.
 */
export class ChangedClips {
  private readonly changed = new Set<string>();
  private readonly outdated = new Set<string>();
  private hasBegun = false;

  constructor(private readonly use: Pick<Collaborators, "accountId" | "journal" | "clips">) {}

  note(clipId: string): void {
    this.changed.add(clipId);
  }

  readonly owesProject = (clipId: string): boolean => this.outdated.has(clipId);

  /** The clip is being uploaded as it is now, so nothing is left to compare. */
  settled(clipId: string): void {
    this.changed.delete(clipId);
    this.outdated.delete(clipId);
  }

  async compare(): Promise<void> {
    const { accountId, journal, clips } = this.use;
    // Nobody has noted which clips changed before this launch, so each is compared once.
    if (!this.hasBegun) for (const { clip_id } of journal.all()) this.changed.add(clip_id);
    this.hasBegun = true;
    let compared = 0;
    for (const clipId of this.changed) {
      const entry = journal.of(clipId);
      if (entry.state !== "synced") continue;
      this.changed.delete(clipId);
      const clip = clips.getClip(clipId);
      if (clip && !clip.cloudSource && isProjectOwed(entry, clip, accountId)) this.outdated.add(clipId);
      else this.outdated.delete(clipId);
      if (++compared % AT_ONCE === 0) await setImmediate();
    }
  }
}
