import { randomUUID } from "node:crypto";
import { dirname, join } from "node:path";
import type { CloudRenderStage, DesktopNotice } from "#contract/desktopApi.ts";
import { type CloudRenderJob, isJobDone, type RenderList } from "#contract/service/renders.ts";
import { isGone, isPassing, toAccountError } from "#core/account/index.ts";
import { describeError, parseTime, type Sleep, systemSleep } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { asEdited, tickerOf } from "#model/trades.ts";
import type { CloudAccount } from "../cloudAccount.ts";
import { toCreateClipRequest } from "../facts/clipRequests.ts";
import { CloudRenderFailure, CloudRenderFallback, outcomeOf } from "../project/failures.ts";
import { layoutForService } from "../project/placedBoxes.ts";
import { findCloudProject } from "../project/savedProject.ts";
import { editFingerprintOf } from "../sources/receipt.ts";
import type { SecretBox } from "../storage/secretBox.ts";
import type { SessionAddressCheck } from "../storage/sessionAddress.ts";
import type { RoomForFiles } from "../storage/verifiedDownload.ts";
import { accountRefusal } from "../sync/queueRules.ts";
import { isBehind, type PreparationHooks, prepareRender, type RenderOrder } from "./preparation.ts";
import { type RenderApi, renderApi } from "./renderApi.ts";
import { RenderRun } from "./renderRun.ts";
import { type CloudRenderJobEntry, SavedRequests } from "./savedRequests.ts";
import { cloudOnlyReason, judged, VERDICTS } from "./verdicts.ts";

const PREPARATION_DEADLINE_MS = 120_000;
const CANCELLED = "Cloud export cancelled.";
const SWITCHED_OFF = "Cloud rendering was switched off.";

/** Stores a job's downloaded video on its clip. Until that has succeeded the request stays saved. */
export type KeepVideo<T = void> = (entry: CloudRenderJobEntry, job: CloudRenderJob) => Promise<T>;

export interface CloudRenderHooks extends PreparationHooks {
  /** Whether the clip's recordings may go to the cloud to be rendered there. */
  mayRender(order: Pick<RenderOrder, "clip" | "despiteSwitch">): boolean;
  /** Whether the clip has another edit by now. */
  isEditedSince(clip: ClipRecord): boolean;
  /** Whether the service may keep them, and the export, in the cloud library. */
  maySync(clip: ClipRecord): boolean;
  progress(clip: ClipRecord, ratio: number, stage: CloudRenderStage): void;
  notice(notice: DesktopNotice): void;
  /** The account's choice for cloud rendering, as the service has it. */
  setting(enabled: boolean): Promise<void>;
  /** `recovered`, `stopped` and `fallback` end a request that goes on in the background, as after a restart. */
  recovered: KeepVideo;
  stopped(entry: CloudRenderJobEntry, message: string): Promise<void>;
  /** The user has cancelled it here. */
  cancelled(entry: CloudRenderJobEntry): Promise<void>;
  fallback(entry: CloudRenderJobEntry, reason: string): Promise<void>;
  /** The export has ended without its video, but its edit may be the newest in the cloud library. Never fails. */
  settleEdit(entry: CloudRenderJobEntry): Promise<void>;
  /** A job that had ended before it was cancelled has put its video into the cloud library. */
  leftInCloud(entry: CloudRenderJobEntry): Promise<void>;
}

interface Options {
  account: CloudAccount & { secretBox: SecretBox; checkSessionAddress: SessionAddressCheck };
  appVersion: string;
  hooks: CloudRenderHooks;
  room: RoomForFiles;
  sleep?: Sleep;
}

/** Exports clips in the cloud. An export that has begun is saved, and goes on after any interruption. */
export class CloudRenderService {
  private readonly saved: SavedRequests;
  private readonly api: RenderApi;
  /** The exports whose footage is being prepared, by clip id. */
  private readonly preparing = new Map<string, AbortController>();
  private readonly active = new Map<CloudRenderJobEntry, AbortController>();
  /** A request is resumed twice a minute, but says each thing once. */
  private readonly told = new WeakMap<object, Set<string>>();
  /**
   * Counts up before and after each write of the setting. A list that was asked for before such a write may tell the
   * old setting.
   */
  private settingWrites = 0;
  private disposed = false;

