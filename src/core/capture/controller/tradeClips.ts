import { exists } from "#core/common/index.ts";
import { clipIdForSession } from "#core/library/index.ts";
import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { tickerOf } from "#model/trades.ts";
import { present } from "../trades/fieldChecks.ts";
import { type Delivery, detectGaps, footageMissingFrom, mergeSegmentRefs } from "../trades/footage.ts";
import { layOnFootage, planOverFootage } from "../trades/footagePlan.ts";
import {
  hasConfirmedExit,
  type LeftTrade,
  rebuiltClip,
  recoveredDetection,
  recoveredOnFootage,
} from "../trades/recoveredClip.ts";
import type { Trade } from "../trades/trade.ts";
import { isoTime, provisionalClip } from "../trades/tradeClip.ts";
import type { Announcer } from "./announcer.ts";
import type { CameraSession } from "./cameraSession.ts";
import type { CaptureControllerOptions, CaptureLibrary } from "./collaborators.ts";
import type { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import type { SessionSettings } from "./sessionSettings.ts";

/** Footage that begins more than this after the entry, or ends so long before the exit, lacks a part of the trade. */
const END_TOLERANCE_SECONDS = 2;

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
    return provisionalClip(clipIdForSession(trade.id), trade, this.settings.framing);
  }

  /** False when the library's file could not be read: it may hold any trade of an earlier run. */
  get isLibraryKnown(): boolean {
    return !this.library.isUnread;
  }

  hasFootage(sessionId: string): boolean {
    return Boolean(this.library.getClip(clipIdForSession(sessionId))?.segments.length);
  }

  /** Whether the library lacks some of this footage, and would take it. */
  wants({ sessionId, segments }: Delivery): boolean {
    const id = clipIdForSession(sessionId);
    const owned = this.library.getClip(id)?.segments ?? [];
    return !this.library.isClipDeleted(id) && footageMissingFrom(owned, segments).length > 0;
  }

  /** Whether nobody will ask for the capture cache's footage of this trade again. */
  isSettled(sessionId: string): boolean {
    const id = clipIdForSession(sessionId);
    const clip = this.library.getClip(id);
    // Only the library's file tells the next start of the clip.
    if (!this.isLibraryKnown || this.library.getLastWriteError()) return false;
    if (!clip) return this.library.isClipDeleted(id);
    return clip.segments.length > 0 && this.options.vault?.isAdopted(clip) === true;
  }

  /** The record of a trade that has just closed; footage from before a helper restart stays on it. */
  async saveClosed(trade: Trade): Promise<void> {
    const stored = this.library.getClip(clipIdForSession(trade.id));
    const clip = stored ? this.withTrade(stored, trade, stored.segments) : this.describe(trade);
    await this.save(clip, "clip-created");
  }

  async fail(sessionId: string, failureReason: string): Promise<void> {
    const clip = this.library.getClip(clipIdForSession(sessionId));
    if (clip) await this.save({ ...clip, status: "failed", failureReason }, "clip-updated");
  }

  /**
   * Puts the footage on its clip and into the clip's folder, and answers the clip: nothing when the user has deleted
   * it, and as it was when there is no footage at all.
   */
  async land(delivery: Delivery, trade: Trade | undefined): Promise<ClipRecord | undefined> {
    const { library, options } = this;
    const id = clipIdForSession(delivery.sessionId);
    if (library.isClipDeleted(id)) return undefined;
    const stored = library.getClip(id);
    const hasGrown = this.wants(delivery);
    // A snapshot can outlive its trade, as on a full disk or in a crash.
    const isUnfinished =
      trade ?? (stored && !hasConfirmedExit(stored, delivery.sessionId) && this.leftTrade(delivery));
    if (!hasGrown && !(isUnfinished && stored?.segments.length)) return stored;
    const record = stored ?? (await this.create(id, delivery, trade));

    const footage = mergeSegmentRefs(record.segments, delivery.segments);
    const camera = hasGrown ? await this.camera.claim(buildMediaTimeline(footage)) : undefined;
    if (!(await isWithinReach(delivery.segments)))
      throw new Error(
        "Its footage cannot be reached. Velmora looks for it again when its window comes to the front.",
      );
    const adopted = await this.moveIntoOwnFolder({
      ...this.onFootage(record, delivery, trade, footage),
      ...camera,
    });
    const needsStill = (delivery.isOrphan || !stored) && !adopted.thumbnailPath;
    // The start-up backfill tries again.
    const still = needsStill ? await options.createThumbnail?.(adopted).catch(() => undefined) : undefined;

    // The copy can take minutes, in which the user may have renamed, edited or deleted the clip.
    const current = library.getClip(id);
    if (!current) return undefined;
    const status = hasGrown ? "raw" : current.status;
    const clip: ClipRecord = present({
      ...this.onFootage(current, delivery, trade, adopted.segments),
      ...camera,
      webcamPath: adopted.webcamPath,
      webcamOffsetSeconds: adopted.webcamOffsetSeconds,
      vault: adopted.vault,
      thumbnailPath: still ?? current.thumbnailPath,
      // A recording joined from the footage before this one is too short now.
      rawPath: hasGrown ? undefined : current.rawPath,
      status,
      failureReason: undefined,
    });
    await this.save(clip, "clip-updated", trade);
    if (library.isClipDeleted(id)) return undefined;
    await options.vault?.writeSidecar(library.getClip(id) ?? clip);
    return clip;
  }

  private onFootage(
    record: ClipRecord,
    delivery: Delivery,
    trade: Trade | undefined,
    footage: SegmentRef[],
  ): ClipRecord {
    const clip = trade
      ? this.withTrade(record, trade, footage)
      : recoveredOnFootage(record, delivery, this.leftTrade(delivery), footage);
    const enteredAt = Date.parse(clip.openedAt) / 1000;
    const exitedAt = (trade?.session.closedAt ?? Date.parse(clip.closedAt)) / 1000;
    const lacksAnEnd = (segments: SegmentRef[]) => {
      const { firstStartedAt, lastEndedAt } = buildMediaTimeline(segments);
      return Math.max(firstStartedAt - enteredAt, exitedAt - lastEndedAt) > END_TOLERANCE_SECONDS;
    };
    // The rest may come late, from a helper that was behind.
    const hadGaps = record.hasGaps && !lacksAnEnd(record.segments);
    return {
      ...clip,
      hasGaps: hadGaps || delivery.hasGaps || lacksAnEnd(footage) || detectGaps(footage),
      manifestPath: delivery.manifestPath ?? record.manifestPath,
      detection: delivery.isOrphan ? recoveredDetection(clip) : clip.detection,
    };
  }

  /** What the trade says now, over the stored record; how that is framed, and what the user named, stays. */
  private withTrade(stored: ClipRecord, trade: Trade, footage: SegmentRef[]): ClipRecord {
    const { template, region, hasGaps, symbol, levels } = stored;
    const kept = { template, region, hasGaps, ...(stored.symbolEditedAt && { symbol, levels }) };
    const clip = present({ ...stored, ...this.describe(trade), ...kept });
    if (footage.length === 0) return clip;
    const isOpen = trade.stage === "open";
    if (isOpen) clip.closedAt = isoTime(buildMediaTimeline(footage).lastEndedAt * 1000);
    const laid = layOnFootage(trade.id, clip, footage);
    return isOpen ? laid : { ...laid, ...planOverFootage(trade.session, footage) };
  }

  /** What the last run kept of it, when that did not finish it. */
  private leftTrade({ sessionId }: Delivery): LeftTrade | undefined {
    const { left } = this.snapshots;
    return left?.sessionId === sessionId ? left : undefined;
  }

  private async create(id: string, delivery: Delivery, trade: Trade | undefined): Promise<ClipRecord> {
    // The trade may have closed just now.
    const known = this.library.getClip(id);
    if (known) return known;
    const clip = trade
      ? this.describe(trade)
      : rebuiltClip(id, delivery, this.leftTrade(delivery), this.settings.framing);
    await this.enter(clip, trade);
    return clip;
  }

  /** A full disk must not keep the footage from it, with which it is written again. */
  private enter(clip: ClipRecord, trade?: Trade): Promise<void> {
    return this.save(clip, "clip-created", trade).catch(() => {});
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
   * The library holds the record even when it cannot write it down, so everyone is told either way. Only the clip of a
   * trade that still runs is nobody's to show, export or upload yet.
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
