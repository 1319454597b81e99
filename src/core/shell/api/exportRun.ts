import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import type { Share } from "#contract/desktopApi.ts";
import { outcomeOf, type RenderOrder } from "#core/cloud/index.ts";
import { describeError, isNodeError } from "#core/common/index.ts";
import { FOLDER_IS_AWAY, hasExportedFile, isFolderAway } from "#core/library/index.ts";
import { type ClipRecord, type ExportOrigin, remoteClipNeedsDownload } from "#model/clip.ts";
import { withNotedCamera } from "#model/editing/drawnEdit.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { showsTrader } from "#model/exporting/cameraConsent.ts";
import { clipNeedsExport, layoutIdOfFile } from "#model/exporting/exportFreshness.ts";
import { keptChoices, normalizeExportSettings } from "#model/exporting/exportSettings.ts";
import { isVoiced, withVoice } from "#model/exporting/voice.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { exportChoicesOf } from "#model/settings.ts";
import { clipName } from "#model/trades.ts";
import { uploadExport } from "./automaticUploads.ts";
import type { ClipMedia } from "./clipMedia.ts";
import type { LatestEdits } from "./cloud/latestEdits.ts";
import { exportedNotices } from "./exportNotices.ts";
import { assertHasFootage, chosenLayout, type ExportRequest, planExport } from "./exportPlan.ts";
import { asExported, cancelledExport } from "./exportResult.ts";
import { type CloudChoice, type RenderTools, renderOrder } from "./renderOrder.ts";
import type { Services } from "./services.ts";

export interface ExportTools extends RenderTools {
  services: RenderTools["services"] & Pick<Services, "store" | "account" | "vault" | "remote">;
  media: ClipMedia;
  latest?: Pick<LatestEdits, "bring"> | undefined;
}

type Look = Pick<ExportRequest, "template" | "layout">;

/** One export, from the press to its video, and to what the video was wished for. */
export class ExportRun {
  private readonly renderRevision: string;
  /** The clip with the edit that is to be shown, once another may have taken its place; absent: the clip as it is. */
  private asked: ClipRecord | undefined;
  /** Fires when what the trader asks for takes the place of this export. */
  private readonly replaced = new AbortController();

  /** `clip` is as it was when the export was asked for. */
  constructor(
    private readonly use: ExportTools,
    readonly clip: ClipRecord,
    private readonly request: ExportRequest,
  ) {
    this.renderRevision = request.insteadOf ?? randomUUID();
    this.asked = request.asked;
  }

  /** Nobody has asked for it: it is made after every trade. */
  get isAutomatic(): boolean {
    return this.request.trigger === "automatic";
  }

  /** The clip is about to be edited. What somebody has asked for shows it as it is now; after a trade, the newest edit. */
  keepAsked(): void {
    if (!this.isAutomatic) this.asked ??= this.latest;
  }

  giveWay(): void {
    this.replaced.abort();
  }

  /** Answers the clip with its video. `endEarlier` ends the automatic export whose place this one takes. */
  run(endEarlier?: () => Promise<unknown>): Promise<ClipRecord> {
    return this.make(endEarlier).catch((error) => this.endWithout(error));
  }

  /** Has this video uploaded, or also posted, once it is made. */
  async wish(share: Share, renderRevision = this.renderRevision): Promise<void> {
    const { account } = this.use.services;
    const { id } = this.clip;
    if (!account || account.state.refusalOfClips())
      return this.use.events.notify({
        level: "warning",
        title: `${clipName(this.latest)} stays on this computer`,
        message: "Cloud sync is off. The clip is exported all the same.",
        clipId: id,
      });
    // If the journal cannot be written now, the wish holds until the application ends.
    await account.cloud.awaitExport(id, renderRevision, share === "post").catch(() => {});
  }

  /** Fires when the clip is deleted, or the application quits. */
  private get stopped(): AbortSignal {
    return this.use.media.work.signalOf(this.clip.id);
  }

  private get latest(): ClipRecord {
    return this.use.services.clips.current(this.clip.id);
  }

  private get shown(): ClipRecord {
    return this.asked ?? this.latest;
  }

  private async make(endEarlier?: () => Promise<unknown>): Promise<ClipRecord> {
    const { clip, request } = this;
    const { account } = this.use.services;
    // An automatic export that goes on in the cloud since the last start does not run here.
    const isLeftInCloud = clip.awaitsExport && clip.status === "rendering" && !this.isAutomatic;
    const takesPlace = endEarlier !== undefined || isLeftInCloud;
    if (takesPlace) await this.takePlace(endEarlier);
    if (remoteClipNeedsDownload(clip))
      throw new Error("Download the editable cloud recording before exporting.");
    // Until then nobody is signed in, and the clip would be exported here.
    await account?.state.hydrate();
    const inCloud = this.goesToCloud();
    if (inCloud && (await this.use.cloud?.renders.hasPending(clip.id))) return this.leaveToPending();
    if (request.share && !takesPlace) await this.wish(request.share);

    const look = await this.newestLook();
    const video = request.share === "post" ? await this.videoAsAsked(look) : undefined;
    // Its cloud copy may have turned out to be gone. Then it is a clip of this computer.
    const isOnlyHere = clip.cloudSource && !this.latest.cloudSource;
    if (!video) {
      // A video that shows the clip as it is can be posted without the recording.
      if (!clip.cloudSource) await assertHasFootage(clip);
      return this.render(look, isOnlyHere ? undefined : inCloud);
    }
    void this.upload(video, account?.state.ownerOfClips ?? null);
    return this.latest;
  }