  constructor(private readonly options: Options) {
    this.saved = new SavedRequests(options.account.directory);
    this.api = renderApi(options.account.api);
  }

  /** The account's recent jobs; none while signed out. */
  async snapshot(): Promise<RenderList> {
    const { accountId, settingWrites } = this;
    if (!accountId) return { jobs: [] };
    const list = await this.api.list();
    if (accountId !== this.accountId) return { jobs: [] };
    if (list.settings && settingWrites === this.settingWrites)
      await this.options.hooks.setting(list.settings.cloud_rendering_enabled);
    await this.saved.rememberSources(accountId, list.jobs);
    return list;
  }

  async setEnabled(enabled: boolean): Promise<void> {
    this.settingWrites++;
    await this.options.account.api.call((client) => client.setCloudRenderingEnabled(enabled));
    this.settingWrites++;
  }

  async hasPending(clipId: string): Promise<boolean> {
    const entry = await this.find(({ clip }) => clip.id === clipId);
    if (entry) assertReplayMetadata(entry);
    return entry !== undefined;
  }

  /** Whether any account has an export of the clip under way. */
  async isSaved(clipId: string): Promise<boolean> {
    await this.saved.loaded;
    return this.preparing.has(clipId) || this.saved.ofClip(clipId).length > 0;
  }

  /**
   * The edits that this computer's exports of the clip save as its newest in the cloud library, until that is settled with
   * what was edited here since.
   */
  async unsettledEdits(clipId: string): Promise<string[]> {
    await this.saved.loaded;
    const { accountId, saved } = this;
    return [...saved.of(accountId), ...saved.withdrawnOf(accountId)]
      .filter(({ clip, syncToCloud }) => clip.id === clipId && syncToCloud)
      .map((entry) => editFingerprintOf(entry));
  }

  /** When the export began, by this computer's clock; null where nobody knows any more. It may be another computer's. */
  async beganAt(jobId: string): Promise<number | null> {
    const job = await this.api
      .read(jobId)
      .catch((error) => (isPassing(toAccountError(error)) ? Promise.reject(error) : undefined));
    const began = parseTime(job?.created_at);
    return began && began - Date.parse(this.options.account.api.serviceTime) + Date.now();
  }

  /** Answers what `keep` answers. */
  async render<T>(order: RenderOrder, keep: KeepVideo<T>): Promise<T> {
    try {
      return await this.run(await this.begin(order), keep);
    } catch (error) {
      const cloudOnly = error instanceof CloudRenderFallback && order.clip.cloudSource;
      throw cloudOnly ? new CloudRenderFailure("ended", cloudOnlyReason(error)) : error;
    }
  }

  /** Goes on with the signed-in account's saved requests. Passes may overlap; none fails. */
  async resume(): Promise<void> {
    if (!(await this.saved.loaded))
      this.tellOnce(this.saved, {
        level: "warning",
        title: "Cloud jobs need attention",
        message: "The local cloud rendering queue could not be read. Check the Cloud rendering page.",
      });
    for (const entry of this.saved.withdrawnOf(this.accountId)) void this.release(entry);
    const { hooks } = this.options;
    for (const entry of this.saved.of(this.accountId)) {
      if (entry.accountId !== this.accountId || !this.saved.has(entry) || this.active.has(entry)) continue;
      await this.run(entry, hooks.recovered)
        .catch((error) => (this.disposed ? undefined : this.settleFailure(entry, error)))
        .catch((error) => console.warn(`[cloud-render] ${describeError(error)}`));
    }
  }

  /**
   * `id` is a job's, or that of a clip whose request may have no job yet. The export ends here at once, even if the
   * service hears of it later. A job of another computer is cancelled at the service only.
   */
  async cancel(id: string): Promise<void> {
    const { hooks } = this.options;
    const entry = await this.find(({ clip, jobId }) => clip.id === id || jobId === id);
    if (!entry && !this.preparing.has(id))
      return void (await this.api
        .cancel(id)
        .catch((error) => (isGone(error) ? undefined : Promise.reject(error))));
    const { told } = await this.withdraw(entry?.clip.id ?? id, entry ? [entry] : []);
    // Told before the service answers, which may know that the export had already ended.
    hooks.notice({
      level: "info",
      title: "Cloud export cancelled",
      message: "The recording stays on this computer.",
      clipId: entry?.clip.id ?? id,
    });
    if (entry) await hooks.cancelled(entry);
    await told;
  }

