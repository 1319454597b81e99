import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import type { DesktopEvent, ExportSettingsPatch, Share } from "#contract/desktopApi.ts";
import { CloudRenderFallback, outcomeOf, type RenderOrder } from "#core/cloud/index.ts";
import { describeError, FULL_DISK, isFilledFile, isNodeError } from "#core/common/index.ts";
import { FOLDER_IS_AWAY, isFolderAway } from "#core/library/index.ts";
import { removeUnfinished } from "#core/render/index.ts";
import { type ClipRecord, type ListedClip, remoteClipNeedsDownload } from "#model/clip.ts";
import { withDrawnBoxes, withNotedCamera } from "#model/editing/drawnEdit.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { showsTrader } from "#model/exporting/cameraConsent.ts";
import { clipNeedsExport, layoutIdOfFile } from "#model/exporting/exportFreshness.ts";
import { cloudExportName } from "#model/exporting/exportName.ts";
import { keptChoices, normalizeExportSettings } from "#model/exporting/exportSettings.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { layoutForClip } from "#model/layouts/layoutCamera.ts";
import { sameData } from "#model/sameData.ts";
import { exportChoicesOf } from "#model/settings.ts";
import { clipName, tickerOf } from "#model/trades.ts";
import { uploadExport } from "./automaticUploads.ts";
import { type ClipMedia, hasSameFootage } from "./clipMedia.ts";
import type { CloudExport, CloudExports } from "./cloud/cloudExports.ts";
import type { LatestEdits } from "./cloud/latestEdits.ts";
import { exportedNotices, localRenderingNotice } from "./exportNotices.ts";
import { type ExportRequest, planExport } from "./exportPlan.ts";
import { asExported, CANCELLED_EXPORT, exportedFields } from "./exportResult.ts";
import type { PageEvents } from "./pageEvents.ts";
import type { Services } from "./services.ts";

type CloudChoice = Pick<RenderOrder, "despiteSwitch">;

interface RunningExport {
  renderRevision: string;
  ended: Promise<ClipRecord>;
  /** Ends an export that nobody has asked for. */
  giveWay?: AbortController | undefined;
  /** The time of the edit that the clip had when it began. */
  edited: string | undefined;
  /** The clip with the edit that is to be shown, once another may have taken its place; absent: the clip as it is. */
  asked?: ClipRecord | undefined;
  /** The queue knows what it is made for. */
  isWished?: boolean;
}

/**
 * Runs exports, one at a time for each clip, and the automatic export of every finished trade, which gives way to what the
 * trader asks for.
 */
export class ClipExporter {
  /** By clip. */
  private readonly running = new Map<string, RunningExport>();
  /** Clips whose footage grew while they were exported. */
  private readonly grown = new Set<string>();

  constructor(
    private readonly services: Pick<
      Services,
      "shell" | "store" | "clips" | "account" | "vault" | "layouts" | "renderer" | "previews" | "remote"
    >,
    private readonly media: ClipMedia,
    private readonly events: PageEvents,
    private readonly cloud?: CloudExports,
    private readonly latest?: Pick<LatestEdits, "bring">,
  ) {}

  /** Exports every trade as soon as capture has finished it, without a click. */
  readonly followCapture = (event: DesktopEvent): void => {
    if (event.type !== "clip-updated" || !event.payload.awaitsExport) return;
    if (this.running.has(event.payload.id)) this.grown.add(event.payload.id);
    else void this.exportByItself(event.payload);
  };

  /** Exports what quitting right after the trade cut off, or what found no room on the disk, or no drive. */
  exportLeftBehind(): void {
    const { store } = this.services;
    // An export that is "rendering" though none runs here has been saved for the cloud.
    const isLeft = ({ id, awaitsExport, status }: ListedClip) =>
      awaitsExport === true && status !== "rendering" && !this.running.has(id);
    for (const clip of store.getClips(isLeft))
      if (store.getSettings().autoExportEnabled) void this.exportByItself(clip);
      else this.leaveRaw(clip.id);
  }

  readonly isExporting = (id: string): boolean => this.running.has(id);

  /** The clip is about to be edited here: a video that somebody has asked for before shows it as it is now. */
  readonly keepAsked = (id: string): void => {
    const run = this.running.get(id);
    // After a trade nobody has pressed anything, and the newest edit is shown.
    if (run && !run.giveWay) run.asked ??= this.services.store.getClip(id);
  };