  /** Undefined where the export is made here. The switch counts as it is when the export is asked for. */
  private goesToCloud(): CloudChoice {
    const { store, account } = this.use.services;
    const stored = store.getSettings();
    const { exportMode } = exportChoicesOf(stored, account?.session.accountId ?? null);
    const chosen = this.isAutomatic ? undefined : (this.request.settings?.exportMode ?? exportMode);
    const isForCloud = chosen ? chosen === "cloud" : stored.cloudRenderingEnabled;
    return this.clip.cloudSource || isForCloud ? { despiteSwitch: !stored.cloudRenderingEnabled } : undefined;
  }

  /** Ends the clip's automatic export, here or in the cloud. An upload that was to follow that one follows this. */
  private async takePlace(endEarlier?: () => Promise<unknown>): Promise<void> {
    const { id } = this.clip;
    const { account, clips } = this.use.services;
    const isAwaited = (await account?.cloud.awaitedExports())?.some(([clipId]) => clipId === id);
    const share = this.request.share ?? (isAwaited ? "upload" : undefined);
    if (share) await this.wish(share);
    const ended = endEarlier?.();
    await this.use.cloud?.renders.abandon(id);
    await ended;
    await clips.apply(id, (latest) => (latest.status === "rendering" ? cancelledExport(latest) : undefined));
  }

  /** A request that is saved for the cloud goes on, and no other is made beside it. */
  private async leaveToPending(): Promise<ClipRecord> {
    const { clip, request } = this;
    if (request.share === "upload" && clip.renderRevision) await this.wish("upload", clip.renderRevision);
    else if (!this.isAutomatic)
      this.use.events.notify({
        level: "info",
        title: "Cloud export already running",
        message:
          "This clip already has a cloud export in progress. Wait for it to finish, or cancel it from the clip card, before exporting again.",
        clipId: clip.id,
      });
    return clip;
  }

  /**
   * The look that was asked for, where it differs from the edit's own. Another computer may have edited the clip since, or
   * changed the layout, which is drawn as it looks now.
   */
  private async newestLook(): Promise<Look> {
    const { clip, request } = this;
    await this.use.media.latest(clip.id);
    await this.use.latest?.bring([clip.id], request.share === "post");
    const layout = this.savedLayout(request.layout?.id);
    // As when a cloud export from before the last start is made here instead.
    if (request.layout && !layout) throw new Error("That layout no longer exists.");
    const { template } = request;
    if (this.shown.userEdit?.updatedAt === clip.userEdit?.updatedAt) return { template, layout };
    return {
      layout: layout?.id === effectiveEdit(clip).layoutId ? undefined : layout,
      template: template === clip.template ? undefined : template,
    };
  }

  /** The clip whose file shows what was asked for already; undefined when another has to be made. */
  private async videoAsAsked({ layout }: Look): Promise<ClipRecord | undefined> {
    const { layouts, account } = this.use.services;
    const clip = this.shown;
    if (this.request.settings || clipNeedsExport(clip, layouts.getLayouts())) return undefined;
    const isInLayout = layoutIdOfFile(clip) === (layout?.id ?? clip.userEdit?.selectedLayoutId ?? null);
    // A file that does not tell whether it shows a face may have one. A new one tells it.
    const mayGo = !showsTrader(clip) || account?.state.mediaTracksConsented();
    return isInLayout && mayGo && (await hasExportedFile(clip)) ? clip : undefined;
  }

  private async render(look: Look, inCloud: CloudChoice): Promise<ClipRecord> {
    const { store, account, shell } = this.use.services;
    const { media, events } = this.use;
    const exportedBy = account?.session.accountId ?? null;
    const owner = account?.state.ownerOfClips ?? null;
    const trigger = this.isAutomatic ? "automatic" : "manual";
    await media.adopt(this.latest);
    // Once the application quits, no export is noted that the next start would call interrupted.
    this.stopped.throwIfAborted();
    const { clip, layout } = await this.begin(look);
    const order = await this.orderOf(clip, layout);
    const signal = AbortSignal.any([this.stopped, this.replaced.signal]);
    const { completed, result, fromCloud } = await renderOrder(this.use, order, inCloud, signal);
    await account?.activity
      .recordExport(completed, trigger, exportedBy)
      .catch(() => console.warn("[activity] Export event could not be saved locally."));
    if (!fromCloud) void this.upload(asExported(completed, clip), owner);

    const isSizeChosen = this.request.settings !== undefined;
    for (const notice of exportedNotices(completed, result, fromCloud, isSizeChosen)) events.notify(notice);
    // By itself a file manager would cover the chart, and take the keyboard from whoever trades there.
    if (order.settings.revealWhenDone && !this.isAutomatic) shell.revealInFolder(result.outputPath);
    return store.getClip(clip.id) ?? completed;
  }