  /** Ends everything that runs for a deleted clip: no upload and no download goes on, for any account. */
  async abandon(clipId: string): Promise<void> {
    await this.saved.loaded;
    await this.withdraw(clipId, this.saved.ofClip(clipId));
  }

  /** To be called whenever the sign-in or a consent may have changed: an upload asks for nothing until its next file. */
  obeyGate(): void {
    for (const [entry, transfer] of this.active)
      if (entry.accountId !== this.accountId || !this.isCovered(entry)) transfer.abort();
  }

  /** What has yet to be sent is exported here, also where the cloud had been chosen although the switch was off. */
  switchedOff(): void {
    for (const entry of this.saved.of(this.accountId))
      if (entry.despiteSwitch) this.saved.update(entry, { despiteSwitch: false }).catch(() => {});
    this.obeyGate();
    void this.resume();
  }

  /** The saved requests go on at the next start. */
  dispose(): void {
    this.disposed = true;
    this.saved.close();
    for (const work of [...this.preparing.values(), ...this.active.values()]) work.abort();
  }

  private get accountId(): string | null {
    const { session } = this.options.account;
    return this.disposed || session.isLeaving ? null : session.accountId;
  }

  private assertOwner({ accountId }: { accountId: string }): void {
    if (accountId !== this.accountId)
      throw new Error("Cloud render paused until the original account signs in.");
  }

  /** Whether what the request has yet to send may still leave this computer. */
  private isCovered(entry: CloudRenderJobEntry): boolean {
    return entry.submitted || (this.options.hooks.mayRender(entry) && !this.keepsTooMuch(entry));
  }

  private keepsTooMuch({ submitted, syncToCloud, clip }: CloudRenderJobEntry): boolean {
    return !submitted && syncToCloud && !this.options.hooks.maySync(clip);
  }

  private async find(wanted: (entry: CloudRenderJobEntry) => boolean) {
    await this.saved.loaded;
    return this.saved.of(this.accountId).find(wanted);
  }

  private async begin(order: RenderOrder): Promise<CloudRenderJobEntry> {
    const { account, appVersion, hooks } = this.options;
    const { clip, outputPath } = order;
    const pending = await this.hasPending(clip.id);
    const { accountId } = this;
    if (!accountId) throw new CloudRenderFallback("Sign in to use cloud rendering.");
    if (pending || this.preparing.has(clip.id))
      throw new CloudRenderFailure(
        "pending",
        "This clip already has a saved cloud request. Velmora will reconnect automatically. Wait for it to reconnect before starting another cloud export.",
      );

    const preparation = new AbortController();
    const late = () => preparation.abort(new Error("Preparing the footage for the cloud took too long."));
    const deadline = setTimeout(late, PREPARATION_DEADLINE_MS);
    this.preparing.set(clip.id, preparation);
    try {
      hooks.progress(clip, 0, "checking");
      hooks.notice(
        stepNotice(clip, "Preparing footage", "Checking the original recording files before upload."),
      );
      const { localPreview, isBehindCloud, ...prepared } = await prepareRender(order, {
        account,
        hooks,
        signal: preparation.signal,
        onProgress: (ratio) => hooks.progress(clip, ratio, "preparing"),
      }).catch((error) => {
        // The signal's reason says why; the request only says that it was cut off.
        preparation.signal.throwIfAborted();
        throw error;
      });
      this.assertOwner({ accountId });
      preparation.signal.throwIfAborted();
      if (!hooks.mayRender(order)) throw new CloudRenderFallback(SWITCHED_OFF);
      const requestId = randomUUID();
      // A job that syncs saves its recipe as the clip's edit, also over what was saved since, here or elsewhere.
      const isNewest = !isBehindCloud && !hooks.isEditedSince(clip);
      const syncToCloud = isNewest && !order.inAnotherLayout && hooks.maySync(clip);
      const { layout } = prepared.recipe;
      const entry = {
        ...prepared,
        drawnLayout: layout && layoutForService(layout, clip),
        clip,
        accountId,
        requestId,
        outputPath,
        syncToCloud,
        previewPath: localPreview ?? join(dirname(outputPath), `source-preview-${requestId}.mp4`),
        sourceJobId: this.saved.reusableJobId(accountId, clip.id),
        libraryMetadata: syncToCloud ? toCreateClipRequest(asEdited(clip), appVersion) : undefined,
        despiteSwitch: order.despiteSwitch,
        byDefault: order.byDefault,
        announced: false,
      };
      // Active before it is saved, so that `resume` does not start it as well.
      this.active.set(entry, preparation);
      await this.saved.add(entry).catch((error) => {
        this.active.delete(entry);
        throw error;
      });
      return entry;
    } finally {
      clearTimeout(deadline);
      this.preparing.delete(clip.id);
    }
  }