  async export(id: string, request: ExportRequest): Promise<ClipRecord> {
    const { store } = this.services;
    const clip = store.getClip(id);
    if (!clip) throw new Error("The requested clip no longer exists.");
    const before = this.running.get(id);
    const edited = clip.userEdit?.updatedAt;
    const willDo = request.share === "upload" && before?.edited === edited;
    const isAutomatic = request.trigger === "automatic";
    if (before && (willDo || isAutomatic || !before.giveWay)) {
      if (request.share === "upload") return this.uploadAfterRunning(id, request);
      throw new Error("This clip is already rendering.");
    }
    if (request.edit !== undefined && request.edit !== (edited ?? null))
      throw new Error("This clip was edited meanwhile. Look at it before you post it.");
    const run: RunningExport = {
      renderRevision: request.insteadOf ?? randomUUID(),
      giveWay: isAutomatic ? new AbortController() : undefined,
      edited,
      asked: request.asked,
      ended: Promise.resolve(clip),
    };
    this.running.set(id, run);
    // An automatic export that goes on in the cloud since the last start does not run here.
    const isInCloud = clip.awaitsExport && clip.status === "rendering" && !isAutomatic;
    const begun =
      before || isInCloud
        ? this.exportInstead(run, clip, request, before)
        : this.exportNow(run, clip, { ...request, replaced: run.giveWay?.signal });
    run.ended = begun.finally(() => {
      if (this.running.get(id) !== run) return;
      this.running.delete(id);
      const latest = store.getClip(id);
      if (this.grown.delete(id) && latest && !hasSameFootage(latest, clip)) void this.exportByItself(latest);
    });
    return run.ended;
  }

  /** Ends the clip's automatic export, here or in the cloud. An upload that was to follow that one follows this. */
  private async exportInstead(
    run: RunningExport,
    clip: ClipRecord,
    request: ExportRequest,
    before: RunningExport | undefined,
  ): Promise<ClipRecord> {
    const { id } = clip;
    const queue = this.services.account?.cloud;
    const isAwaited = (await queue?.awaitedExports())?.some(([clipId]) => clipId === id);
    const share = request.share ?? (isAwaited ? "upload" : undefined);
    if (share) await this.wish(id, run.renderRevision, share);
    run.isWished = true;
    before?.giveWay?.abort();
    await this.cloud?.renders.abandon(id);
    await before?.ended.catch(() => {});
    await this.services.clips.apply(id, ({ status }) =>
      status === "rendering" ? CANCELLED_EXPORT : undefined,
    );
    return this.exportNow(run, clip, { ...request, share });
  }

  /** As after every trade, the clip is being exported already. That video will do, unless the clip is edited meanwhile. */
  private async uploadAfterRunning(id: string, request: ExportRequest): Promise<ClipRecord> {
    const { store, account, layouts } = this.services;
    const { renderRevision, ended } = this.running.get(id)!;
    await this.wish(id, renderRevision, "upload");
    const clip = await ended.then(() => store.getClip(id));
    if (!clip) throw new Error("The requested clip no longer exists.");
    // Another export has taken its place.
    if (this.running.has(id)) return this.uploadAfterRunning(id, request);
    const isOutdated = clip.status === "ready" && clipNeedsExport(clip, layouts.getLayouts());
    return isOutdated && account?.cloud.takesUnasked(id, false) ? this.export(id, request) : clip;
  }

  private async exportNow(run: RunningExport, clip: ClipRecord, request: ExportRequest): Promise<ClipRecord> {
    const { id } = clip;
    const { share } = request;
    const { renderRevision } = run;
    if (remoteClipNeedsDownload(clip))
      throw new Error("Download the editable cloud recording before exporting.");
    if (!clip.cloudSource) await assertHasFootage(clip);
    // Until then nobody is signed in, and the clip would be exported here.
    await this.services.account?.state.hydrate();
    const inCloud = this.goesToCloud(clip, request);
    if (!(inCloud && (await this.cloud?.renders.hasPending(id)))) {
      if (share && !run.isWished) await this.wish(id, renderRevision, share);
      const latest = await this.withLatestEdit(run, clip, request);
      const made = share === "post" && (await this.videoAsAsked(run, id, latest));
      if (!made) return this.render(run, this.services.clips.current(id), latest, inCloud);
      const { account } = this.services;
      await uploadExport(
        account,
        this.events,
        { ...made, renderRevision },
        account?.state.ownerOfClips ?? null,
      );
      return this.services.clips.current(id);
    }
    if (share === "upload" && clip.renderRevision) await this.wish(id, clip.renderRevision, share);
    else if (request.trigger !== "automatic")
      this.events.notify({
        level: "info",
        title: "Cloud export already running",
        message:
          "This clip already has a cloud export in progress. Wait for it to finish, or cancel it from the clip card, before exporting again.",
        clipId: id,
      });
    return clip;
  }

