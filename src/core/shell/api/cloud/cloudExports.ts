import { join } from "node:path";
import type { CloudRenderJob } from "#contract/service/renders.ts";
import { SITE_HOST } from "#core/account/index.ts";
import {
  type CloudRenderHooks,
  type CloudRenderJobEntry,
  CloudRenderService,
  type RenderOrder,
} from "#core/cloud/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import {
  groupSegmentsByInitialization,
  segmentGroupsAreContiguous,
  stillInTime,
} from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { sanitiseLayout } from "#model/layouts/sanitiseLayout.ts";
import { clipName } from "#model/trades.ts";
import { takenUnasked, uploadExport } from "../automaticUploads.ts";
import { type ClipMedia, hasSameFootage } from "../clipMedia.ts";
import { clipFolderOf } from "../cloudClips.ts";
import type { ExportRequest } from "../exportPlan.ts";
import { asExported, cancelledExport, type ExportResult, exportedFields } from "../exportResult.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { cloudResult } from "./cloudResult.ts";
import type { ProjectStates } from "./projectStates.ts";
import { RenderingSwitch } from "./renderingSwitch.ts";

export interface CloudExport {
  completed: ClipRecord;
  result: ExportResult;
  /** The job also put the video into the cloud library. */
  synced: boolean;
}

const CLOSED_BEFORE_POST = {
  status: "failed",
  failureReason: "Velmora was closed before this clip was exported and posted. Press Post to publish it.",
} as const;

/** Where the cloud render service meets the library and the page. */
export class CloudExports {
  readonly renders: CloudRenderService;
  readonly rendering: RenderingSwitch;

  constructor(
    private readonly services: Services,
    private readonly account: AccountGraph,
    private readonly events: PageEvents,
    private readonly parts: {
      media: ClipMedia;
      projects: ProjectStates;
      exportHere(id: string, request: ExportRequest): Promise<unknown>;
    },
  ) {
    const { shell, room } = services;
    const appVersion = shell.info.version;
    this.renders = new CloudRenderService({ account, appVersion, room, hooks: this.hooks() });
    this.rendering = new RenderingSwitch(services, account, this.renders, events);
  }

  /** Answers once the video is on this computer, and stored on its clip. */
  export(order: RenderOrder): Promise<CloudExport> {
    const began = performance.now();
    return this.renders.render(order, (entry, job) => {
      const encodeSeconds = (performance.now() - began) / 1000;
      return this.keep(entry, job, { completedAt: new Date().toISOString(), encodeSeconds });
    });
  }

  /**
   * Ends the wishes for exports that an exit has cut off. Those that go on in the cloud still arrive, and what was ready
   * is uploaded now.
   */
  async settleWishes(isExporting: (clipId: string) => boolean): Promise<void> {
    const { account, events, services } = this;
    for (const [id, renderRevision] of await account.cloud.awaitedExports()) {
      if (isExporting(id) || (await this.renders.isSaved(id))) continue;
      const clip = services.store.getClip(id);
      if (clip?.status === "ready" && clip.renderRevision === renderRevision)
        await uploadExport(account, events, clip, account.state.ownerOfClips);
      else {
        const wasToBePosted = account.cloud.view(id).to_be_posted;
        await account.cloud.giveUpExport(id, renderRevision).catch(() => {});
        if (clip && wasToBePosted) await services.clips.apply(id, () => CLOSED_BEFORE_POST).catch(() => {});
      }
    }
  }

