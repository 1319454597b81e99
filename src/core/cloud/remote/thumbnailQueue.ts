import { join } from "node:path";
import { z } from "zod";
import type { CloudClipRecord } from "#contract/service/clips.ts";
import { exists } from "#core/common/index.ts";
import { SHA256_ANY_CASE } from "../storage/verifiedDownload.ts";
import type { AccountClips } from "./accountClips.ts";

const CONCURRENT_THUMBNAILS = 3;
const THUMBNAIL_DEADLINE_MS = 10_000;
const EXTENSIONS = { "image/jpeg": ".jpg", "image/png": ".png", "image/webp": ".webp" };

const thumbnailSchema = z.object({
  content_type: z.enum(["image/jpeg", "image/png", "image/webp"]),
  size: z
    .int()
    .min(1)
    .max(5 * 1024 ** 2),
  checksum_sha256: z.string().regex(SHA256_ANY_CASE),
});
type Thumbnail = z.infer<typeof thumbnailSchema>;

/** Fetches the stills of listed clips, a few at a time. One that fails is queued again by the next listing. */
export class ThumbnailQueue {
  private readonly waiting = new Map<string, Thumbnail>();
  private readonly running = new Map<string, { stop: AbortController; ended: Promise<void> }>();

  constructor(private readonly owned: AccountClips) {}

  add({ id, objects }: CloudClipRecord): void {
    const thumbnail = thumbnailSchema.safeParse(objects?.thumbnail).data;
    if (thumbnail && !this.running.has(id)) this.waiting.set(id, thumbnail);
    this.drain();
  }

  /** Answers once nothing writes to the clip's folder any more. */
  async remove(id: string): Promise<void> {
    this.waiting.delete(id);
    this.running.get(id)?.stop.abort();
    await this.running.get(id)?.ended;
  }

  private drain(): void {
    for (const [id, thumbnail] of this.waiting) {
      if (!this.owned.isOwner || this.running.size >= CONCURRENT_THUMBNAILS) return;
      this.waiting.delete(id);
      const stop = new AbortController();
      const next = () => {
        this.running.delete(id);
        this.drain();
      };
      const work = this.owned.within(
        THUMBNAIL_DEADLINE_MS,
        (signal) => this.cache(id, thumbnail, signal),
        stop,
      );
      this.running.set(id, { stop, ended: work.then(next, next) });
    }
  }

  private async cache(id: string, thumbnail: Thumbnail, signal: AbortSignal): Promise<void> {
    const { owned } = this;
    const { size: bytes, checksum_sha256: sha256, content_type } = thumbnail;
    const known = owned.find(id);
    if (!known) return;
    const thumbnailPath = join(owned.directoryFor(id), `thumbnail-${sha256}${EXTENSIONS[content_type]}`);
    // Every listing names every clip again; reading thousands of stills each minute would never end.
    if (known.thumbnailPath === thumbnailPath && (await exists(thumbnailPath))) return;
    await owned.download(id, { object_kind: "thumbnail", bytes, sha256 }, thumbnailPath, signal);
    const clip = owned.find(id);
    // Not awaited, so that many stills are written into the library together.
    if (clip && clip.thumbnailPath !== thumbnailPath) owned.change(id, { thumbnailPath }).catch(() => {});
  }
}