  /** The clip whose file shows what was asked for already; undefined when another has to be made. */
  private async videoAsAsked(
    { asked }: RunningExport,
    id: string,
    { settings, layout }: ExportRequest,
  ): Promise<ClipRecord | undefined> {
    const clip = asked ?? this.services.clips.current(id);
    if (settings || clipNeedsExport(clip, this.services.layouts.getLayouts())) return undefined;
    const isInLayout = layoutIdOfFile(clip) === (layout?.id ?? clip.userEdit?.selectedLayoutId ?? null);
    // The public version may lack the voice that a later file has.
    const { includeCameraAudio: hasVoice = true } = clip.lastExport?.settings ?? {};
    const isAsQuiet = !hasVoice || this.keptChoices(clip).includeCameraAudio !== false;
    // Of a file of an earlier build nobody knows that it shows no face. A new one says so.
    const mayGo = !showsTrader(clip) || this.services.account?.state.mediaTracksConsented();
    return isInLayout && isAsQuiet && mayGo && (await isFilledFile(clip.exportPath)) ? clip : undefined;
  }

  /**
   * Where another computer has edited the clip since, its new edit names the look that the request had from the old one. A
   * layout that was changed there is drawn as it looks now.
   */
  private async withLatestEdit(
    run: RunningExport,
    before: ClipRecord,
    request: ExportRequest,
  ): Promise<ExportRequest> {
    await this.latest?.bring([before.id], request.share === "post");
    const { userEdit } = run.asked ?? this.services.clips.current(before.id);
    const { template } = request;
    const layout = this.savedLayout(request.layout?.id);
    // As when a cloud export from before the last start is made here instead.
    if (request.layout && !layout) throw new Error("That layout no longer exists.");
    if (userEdit?.updatedAt === before.userEdit?.updatedAt) return { ...request, layout };
    return {
      ...request,
      layout: layout?.id === effectiveEdit(before).layoutId ? undefined : layout,
      template: template === before.template ? undefined : template,
    };
  }

  /** Deletes what exports that the last exit cut off had written of their videos. */
  async clearInterrupted(): Promise<void> {
    const { store, vault } = this.services;
    for (const clip of store.listClips())
      if (!clip.cloudSource) await removeUnfinished(vault.exportsDirectoryFor(clip));
  }

  /** The layout that is asked for, or else the one that the saved edit names. */
  chosenLayout({ userEdit }: ClipRecord, id = userEdit?.selectedLayoutId): ClipLayout | undefined {
    const layout = this.savedLayout(id);
    if (id && !layout) throw new Error("That layout no longer exists. Choose another layout in the editor.");
    return layout;
  }

  private savedLayout(id: string | undefined): ClipLayout | undefined {
    return id ? this.services.layouts.getLayout(id) : undefined;
  }

  private keptChoices({ id, lastExport }: ClipRecord): ExportSettingsPatch {
    return keptChoices(lastExport, this.services.account?.cloud.view(id).posted_origin);
  }

  /** Undefined where the export is made here. The switch counts as it is when the export is asked for. */
  private goesToCloud(clip: ClipRecord, { trigger, settings }: ExportRequest): CloudChoice | undefined {
    const { store, account } = this.services;
    const stored = store.getSettings();
    const { exportMode } = exportChoicesOf(stored, account?.session.accountId ?? null);
    const chosen = trigger === "automatic" ? undefined : (settings?.exportMode ?? exportMode);
    const isForCloud = chosen ? chosen === "cloud" : stored.cloudRenderingEnabled;
    return clip.cloudSource || isForCloud ? { despiteSwitch: !stored.cloudRenderingEnabled } : undefined;
  }

  private async exportByItself(clip: ClipRecord): Promise<void> {
    const { store } = this.services;
    try {
      await this.export(clip.id, { trigger: "automatic" });
    } catch (error) {
      if (this.media.work.signalOf(clip.id).aborted || !store.getClip(clip.id)) return;
      const mayFollow = isNodeError(error, FULL_DISK) || (await isFolderAway(clip));
      if (!mayFollow) this.leaveRaw(clip.id);
      this.events.notify({
        level: "error",
        title: "Automatic export failed",
        message: `${tickerOf(clip)}: ${describeError(error)}`,
        clipId: clip.id,
      });
    }
  }

