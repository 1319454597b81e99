import type { DesktopEvent } from "#contract/desktopApi.ts";
import { describeError, FULL_DISK, isNodeError } from "#core/common/index.ts";
import { isFolderAway } from "#core/library/index.ts";
import { removeUnfinished } from "#core/render/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import { clipNeedsExport } from "#model/exporting/exportFreshness.ts";
import { tickerOf } from "#model/trades.ts";

import { hasSameFootage } from "./clipMedia.ts";
import type { ExportRequest } from "./exportPlan.ts";
import { ExportRun, type ExportTools } from "./exportRun.ts";

interface Running {
  run: ExportRun;
  ended: Promise<ClipRecord>;
}

/**
 * Decides which exports run: one at a time for each clip, and one after every trade, which gives way to what the trader asks
 * for. How a video is made, `ExportRun` knows.
 */
export class ClipExporter {
  /** By clip. */
  private readonly running = new Map<string, Running>();
  /** Clips whose footage grew while they were exported. */
  private readonly grown = new Set<string>();

  constructor(private readonly use: ExportTools) {}

  /** Exports every trade as soon as capture has finished it, without a click. */
  readonly followCapture = (event: DesktopEvent): void => {
    if (event.type !== "clip-updated" || !event.payload.awaitsExport) return;
    if (this.running.has(event.payload.id)) this.grown.add(event.payload.id);
    else void this.exportByItself(event.payload);
  };

  /** Exports what quitting right after the trade cut off, or what found no room on the disk, or no drive. */
  exportLeftBehind(): void {
    const { store } = this.use.services;
    // An export that is "rendering" though none runs here has been saved for the cloud.
    const isLeft = ({ id, awaitsExport, status }: ListedClip) =>
      awaitsExport === true && status !== "rendering" && !this.running.has(id);
    for (const clip of store.getClips(isLeft))
      if (store.getSettings().autoExportEnabled) void this.exportByItself(clip);
      else this.leaveRaw(clip.id);
  }

  readonly isExporting = (id: string): boolean => this.running.has(id);

  /** The clip is about to be edited here: a video that somebody has asked for before shows it as it is now. */
  readonly keepAsked = (id: string): void => this.running.get(id)?.run.keepAsked();

  /** Answers the clip with its new video. */
  async export(id: string, request: ExportRequest): Promise<ClipRecord> {
    const clip = this.use.services.store.getClip(id);
    if (!clip) throw new Error("The requested clip no longer exists.");
    const edited = clip.userEdit?.updatedAt;
    const before = this.running.get(id);
    if (before) {
      const isUpload = request.share === "upload";
      const willDo = isUpload && before.run.clip.userEdit?.updatedAt === edited;
      const givesWay = before.run.isAutomatic && request.trigger !== "automatic" && !willDo;
      if (!givesWay && isUpload) return this.uploadAfter(before, request);
      if (!givesWay) throw new Error("This clip is already rendering.");
    }
    if (request.edit !== undefined && request.edit !== (edited ?? null))
      throw new Error("This clip was edited meanwhile. Look at it before you post it.");
    return this.begin(new ExportRun(this.use, clip, request), before);
  }

  /** Deletes what exports that the last exit cut off had written of their videos. */
  async clearInterrupted(): Promise<void> {
    const { store, vault } = this.use.services;
    for (const clip of store.listClips())
      if (!clip.cloudSource) await removeUnfinished(vault.exportsDirectoryFor(clip));
  }

  private begin(run: ExportRun, before: Running | undefined): Promise<ClipRecord> {
    const { id } = run.clip;
    const endEarlier = async () => {
      before?.run.giveWay();
      await before?.ended.catch(() => {});
    };
    const ended = run.run(before && endEarlier).finally(() => {
      if (this.running.get(id)?.run !== run) return;
      this.running.delete(id);
      const latest = this.use.services.store.getClip(id);
      if (this.grown.delete(id) && latest && !hasSameFootage(latest, run.clip))
        void this.exportByItself(latest);
    });
    this.running.set(id, { run, ended });
    return ended;
  }

  /** As after every trade, the clip is being exported already. That video will do, unless the clip is edited meanwhile. */
  private async uploadAfter({ run, ended }: Running, request: ExportRequest): Promise<ClipRecord> {
    const { store, account, layouts } = this.use.services;
    const { id } = run.clip;
    await run.wish("upload");
    await ended;
    const clip = store.getClip(id);
    if (!clip) throw new Error("The requested clip no longer exists.");
    const next = this.running.get(id);
    if (next) return this.uploadAfter(next, request);
    const isOutdated = clip.status === "ready" && clipNeedsExport(clip, layouts.getLayouts());
    return isOutdated && account?.cloud.takesUnasked(id, false) ? this.export(id, request) : clip;
  }

  private async exportByItself(clip: ClipRecord): Promise<void> {
    const { services, media, events } = this.use;
    try {
      await this.export(clip.id, { trigger: "automatic" });
    } catch (error) {
      if (media.work.signalOf(clip.id).aborted || !services.store.getClip(clip.id)) return;
      const mayFollow = isNodeError(error, FULL_DISK) || (await isFolderAway(clip));
      if (!mayFollow) this.leaveRaw(clip.id);
      events.notify({
        level: "error",
        title: "Automatic export failed",
        message: `${tickerOf(clip)}: ${describeError(error)}`,
        clipId: clip.id,
      });
    }
  }

  private leaveRaw(id: string): void {
    const change = ({ awaitsExport }: ClipRecord) => awaitsExport && { awaitsExport: undefined };
    void this.use.services.clips.apply(id, change).catch(() => {});
  }
}