  private hooks(): CloudRenderHooks {
    const { services, account, events, parts } = this;
    const { store, clips, renderer } = services;
    return {
      isSynced: (id) => account.cloud.view(id).state === "synced",
      mayRender: ({ clip, despiteSwitch }) =>
        clip.cloudSource !== undefined || despiteSwitch === true || store.getSettings().cloudRenderingEnabled,
      isEditedSince: ({ id, userEdit }) => store.getClip(id)?.userEdit?.updatedAt !== userEdit?.updatedAt,
      maySync: (clip) => this.maySync(clip),
      probePreview: (path) => renderer.probe(path),
      async ensureLocalPreview({ id, segments }) {
        if (segments.length === 0 || !segmentGroupsAreContiguous(groupSegmentsByInitialization(segments)))
          return undefined;
        return (await parts.media.ensurePreview(await clips.apply(id, () => ({ rawPath: undefined }))))
          .rawPath;
      },
      progress: (clip, ratio, stage) => {
        if (this.isLatestExport(clip))
          events.send({ type: "render-progress", payload: { clipId: clip.id, ratio, stage } });
      },
      notice: (notice) => events.notify(notice),
      setting: (enabled) => this.rendering.follow(enabled),
      recovered: (entry, job) => this.recovered(entry, job),
      stopped: ({ clip }, failureReason) =>
        this.giveUp(clip).then(() =>
          this.end(clip, () => ({ status: "failed", awaitsExport: undefined, failureReason })),
        ),
      cancelled: ({ clip }) => this.giveUp(clip).then(() => this.end(clip, cancelledExport)),
      fallback: async ({ clip, recipe: { settings, ...recipe } }, message) => {
        if (!this.isLatestExport(clip)) return;
        await this.end(clip, () => ({ status: "failed", failureReason: message }));
        events.notify({ level: "warning", title: "Rendering on this PC", message, clipId: clip.id });
        const layout = sanitiseLayout(recipe.layout, new Date().toISOString())?.layout;
        const request = { layout, settings: { ...settings, exportMode: "local" } } as const;
        await parts
          .exportHere(clip.id, { ...request, asked: clip, insteadOf: clip.renderRevision })
          .catch(async (error) => {
            await this.giveUp(clip);
            throw error;
          });
      },
      settleEdit: (entry) => parts.projects.settleEdit(entry),
      leftInCloud: async ({ clip }) => {
        if (!clip.cloudSource && !this.maySync(clip)) return account.cloud.forgetRendered(clip.id);
        // The clip was deleted here. Nobody would know of its cloud copy if this export had made the first one.
        if (store.isClipDeleted(clip.id))
          return clip.cloudSource ? undefined : account.cloud.forgetRendered(clip.id);
        events.notify({
          level: "info",
          title: "The cloud export had already finished",
          message: `${clipName(clip)} is in your cloud library. You can delete it there from your dashboard at ${SITE_HOST}.`,
          clipId: clip.id,
        });
      },
    };
  }

  private maySync(clip: ClipRecord): boolean {
    const { state, cloud } = this.account;
    if (cloud.view(clip.id).deleting) return false;
    if (clip.webcamPath && !state.mediaTracksConsented()) return false;
    const isThere = clip.cloudSource !== undefined && state.refusalOfClips() === null;
    return isThere || takenUnasked(this.account, clip) !== undefined;
  }

  private async end(clip: ClipRecord, change: (latest: ClipRecord) => Partial<ClipRecord>): Promise<void> {
    if (!this.isLatestExport(clip)) return;
    this.events.send({ type: "render-progress-cleared", payload: { clipId: clip.id } });
    await this.services.clips.apply(clip.id, change);
  }

  /** Nothing is uploaded or posted after this export. */
  private async giveUp({ id, renderRevision }: ClipRecord): Promise<void> {
    await this.account.cloud.giveUpExport(id, renderRevision).catch(() => {});
  }

  private async recovered(entry: CloudRenderJobEntry, job: CloudRenderJob): Promise<void> {
    const { id: clipId } = entry.clip;
    const name = clipName(entry.clip);
    const latest = this.services.store.getClip(clipId);
    if (!latest) return;
    if (!this.isLatestExport(entry.clip)) {
      await this.giveUp(entry.clip);
      const earlier = {
        ...asExported(latest, entry.clip),
        exportPath: entry.outputPath,
        lastExport: undefined,
      };
      if (isKeptInCloud(entry, job)) await this.adopt(earlier, entry);
      return this.events.notify({
        level: "info",
        title: "Earlier cloud export downloaded",
        message: `${name} has a newer export. The earlier video was saved as a separate file in its exports folder.`,
        clipId,
      });
    }
    const completedAt = job.completed_at || new Date().toISOString();
    const { synced } = await this.keep(entry, job, { completedAt, encodeSeconds: 0 });
    if (!this.isLatestExport(entry.clip)) return;
    this.events.notify({
      level: "success",
      title: "Cloud video saved",
      message: `${name} is ready locally${synced ? " and in your cloud library" : ""}.`,
      clipId,
    });
  }