  private leaveRaw(id: string): void {
    const change = ({ awaitsExport }: ClipRecord) => awaitsExport && { awaitsExport: undefined };
    void this.services.clips.apply(id, change).catch(() => {});
  }

  private async wish(id: string, renderRevision: string, share: Share): Promise<void> {
    const { account, store } = this.services;
    if (!account || account.state.refusalOfClips())
      return this.events.notify({
        level: "warning",
        title: `${clipName(store.getClip(id)!)} stays on this computer`,
        message: "Cloud sync is off. The clip is exported all the same.",
        clipId: id,
      });
    // If the journal cannot be written now, the wish holds until the application ends.
    await account.cloud.awaitExport(id, renderRevision, share === "post").catch(() => {});
  }

  private async render(
    run: RunningExport,
    clip: ClipRecord,
    request: ExportRequest,
    inCloud: CloudChoice | undefined,
  ): Promise<ClipRecord> {
    const { renderRevision } = run;
    const signal = this.media.work.signalOf(clip.id);
    const { replaced = signal } = request;
    try {
      return await this.renderAs(run, clip, request, inCloud, AbortSignal.any([signal, replaced]));
    } catch (error) {
      if (signal.aborted) {
        await this.services.clips.assertKept(clip.id);
        // The next start tells of an export that quitting cut off.
        throw error;
      }
      // The clip stays "rendering": the request to the cloud is saved, and the export ends when that is answered.
      if (outcomeOf(error) === "pending") {
        this.events.notify({
          level: "info",
          title: "Reconnecting to cloud",
          message: describeError(error),
          clipId: clip.id,
        });
        return this.services.clips.current(clip.id);
      }
      if (!(await this.cloud?.renders.isSaved(clip.id)))
        await this.services.account?.cloud.giveUpExport(clip.id, renderRevision).catch(() => {});
      const isCancelled = replaced.aborted || outcomeOf(error) === "withdrawn";
      if (!isCancelled) console.error(`[render] ${clip.id} was not exported:`, error);
      const failed = isCancelled
        ? CANCELLED_EXPORT
        : ({ status: "failed", failureReason: describeError(error) } as const);
      await this.services.clips
        .apply(clip.id, (latest) => (latest.renderRevision === renderRevision ? failed : undefined))
        // Fails with that reason when the clip is gone. Where a full disk took no record, the failure itself is told.
        .catch(() => this.services.clips.current(clip.id));
      if (isCancelled) return this.services.clips.current(clip.id);
      throw error;
    }
  }

  private async renderAs(
    run: RunningExport,
    clip: ClipRecord,
    { template: askedTemplate, layout: askedLayout, settings: patch, trigger = "manual" }: ExportRequest,
    inCloud: CloudChoice | undefined,
    signal: AbortSignal,
  ): Promise<ClipRecord> {
    const { store, clips, account, shell } = this.services;
    const exportedBy = account?.session.accountId ?? null;
    const owner = account?.state.ownerOfClips ?? null;
    await this.media.adopt(clip);
    // Once the application quits, no export is noted that the next start would call interrupted.
    signal.throwIfAborted();
    let layout = askedLayout;
    let shown = clip;
    const stored = await clips.apply(clip.id, (latest) => {
      // Until now footage was copied, perhaps for minutes.
      shown = run.asked ?? latest;
      // The default is for clips that nobody has edited.
      const isUntouched = trigger === "automatic" && !latest.userEdit;
      layout ??= isUntouched
        ? this.savedLayout(store.getSettings().defaultLayoutId)
        : this.chosenLayout(shown);
      return {
        renderRevision: run.renderRevision,
        template: run.asked ? latest.template : (askedTemplate ?? latest.template),
        layoutId: layout && (trigger === "automatic" ? layout.id : latest.layoutId),
        status: "rendering",
        // Quitting may cut it off.
        awaitsExport: trigger === "automatic" || undefined,
        failureReason: undefined,
      };
    });

    const template = askedTemplate ?? shown.template;
    // With the receipt of its own edit, which tells the cloud whether a newer one has been saved since.
    const { userEdit, autoEdit, cloudProject } = shown;
    const rendering = { ...stored, userEdit, autoEdit, cloudProject, template };
    const chosen = patch ?? (trigger === "manual" ? this.keptChoices(rendering) : {});
    const settings = normalizeExportSettings({ ...store.getSettings().exportSettings, ...chosen });
    const plan = await planExport(this.services, rendering, template, layout, settings);
    const { directory, outputPath } = plan.destination;
    // A clip whose folder was renamed this moment must not get an empty one in its place.
    await mkdir(directory, { recursive: !rendering.vault }).catch((error) => {
      if (isNodeError(error, "EEXIST")) return;
      throw new Error(
        `Velmora could not write to ${directory}: ${describeError(error)}. The clip's folder may have been moved or deleted.`,
      );
    });

    const ownLayout = this.savedLayout(rendering.userEdit?.selectedLayoutId);
    const source = withNotedCamera({ ...rendering, recordedSize: plan.recordedSize }, ownLayout);
    const order = { clip: source, template, layout, settings, outputPath };
    const began = performance.now();
    const fromCloud = inCloud ? await this.renderInCloud({ ...order, ...inCloud }) : undefined;
    const { completed, result } = fromCloud ?? (await this.renderHere(order, began, signal));
    await account?.activity
      .recordExport(completed, trigger, exportedBy)
      .catch(() => console.warn("[activity] Export event could not be saved locally."));
    if (!fromCloud) void uploadExport(account, this.events, asExported(completed, rendering), owner);

    for (const notice of exportedNotices(completed, result, fromCloud, trigger)) this.events.notify(notice);
    // By itself a file manager would cover the chart, and take the keyboard from whoever trades there.
    if (settings.revealWhenDone && trigger === "manual") shell.revealInFolder(result.outputPath);
    return store.getClip(clip.id) ?? completed;
  }

