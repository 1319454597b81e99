import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { SerialQueue } from "#core/common/index.ts";
import { clipIdForSession } from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { tickerOf } from "#model/trades.ts";
import type { Delivery } from "../trades/footage.ts";
import type { Trade, TradeStage } from "../trades/trade.ts";
import type { Announcer } from "./announcer.ts";
import type { CameraSession } from "./cameraSession.ts";
import { captureCacheFolder, manifestFolder } from "./captureFolders.ts";
import { takeOverEarlier } from "./earlierRecordings.ts";
import { type FoundFootage, findFootage, lastHelperToFinish, manifestNames } from "./footageOnDisk.ts";
import type { NativeSession } from "./nativeSession.ts";
import type { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import type { SessionSettings } from "./sessionSettings.ts";
import type { TradeClips } from "./tradeClips.ts";

const NO_FOOTAGE = {
  "on-trade":
    "The capture engine reported a completed trade but wrote no video segments. Recording starts when a position is detected, so the trade may have closed before the encoder produced its first segment, or capture stopped first.",
  rolling:
    "The capture engine reported a completed trade but retained no video segments. The rolling buffer may have been too short, or capture stopped before the pre-roll was recorded.",
};

const OUT_OF_REACH =
  "Its footage is on a drive that is not connected. Connect it, and Velmora brings the footage in when its window comes to the front.";

interface Collaborators {
  videosFolder: string;
  native: NativeSession;
  camera: CameraSession;
  clips: TradeClips;
  snapshots: OpenTradeSnapshots;
  settings: SessionSettings;
  announcer: Announcer;
}

/**
 * Owns the footage and the camera of every trade until both are in its clip's folder. To bring them there can take
 * minutes, so it happens in a lane of its own, and the next trade does not wait for it.
 */
export class FootageKeeper {
  /** The trades of this run whose footage is not on their clips yet. */
  private readonly trades = new Map<string, Trade>();
  private readonly lane = new SerialQueue();
  /** Why the newest trade's footage could not be written, as the helper has told. */
  private trouble?: string;
  private readonly manifestFolder: string;

  constructor(private readonly parts: Collaborators) {
    this.manifestFolder = manifestFolder(parts.videosFolder);
  }

  opened(trade: Trade): void {
    this.trades.set(trade.id, trade);
    this.trouble = undefined;
  }

  noteTrouble(reason: string | undefined): void {
    this.trouble = reason;
  }

  closed(trade: Trade): void {
    trade.stage = "closed";
  }

  /** The helper refuses to finish the trade. Its footage may still turn up on disk. */
  async refused(trade: Trade, reason: string): Promise<void> {
    trade.stage = "missing";
    await this.parts.clips.fail(trade.id, reason);
    await this.parts.snapshots.clear(trade.id);
  }

  /** A helper hands over the footage of a trade: when the trade has ended, or when the helper itself is told to end. */
  delivered(delivery: Delivery): void {
    const isPart = this.trades.get(delivery.sessionId)?.stage === "open";
    this.lane
      .run(() => this.take(delivery, isPart))
      .catch((error) => this.tellUnsaved(error))
      .then(() => this.releaseSettled())
      .catch((error) => this.parts.announcer.recordError(error));
  }

  /**
   * Brings the footage that lies on disk at this moment to its clips, and gives up what nobody needs. Called when no
   * helper will hand it over: there is none yet, or the one that recorded it has ended. Answers how many clips grew. A trade
   * that fails stops none behind it; the first failure is thrown.
   */
  async recover({ isFirst = false } = {}): Promise<number> {
    // Listed now, since the next helper may write its own before the lane gets there.
    const manifests = manifestNames(this.manifestFolder);
    const [open, closed] = [this.idsAt("open"), this.idsAt("closed")];
    return this.lane.run(async () => {
      if (isFirst) {
        manifests.push(...(await this.takeOverEarlier()));
        await lastHelperToFinish(this.manifestFolder, manifests);
      }
      const { wanted } = await this.look(manifests);
      const failures: unknown[] = [];
      const take = (delivery: Delivery, isPart = false) =>
        this.take(delivery, isPart).catch((error) => failures.push(error));
      for (const delivery of wanted) await take(delivery, open.includes(delivery.sessionId));
      for (const sessionId of this.abandoned(closed, wanted))
        await take({ sessionId, segments: [], hasGaps: false, isOrphan: true });
      if (failures.length > 0) throw failures[0];
      await this.releaseSettled();
      return wanted.length;
    });
  }

  /** Whether what the camera sees now is written down. In "on-trade" mode nothing is while the user only watches. */
  get keepsCamera(): boolean {
    return this.parts.settings.current.recordMode === "rolling" || this.isBusy;
  }

  /** Deletes what the camera has recorded, unless a clip points at it or a trade may still want it. */
  sweepCamera(): Promise<void> {
    return this.lane.run(async () => {
      if (!this.parts.clips.isLibraryKnown || (await this.releaseSettled()) || this.isBusy) return;
      await this.parts.camera.deleteUnclaimed();
    });
  }

  /**
   * While no trade is open the camera goes on in a new file now and then, and those that no clip needs are deleted. The
   * last one stays: it may hold what the next trade's clip begins with.
   */
  async shortenCamera(): Promise<void> {
    const { camera } = this.parts;
    if (this.isBusy || !camera.isFileLong) return;
    await this.sweepCamera();
    if (camera.isFileLong) camera.beginNewFile();
  }

  /** Whether an earlier run, or a drive that was away, has left footage. */
  get hasLeftovers(): boolean {
    return manifestNames(this.manifestFolder).length > 0;
  }

  /**
   * Lets the helper delete the footage that clips have in their own folders. A look at the disk decides, since a lost
   * helper may have left a part that a clip still lacks. Answers whether there is such a part: its drive may have been
   * away a moment ago.
   */
  async releaseSettled(): Promise<boolean> {
    const { wanted, others } = await this.look(manifestNames(this.manifestFolder));
    await this.release(others);
    return wanted.length > 0;
  }

  get awaitedClipIds(): string[] {
    return this.idsAt("closed").map(clipIdForSession);
  }

  /** Resolves once all footage that was handed over or found so far is on its clips. */
  settled(): Promise<void> {
    return this.lane.run(async () => {});
  }

  /** A trade is running, or still has to get its footage and its camera. */
  private get isBusy(): boolean {
    return [...this.trades.values()].some(isUnderWay);
  }

  /** Whether the trade's clip has footage already. */
  isOnClip({ id }: Trade): boolean {
    return this.parts.clips.hasFootage(id);
  }

  private idsAt(stage: TradeStage): string[] {
    return [...this.trades.values()].filter((trade) => trade.stage === stage).map(({ id }) => id);
  }

  private takeOverEarlier(): Promise<string[]> {
    const { clips, camera, videosFolder } = this.parts;
    return takeOverEarlier(videosFolder, {
      isOwn: (delivery) => clips.isOwn(delivery),
      isAwaited: (delivery) => clips.isAwaited(delivery),
      isPlayed: (path) => camera.isPlayed(path),
    });
  }

  private look(manifests: string[]): Promise<FoundFootage> {
    // A library that could not be read may hold the trades of earlier runs already.
    const isWanted = (delivery: Delivery) =>
      (this.parts.clips.isLibraryKnown || this.trades.has(delivery.sessionId)) &&
      this.parts.clips.wants(delivery);
    return findFootage(this.manifestFolder, manifests, isWanted);
  }

  /**
   * The trades that have ended without their footage being handed over, and the one that was open or waited for its
   * footage when the application last ended, if it has a clip: no more will come than what was `found`.
   */
  private abandoned(closed: string[], found: Delivery[]): string[] {
    const waiting = closed.filter((id) => this.trades.get(id)?.stage === "closed");
    const id = this.parts.snapshots.left?.sessionId;
    if (!id || this.trades.has(id)) return waiting;
    const { clips } = this.parts;
    const hasNone = clips.isStored(id) && !found.some(({ sessionId }) => sessionId === id);
    return clips.hasFootage(id) || hasNone ? [...waiting, id] : waiting;
  }

  /** With `isPart` the delivery is only what a lost helper had of a trade that goes on. */
  private async take(delivery: Delivery, isPart: boolean): Promise<void> {
    const { sessionId } = delivery;
    const trade = this.trades.get(sessionId);
    const isNews = trade !== undefined || this.parts.clips.wants(delivery);
    try {
      const clip = await this.parts.clips.land(delivery, trade);
      if (!this.parts.clips.isSettled(sessionId)) await this.parts.native.keepClipFiles();
      if (isPart) return;
      const isMissing = clip?.segments.length === 0;
      if (trade) trade.stage = isMissing ? "missing" : "landed";
      if (isMissing) return await this.tellMissing(sessionId);
      this.trades.delete(sessionId);
      await this.parts.snapshots.clear(sessionId);
      if (clip && isNews) this.tellSaved(clip);
    } catch (error) {
      if (trade && !isPart) trade.stage = "missing";
      throw error;
    } finally {
      this.parts.announcer.stateChanged();
    }
  }

  /** Lets the helper delete its copy of what a clip has in its own folder: a full disk needs the room for the next trade. */
  private async release(sessionIds: string[]): Promise<void> {
    const isNeeded = (id: string) => {
      const trade = this.trades.get(id);
      return (trade && isUnderWay(trade)) || !this.parts.clips.isSettled(id);
    };
    for (const id of sessionIds) if (!isNeeded(id)) await this.parts.native.releaseTrade(id);
  }

  private tellUnsaved(error: unknown): void {
    const reason = this.parts.announcer.recordError(error);
    this.parts.announcer.notice("error", "Could not save the completed recording", reason);
  }

  private async tellMissing(sessionId: string): Promise<void> {
    const { announcer } = this.parts;
    const clipId = clipIdForSession(sessionId);
    // Every session makes the capture cache: where it is not found, its drive is away.
    if (!existsSync(dirname(captureCacheFolder(this.parts.videosFolder)))) {
      await this.parts.clips.fail(sessionId, OUT_OF_REACH);
      announcer.notice("warning", "This trade's footage cannot be reached", OUT_OF_REACH, clipId);
      return;
    }
    const reason = this.trouble ?? NO_FOOTAGE[this.parts.settings.current.recordMode];
    await this.parts.clips.fail(sessionId, reason);
    await this.parts.snapshots.clear(sessionId);
    announcer.notice("error", "No footage retained for this trade", reason, clipId);
  }

  /** An export that begins by itself tells that the trade is recorded. */
  private tellSaved(clip: ClipRecord): void {
    const title = "Trade recorded";
    if (clip.hasGaps) {
      const news = "was recorded, but the retained footage has a gap. Export it to see what was kept.";
      this.parts.announcer.notice("warning", title, `${tickerOf(clip)} ${news}`, clip.id);
    } else if (!clip.awaitsExport) {
      const news = "is ready to export from your library.";
      this.parts.announcer.notice("success", title, `${tickerOf(clip)} ${news}`, clip.id);
    }
  }
}

const isUnderWay = ({ stage }: Trade): boolean => stage === "open" || stage === "closed";