  private async run<T>(entry: CloudRenderJobEntry, keep: KeepVideo<T>): Promise<T> {
    const begun = this.active.get(entry);
    const transfer = begun ?? new AbortController();
    this.active.set(entry, transfer);
    try {
      this.assertOwner(entry);
      if (this.keepsTooMuch(entry)) await this.leaveLibraryOut(entry);
      assertReplayMetadata(entry);
      const job = await this.transfer(entry, transfer.signal, begun === undefined);
      const kept = await keep(entry, job).catch((error) => {
        throw this.saved.has(entry) ? error : new CloudRenderFailure("withdrawn", CANCELLED);
      });
      await this.saved.remove(entry);
      return kept;
    } catch (error) {
      const isOwn = entry.accountId === this.accountId && this.saved.has(entry);
      if (!isOwn || !this.keepsTooMuch(entry)) throw error;
      this.active.delete(entry);
      return await this.run(entry, keep);
    } finally {
      this.active.delete(entry);
    }
  }

  /** While the request waited to be sent, another computer may have saved an edit, which the export would replace. */
  private async keepNewerEdit(entry: CloudRenderJobEntry): Promise<void> {
    const { clip, accountId, syncToCloud, jobId } = entry;
    if (!syncToCloud || jobId) return;
    const project = await findCloudProject(this.options.account.api, clip.id);
    if (isBehind(clip, project, accountId)) await this.leaveLibraryOut(entry);
  }

  /**
   * The cloud library may no longer keep the export, which goes on as a new request that says so. The service cancels the
   * earlier one.
   */
  private async leaveLibraryOut(entry: CloudRenderJobEntry): Promise<void> {
    const earlier = { ...entry, withdrawn: true };
    Object.assign(entry, {
      requestId: randomUUID(),
      announced: false,
      syncToCloud: false,
      // The library's recordings may be gone by now. Those of another computer are nowhere else.
      sourceClipId: entry.clip.cloudSource && entry.sourceClipId,
      ...{ libraryMetadata: undefined, jobId: undefined, sealedUploads: undefined, uploads: undefined },
    });
    await this.saved.add(earlier).catch(() => {});
    void this.release(earlier);
  }

  private async transfer(
    entry: CloudRenderJobEntry,
    signal: AbortSignal,
    hasWaited: boolean,
  ): Promise<CloudRenderJob> {
    const { account, hooks, room, sleep = systemSleep } = this.options;
    const { secretBox, checkSessionAddress } = account;
    try {
      if (hasWaited) await this.keepNewerEdit(entry);
      return await new RenderRun(entry, {
        api: this.api,
        apiOrigin: account.api.origin,
        saved: this.saved,
        secretBox,
        checkSessionAddress,
        room,
        sleep,
        signal,
        assertMayGoOn: () => {
          this.assertOwner(entry);
          signal.throwIfAborted();
          if (!this.isCovered(entry)) throw new CloudRenderFallback(SWITCHED_OFF);
        },
        progress: (ratio, stage) => hooks.progress(entry.clip, ratio, stage),
        tell: (title, sentence) => this.tellOnce(entry, stepNotice(entry.clip, title, sentence)),
      }).run();
    } catch (error) {
      this.assertOwner(entry);
      if (!this.saved.has(entry)) throw new CloudRenderFailure("withdrawn", CANCELLED);
      if (!entry.submitted && !hooks.mayRender(entry)) {
        await this.withdraw(entry.clip.id, [entry]).catch(() => {});
        throw new CloudRenderFallback(SWITCHED_OFF);
      }
      if (this.keepsTooMuch(entry)) throw error;
      const failure = signal.aborted
        ? new CloudRenderFailure(
            "pending",
            "Cloud transfer paused. The saved request will reconnect automatically until its cancellation or completion is confirmed.",
          )
        : judged(error);
      const outcome = outcomeOf(failure);
      if (outcome === "pending") hooks.progress(entry.clip, 0, "reconnecting");
      if (VERDICTS[outcome].isOver) {
        // Otherwise its job would be listed as waiting for its upload for ever.
        if (!entry.submitted) void this.release(entry);
        await this.forget(entry);
      }
      throw failure;
    }
  }