  /** Notes on the clip that it is exported. Answers it with the edit that the video shows, and the layout. */
  private async begin({ template, layout: asked }: Look) {
    const { store, clips, layouts } = this.use.services;
    const { isAutomatic, renderRevision } = this;
    let layout = asked;
    let shown = this.clip;
    const stored = await clips.apply(this.clip.id, (latest) => {
      // Until now footage was copied, perhaps for minutes.
      shown = this.asked ?? latest;
      // The default is for clips that nobody has edited.
      const isUntouched = isAutomatic && !latest.userEdit;
      layout ??= isUntouched
        ? this.savedLayout(store.getSettings().defaultLayoutId)
        : chosenLayout(layouts, shown);
      return {
        renderRevision,
        template: this.asked ? latest.template : (template ?? latest.template),
        layoutId: layout && (isAutomatic ? layout.id : latest.layoutId),
        status: "rendering",
        // Quitting may cut it off.
        awaitsExport: isAutomatic || undefined,
        failureReason: undefined,
      };
    });
    // With the receipt of its own edit, which tells the cloud whether a newer one has been saved since.
    const { userEdit, cloudProject } = shown;
    // Another computer may have left the voice out since that edit was on the stage.
    const isMute = stored.autoEdit?.isVoiced === false;
    const autoEdit = isMute ? withVoice(shown, false) : shown.autoEdit;
    const clip = { ...stored, userEdit, autoEdit, cloudProject, template: template ?? shown.template };
    return { clip, layout };
  }

  private async orderOf(clip: ClipRecord, layout: ClipLayout | undefined): Promise<RenderOrder> {
    const { store } = this.use.services;
    const { template } = clip;
    const chosen =
      this.request.settings ?? (this.isAutomatic ? undefined : keptChoices(clip.lastExport, this.posted));
    const settings = normalizeExportSettings({
      ...store.getSettings().exportSettings,
      includeCameraAudio: isVoiced(clip),
      ...chosen,
    });
    const plan = await planExport(this.use.services, clip, template, layout, settings);
    const { directory, outputPath } = plan.destination;
    // A clip whose folder was renamed this moment must not get an empty one in its place.
    await mkdir(directory, { recursive: !clip.vault }).catch((error) => {
      if (isNodeError(error, "EEXIST")) return;
      throw new Error(
        `Velmora could not write to ${directory}: ${describeError(error)}. The clip's folder may have been moved or deleted.`,
      );
    });
    const ownLayout = this.savedLayout(clip.userEdit?.selectedLayoutId);
    const source = withNotedCamera({ ...clip, recordedSize: plan.recordedSize }, ownLayout);
    return { clip: source, template, layout, settings, byDefault: chosen === undefined, outputPath };
  }

  /** Says on the clip why it has no new video, and rejects where that is a failure. */
  private async endWithout(error: unknown): Promise<ClipRecord> {
    const { id } = this.clip;
    const { account, clips } = this.use.services;
    const { cloud, events } = this.use;
    if (this.stopped.aborted) {
      await clips.assertKept(id);
      // The next start tells of an export that quitting cut off.
      throw error;
    }
    // The clip stays "rendering": the request to the cloud is saved, and the export ends when that is answered.
    if (outcomeOf(error) === "pending") {
      events.notify({
        level: "info",
        title: "Reconnecting to cloud",
        message: describeError(error),
        clipId: id,
      });
      return this.latest;
    }
    if (!(await cloud?.renders.isSaved(id)))
      await account?.cloud.giveUpExport(id, this.renderRevision).catch(() => {});
    const isCancelled = this.replaced.signal.aborted || outcomeOf(error) === "withdrawn";
    if (!isCancelled) console.error(`[render] ${id} was not exported:`, error);
    // Whatever was being read or written then, it is the drive that the trader has to bring back.
    const stored = this.use.services.store.getClip(id);
    const isAway = stored !== undefined && (await isFolderAway(stored));
    const failure = isAway ? new Error(FOLDER_IS_AWAY, { cause: error }) : error;
    const failed = { status: "failed", failureReason: describeError(failure) } as const;
    await clips
      .apply(id, (latest) => {
        if (latest.renderRevision !== this.renderRevision) return undefined;
        return isCancelled ? cancelledExport(latest) : failed;
      })
      // Fails with that reason when the clip is gone. Where a full disk took no record, the failure itself is told.
      .catch(() => this.latest);
    if (isCancelled) return this.latest;
    throw failure;
  }

  private upload(exported: ClipRecord, owner: string | null): Promise<void> {
    return uploadExport(this.use.services.account, this.use.events, exported, owner, this.renderRevision);
  }

  private savedLayout(id: string | undefined): ClipLayout | undefined {
    return id ? this.use.services.layouts.getLayout(id) : undefined;
  }

  /** What the clip's public video was made from. */
  private get posted(): ExportOrigin | undefined {
    return this.use.services.account?.cloud.view(this.clip.id).posted_origin;
  }
}
