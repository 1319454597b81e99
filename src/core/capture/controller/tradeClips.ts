import { exists } from "#core/common/index.ts";
import { clipIdForSession } from "#core/library/index.ts";
import type { ClipRecord, ListedClip, SegmentRef } from "#model/clip.ts";
import { withCarriedEdit } from "#model/editing/laterFootage.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { tickerOf, withTickerOf } from "#model/trades.ts";
import { differentSizes } from "#model/windowSizes.ts";
import { present } from "../trades/fieldChecks.ts";
import { type Delivery, footageMissingFrom, mergeSegmentRefs, shownInBoth } from "../trades/footage.ts";
import { landedClip, withTrade } from "../trades/landedClip.ts";
import { hasConfirmedExit, rebuiltClip } from "../trades/recoveredClip.ts";
import type { Trade } from "../trades/trade.ts";
import { provisionalClip } from "../trades/tradeClip.ts";
import type { Announcer } from "./announcer.ts";
import type { CameraSession } from "./cameraSession.ts";
import type { CaptureControllerOptions, CaptureLibrary } from "./collaborators.ts";
import type { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import type { SessionSettings } from "./sessionSettings.ts";

/** On a drive that was just pulled neither footage nor camera are found, but both will be back. */
const isWithinReach = async (segments: SegmentRef[]): Promise<boolean> =>
  segments.length === 0 || (await exists(segments[0]!.path)) || exists(segments.at(-1)!.path);

/** Writes the library's records of trades: a provisional one at the close, and the footage once it is delivered. */
export class TradeClips {
  constructor(
    private readonly library: CaptureLibrary,
    private readonly settings: SessionSettings,
    private readonly camera: CameraSession,
    private readonly snapshots: OpenTradeSnapshots,
    private readonly announcer: Announcer,
    private readonly options: Pick<CaptureControllerOptions, "vault" | "createThumbnail">,
  ) {}

  /** The trade as a clip without footage. */
  describe(trade: Trade): ClipRecord {
    return this.named(provisionalClip(clipIdForSession(trade.id), trade, this.settings.framing));
  }

  /** False when the library's file could not be read: it may hold any trade of an earlier run. */
  get isLibraryKnown(): boolean {
    return !this.library.isUnread;
  }

  /** One from the cloud shows only what another computer has made of the trade, and gives way to the trade itself. */
  private recordOf(sessionId: string): ClipRecord | undefined {
    const clip = this.library.getClip(clipIdForSession(sessionId));
    return clip?.cloudSource ? undefined : clip;
  }

  isStored(sessionId: string): boolean {
    return this.recordOf(sessionId) !== undefined;
  }

  hasFootage(sessionId: string): boolean {
    return Boolean(this.recordOf(sessionId)?.segments.length);
  }

  /** Whether the library lacks some of this footage, and would take it. */
  wants({ sessionId, segments }: Delivery): boolean {
    const owned = this.recordOf(sessionId)?.segments ?? [];
    return (
      !this.library.isClipDeleted(clipIdForSession(sessionId)) &&
      footageMissingFrom(owned, segments).length > 0
    );
  }

  /** Whether this computer has recorded the trade, and not another one that shares the folder. */
  isOwn(delivery: Delivery): boolean {
    return this.isAwaited(delivery) || (this.isSettled(delivery.sessionId) && !this.wants(delivery));
  }

  /** Whether the trade was under way, or its clip still lacked its footage, when the library was last in use. */
  isAwaited({ sessionId }: Delivery): boolean {
    const clip = this.recordOf(sessionId);
    // Another computer's clip came here in its folder.
    const isWithoutFolder = clip !== undefined && !clip.vault;
    return isWithoutFolder || this.snapshots.left?.sessionId === sessionId;
  }

  /** Whether nobody will ask for the capture cache's footage of this trade again. */
  isSettled(sessionId: string): boolean {
    const clip = this.recordOf(sessionId);
    // While the library cannot be written, the next start may have to find the clip in the cache again.
    if (!this.isLibraryKnown || this.library.getLastWriteError()) return false;
    if (!clip) return this.library.isClipDeleted(clipIdForSession(sessionId));
    return clip.segments.length > 0 && this.options.vault?.isAdopted(clip) === true;
  }

  /** The record of a trade that has just closed; footage from before a helper restart stays on it. */
  async saveClosed(trade: Trade): Promise<void> {
    const stored = this.recordOf(trade.id);
    const { framing } = this.settings;
    const clip = stored ? withTrade(stored, trade, framing, stored.segments) : this.describe(trade);
    await this.save(clip, "clip-created");
  }

  async fail(sessionId: string, failureReason: string): Promise<void> {
    const clip = this.recordOf(sessionId);
    if (clip) await this.save({ ...clip, status: "failed", failureReason }, "clip-updated");
  }

  /**
   * Puts the footage on its clip and into the clip's folder, and answers the clip: nothing when the user has deleted
   * it, and as it was when there is no footage at all.
   */
  async land(delivery: Delivery, trade: Trade | undefined): Promise<ClipRecord | undefined> {
    const { library, options } = this;
    const { sessionId, segments } = delivery;
    const id = clipIdForSession(sessionId);
    if (library.isClipDeleted(id)) return undefined;
    const stored = this.recordOf(sessionId);
    const left = this.snapshots.left?.sessionId === sessionId ? this.snapshots.left : undefined;
    const hasGrown = this.wants(delivery);
    // A snapshot can outlive its trade, as on a full disk or in a crash.
    const isUnfinished = trade ?? (stored && !hasConfirmedExit(stored, sessionId) && left);
    if (!hasGrown && !(isUnfinished && stored?.segments.length)) return stored;

    const { framing } = this.settings;
    const record =
      stored ?? (trade ? this.describe(trade) : this.named(rebuiltClip(id, delivery, left, framing)));
    // On a full disk this fails. The footage is taken all the same, and the record is then written again.
    if (!stored) await this.save(record, "clip-created", trade).catch(() => {});
    const footage = mergeSegmentRefs(record.segments, segments);
    const camera = hasGrown ? await this.camera.find(buildMediaTimeline(footage)) : undefined;
    if (!(await isWithinReach(segments)))
      throw new Error(
        "Its footage cannot be reached. Velmora looks for it again when its window comes to the front.",
      );
    const region = shownInBoth(record.region, delivery.region);
    const seenAndHeard = camera && { filmed: undefined, voiced: undefined, ...camera };
    const adopted = await this.moveIntoOwnFolder({ ...record, region, segments: footage, ...seenAndHeard });
    // The next start of the application tries again.
    const still = adopted.thumbnailPath
      ? undefined
      : await options.createThumbnail?.(adopted).catch(() => undefined);

    // The copy can take minutes, in which the user may have renamed, edited or deleted the clip.
    const current = this.recordOf(sessionId);
    if (!current) return undefined;
    const windowSizes = differentSizes([...(current.windowSizes ?? []), ...(delivery.windowSizes ?? [])]);
    const status = hasGrown ? "raw" : current.status;
    const isFinished = status === "raw" && trade?.stage !== "open";
    const landed: ClipRecord = present({
      ...landedClip(current, delivery, { trade, left, framing }, adopted.segments),
      region: adopted.region,
      awaitsLook: (hasGrown && delivery.mayShowPanel) || current.awaitsLook,
      windowSizes,
      webcamPath: adopted.webcamPath,
      webcamOffsetSeconds: adopted.webcamOffsetSeconds,
      webcamHasAudio: adopted.webcamHasAudio,
      filmed: adopted.filmed,
      voiced: adopted.voiced,
      vault: adopted.vault,
      thumbnailPath: still ?? current.thumbnailPath,
      // A video that was joined from the earlier footage alone is too short now.
      rawPath: hasGrown ? undefined : current.rawPath,
      status,
      awaitsExport: (isFinished && library.getSettings().autoExportEnabled) || undefined,
      failureReason: undefined,
    });
    const clip = withCarriedEdit(current, landed);
    await this.save(clip, "clip-updated", trade);
    if (library.isClipDeleted(id)) return undefined;
    await options.vault?.writeSidecar(library.getClip(id) ?? clip);
    return clip;
  }

  /** The clip with the ticker that was typed for another recording of its position. */
  private named(clip: ClipRecord): ClipRecord {
    if (!clip.continuesClipId) return clip;
    const isTyped = (other: ListedClip) => !other.merge && withTickerOf(other, clip) !== undefined;
    const [typed] = this.library.getClips(isTyped);
    return typed ? { ...clip, ...withTickerOf(typed, clip) } : clip;
  }

  /** A clip is never lost or failed because its copy failed. */
  private async moveIntoOwnFolder(clip: ClipRecord): Promise<ClipRecord> {
    const { announcer } = this;
    try {
      const adopted = (await this.options.vault?.adopt(clip))?.clip ?? clip;
      const warnings = adopted.vault?.warnings ?? [];
      if (warnings.length > 0)
        announcer.notice("warning", "Some of this clip's footage could not be preserved", warnings.join(" "));
      return adopted;
    } catch (error) {
      const reason = announcer.recordError(error);
      announcer.notice(
        "warning",
        "This clip is saved, but not in a folder of its own",
        `Velmora could not copy ${tickerOf(clip)}'s footage into its own folder, so it still points at the shared capture cache and could be overwritten by a later recording: ${reason}`,
      );
      return clip;
    }
  }

  /**
   * The library holds the record even when it cannot write it down, so the page is told either way. It is not told of the
   * clip of a trade that still runs, which is not to be shown, exported or uploaded yet.
   */
  private async save(clip: ClipRecord, type: "clip-created" | "clip-updated", trade?: Trade): Promise<void> {
    const isShown = trade?.stage !== "open";
    try {
      await this.library.upsertClip(clip);
    } finally {
      const payload = this.library.getClip(clip.id);
      if (payload && isShown) this.announcer.publish({ type, payload });
    }
  }
}