  private async settleFailure(entry: CloudRenderJobEntry, error: unknown): Promise<void> {
    const { hooks } = this.options;
    const clipId = entry.clip.id;
    const message = describeError(error);
    if (error instanceof CloudRenderFallback) {
      const warn = (title: string, text: string) =>
        this.tellOnce(entry, { level: "warning", title, message: text, clipId });
      if (entry.clip.cloudSource) {
        await hooks.stopped(entry, error.reason);
        return warn("Cloud export needs attention", cloudOnlyReason(error));
      }
      return hooks
        .fallback(entry, message)
        .catch((failure) => warn("Local export needs attention", describeError(failure)));
    }
    const { isOver, reconnects, notice } = VERDICTS[outcomeOf(error)];
    if (isOver) await hooks.stopped(entry, message);
    if (reconnects) hooks.progress(entry.clip, 0, "reconnecting");
    if (notice) this.tellOnce(entry, { ...notice, message, clipId });
  }

  /**
   * Ends the clip's work, and notes on disk that its requests are cancelled. `told` resolves when the service has heard
   * of it, or could not be reached.
   */
  private async withdraw(
    clipId: string,
    entries: CloudRenderJobEntry[],
  ): Promise<{ told: Promise<unknown> }> {
    this.preparing.get(clipId)?.abort(new CloudRenderFailure("withdrawn", CANCELLED));
    const saved = entries.map((entry) => this.saved.update(entry, { withdrawn: true }));
    for (const entry of entries) this.active.get(entry)?.abort();
    // The jobs of other accounts are cancelled once their owners have signed in again.
    const own = entries.filter(({ accountId }) => accountId === this.accountId);
    const told = Promise.all(own.map((entry) => this.release(entry)));
    await Promise.all(saved);
    return { told };
  }

  /** Cancels the request's job at the service. It would go on, and might put its video into the cloud library. */
  private async release(entry: CloudRenderJobEntry): Promise<void> {
    const { syncToCloud, withdrawn, announced } = entry;
    try {
      const mayHaveJob = withdrawn && announced !== false;
      const jobId = entry.jobId ?? (mayHaveJob && (await this.api.create(entry)).job.id);
      if (jobId) await this.api.cancel(jobId);
      if (jobId && syncToCloud && isJobDone(await this.api.read(jobId)))
        await this.options.hooks.leftInCloud(entry);
    } catch (error) {
      if (entry.accountId !== this.accountId) return;
      const failure = toAccountError(error);
      // The next pass tries again, unless the service makes no such job.
      if (!VERDICTS[outcomeOf(error)].isOver && (isPassing(failure) || accountRefusal(failure))) return;
    }
    await this.forget(entry);
  }

  /** Without its request, an edit that the export has saved in the cloud would pass for one of another computer. */
  private async forget(entry: CloudRenderJobEntry): Promise<void> {
    if (entry.submitted && entry.syncToCloud) await this.options.hooks.settleEdit(entry);
    await this.saved.remove(entry);
  }

  private tellOnce(about: object, notice: DesktopNotice): void {
    const told = this.told.get(about) ?? new Set();
    if (!told.has(notice.message)) this.options.hooks.notice(notice);
    this.told.set(about, told.add(notice.message));
  }
}

const stepNotice = (clip: ClipRecord, title: string, sentence: string): DesktopNotice => ({
  level: "info",
  title,
  message: `${tickerOf(clip)} · ${sentence}`,
  clipId: clip.id,
});

function assertReplayMetadata({ jobId, syncToCloud, libraryMetadata }: CloudRenderJobEntry): void {
  if (!jobId && syncToCloud && !libraryMetadata)
    throw new CloudRenderFailure(
      "attention",
      "This older saved cloud request is missing its original library metadata. Your footage is safe; choose On this PC for a local export and contact support to recover the saved cloud request.",
    );
}