  private async keep(
    entry: CloudRenderJobEntry,
    job: CloudRenderJob,
    times: { completedAt: string; encodeSeconds: number },
  ): Promise<CloudExport> {
    const { services, account } = this;
    const { clip, accountId, outputPath, byDefault } = entry;
    const { layout } = entry.recipe;
    const result = await cloudResult(job, outputPath);
    const still = this.stillOf(services.clips.current(clip.id), result);
    const thumbnailPath = await stillInTime(still);
    if (accountId !== account.session.accountId)
      throw new Error("Cloud render paused until its original account signs in.");
    const completed = await services.clips.apply(clip.id, (latest) => {
      if (latest.renderRevision !== clip.renderRevision) return undefined;
      const isPreviewNew =
        !latest.cloudSource && hasSameFootage(latest, clip) && latest.rawPath !== entry.previewPath;
      return {
        ...exportedFields(clip, result, { ...times, byDefault, layout }),
        ...(isPreviewNew && { rawPath: entry.previewPath, rawBytes: undefined }),
        recordedSize: latest.recordedSize ?? clip.recordedSize,
        thumbnailPath,
      };
    });
    if (!thumbnailPath) void this.addLateStill(clip.id, outputPath, still).catch(() => {});
    const synced = isKeptInCloud(entry, job);
    const exported = asExported(completed, clip);
    if (synced) await this.adopt(exported, entry);
    else if (this.isLatestExport(clip)) void uploadExport(account, this.events, exported, accountId);
    // The trader may have deleted the cloud copy, or ended the sync, while the video was downloaded.
    return { completed, result, synced: synced && account.cloud.takesUnasked(clip.id, true) };
  }

  /** The job has put its video and its edit over those in the cloud library; what is newer here goes there again. */
  private async adopt(exported: ClipRecord, { recipe, accountId }: CloudRenderJobEntry): Promise<void> {
    const { account, parts } = this;
    const revision = await parts.projects.rememberCloudProject(exported, recipe, accountId);
    // A newer export that is under way queues its own upload.
    if (exported.status === "ready" && accountId === account.session.accountId)
      await account.cloud.adoptRendered(exported, revision).catch(() => {});
  }

  /** Makes a new still every time: it becomes the post's poster, and the last one may show what was taken out since. */
  private stillOf(clip: ClipRecord, { outputPath, verified }: ExportResult): Promise<string | undefined> {
    const { services } = this;
    const video = { path: outputPath, durationSeconds: verified.durationSeconds };
    const destination = clip.cloudSource && join(clipFolderOf(services, clip), "export-thumbnail.jpg");
    return services.renderer.writeThumbnail(clip, video, destination);
  }

  /** On Windows the still waits behind other media work, and the clip would stay without a picture. */
  private async addLateStill(id: string, exportPath: string, still: Promise<string | undefined>) {
    const thumbnailPath = await still;
    await this.services.clips.apply(id, (latest) =>
      thumbnailPath && latest.exportPath === exportPath ? { thumbnailPath } : undefined,
    );
  }

  /** False once the clip is gone, or exported anew. */
  private isLatestExport({ id, renderRevision }: ClipRecord): boolean {
    const latest = this.services.store.getClip(id);
    return latest !== undefined && latest.renderRevision === renderRevision;
  }
}

const isKeptInCloud = ({ syncToCloud }: CloudRenderJobEntry, { sync_to_cloud }: CloudRenderJob): boolean =>
  sync_to_cloud ?? syncToCloud;
