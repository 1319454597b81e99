import { access } from "node:fs/promises";
import { join } from "node:path";
import { describeError } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

/** Gives a clip what edits, previews and exports work with: a folder of its own and one playable recording. */
export class ClipMedia {
  private readonly previews = new Map<string, Promise<ClipRecord>>();

  constructor(
    private readonly services: Pick<Services, "store" | "vault" | "renderer">,
    private readonly events: PageEvents,
  ) {}

  /**
   * Copies the clip's footage into its folder the first time it is needed; a failure leaves the clip where it is.
   * Answers the clip as it is afterwards, with everything that was saved while the copying went on.
   */
  async adopt(clip: ClipRecord): Promise<ClipRecord> {
    const { store, vault } = this.services;
    try {
      const { clip: adopted, adopted: isNew, report = "" } = await vault.adopt(clip);
      const latest = store.getClip(clip.id) ?? adopted;
      // More footage has landed meanwhile: the next need for the folder completes it.
      if (!isNew || latest.segments.length !== clip.segments.length) return latest;
      const settled = {
        ...latest,
        segments: adopted.segments,
        webcamPath: adopted.webcamPath ?? latest.webcamPath,
        vault: adopted.vault,
      };
      await this.store(settled);
      this.events.notify({
        level: settled.vault?.warnings ? "warning" : "info",
        title: `${settled.symbol} now has a folder of its own`,
        message: report,
      });
      return store.getClip(clip.id) ?? settled;
    } catch (error) {
      this.events.notify({
        level: "warning",
        title: "This clip is still in the shared capture cache",
        message: `Velmora could not copy ${clip.symbol}'s footage into a folder of its own, so a later recording could still overwrite it: ${describeError(error)}`,
      });
      return store.getClip(clip.id) ?? clip;
    }
  }

  /** The clip with a recording that plays in source seconds; callers that come meanwhile share one join. */
  ensurePreview(clip: ClipRecord): Promise<ClipRecord> {
    const running = this.previews.get(clip.id) ?? this.makePreview(clip);
    this.previews.set(clip.id, running);
    const forget = () => {
      if (this.previews.get(clip.id) === running) this.previews.delete(clip.id);
    };
    running.then(forget, forget);
    return running;
  }

  /** Work that ends after its clip was deleted must not bring the clip's folder back. */
  async assertNotDeleted(clipId: string): Promise<void> {
    const { store, vault } = this.services;
    if (!store.isClipDeleted(clipId)) return;
    await vault.remove(clipId);
    throw new Error("That clip is no longer in the library.");
  }

  private async makePreview(asked: ClipRecord): Promise<ClipRecord> {
    const { store, vault, renderer } = this.services;
    // Whoever waited for a turn may hold the clip as it was before the join.
    const clip = store.getClip(asked.id) ?? asked;
    if (clip.rawPath && (await canRead(clip.rawPath))) return clip;
    const adopted = await this.adopt(clip);
    const { path } = await renderer.materializeClipPreview(
      adopted,
      join(vault.directoryFor(clip.id), "preview.mp4"),
    );
    await this.assertNotDeleted(clip.id);
    const latest = { ...adopted, ...store.getClip(clip.id) };
    // More footage has landed while this much was joined.
    if (latest.segments.length !== adopted.segments.length) return this.makePreview(latest);
    const playable = { ...latest, rawPath: path };
    await this.store(playable);
    await vault.writeSidecar(playable);
    return playable;
  }

  private async store(clip: ClipRecord): Promise<void> {
    await this.services.store.upsertClip(clip);
    this.events.send({ type: "clip-updated", payload: clip });
  }
}

export const canRead = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