  /** Nothing when this computer is to render instead. */
  private async renderInCloud(order: RenderOrder): Promise<CloudExport | undefined> {
    const requestMark = `${order.clip.renderRevision?.slice(0, 8)}`;
    const outputPath = cloudExportName(order.outputPath, requestMark);
    const sent = withoutCameraTakenOut(order);
    const inAnotherLayout = !sameData(sent.layout, this.savedLayout(effectiveEdit(order.clip).layoutId));
    try {
      return await this.cloud?.export({ ...sent, outputPath, inAnotherLayout });
    } catch (error) {
      if (!(error instanceof CloudRenderFallback)) throw error;
      this.events.notify({
        level: "warning",
        title: "Rendering on this PC",
        message: error.message,
        clipId: order.clip.id,
      });
      return undefined;
    }
  }

  private async renderHere(
    { clip, template, layout, settings, outputPath }: RenderOrder,
    began: number,
    signal: AbortSignal,
  ) {
    const { clips, renderer, shell, previews } = this.services;
    if (!clip.cloudSource) await previews.makeRoomFor("export", clip);
    const reportProgress = ({ ratio }: { ratio: number }) =>
      this.events.send({ type: "render-progress", payload: { clipId: clip.id, ratio } });
    reportProgress({ ratio: 0 });
    this.events.notify(localRenderingNotice(shell.info.platform, clip));
    const work = [outputPath, reportProgress, settings, signal] as const;
    const drawn = withDrawnBoxes(clip, template, layout);
    const result = layout
      ? await renderer.renderClipWithLayout(drawn, layout, ...work)
      : await renderer.renderClip(drawn, template, ...work);
    const encodeSeconds = (performance.now() - began) / 1000;
    const completedAt = new Date().toISOString();
    const circumstances = {
      layout,
      withoutCamera: effectiveEdit(clip).camera?.hidden,
      completedAt,
      encodeSeconds,
    };
    const completed = await clips.apply(clip.id, (latest) => ({
      ...exportedFields(clip, result, circumstances),
      recordedSize: latest.recordedSize ?? clip.recordedSize,
      thumbnailPath: result.thumbnailPath ?? latest.thumbnailPath,
    }));
    return { completed, result };
  }
}

/** The service draws the camera in a layout's box even where the edit has taken it out, so that box is removed. */
export function withoutCameraTakenOut(order: RenderOrder): RenderOrder {
  const { clip, layout } = order;
  return layout && effectiveEdit(clip).camera?.hidden
    ? { ...order, layout: layoutForClip(layout, clip) }
    : order;
}

export async function assertHasFootage(clip: ClipRecord): Promise<void> {
  if (clip.segments.length > 0 || (await isFilledFile(clip.rawPath))) return;
  if (await isFolderAway(clip)) throw new Error(FOLDER_IS_AWAY);
  throw new Error("This clip has no recorded video segments on disk, so there is nothing to export.");
}
