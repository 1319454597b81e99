import { clipIdForSession } from "#core/library/index.ts";
import type { ClipRecord, SegmentRef } from "#model/clip.ts";
import type { TradeSession } from "#model/trade.ts";
import { findCameraRecording } from "../camera/cameraFiles.ts";
import { finiteNumber, type JsonRecord, present } from "../trades/fieldChecks.ts";
import { detectGaps, footageSpan, mergeSegmentRefs, parseSegmentRefs } from "../trades/footage.ts";
import { RECOVERY_EVIDENCE, recoveredClip } from "../trades/recoveredClip.ts";
import {
  type FootagePlan,
  planOfInterruptedTrade,
  planOverFootage,
  provisionalClip,
  signedQuantity,
} from "../trades/tradeClip.ts";
import { cameraFolder } from "./captureFolders.ts";
import { bufferingMessage } from "./captureStatus.ts";
import type { CameraFacts } from "./collaborators.ts";
import type { Parts } from "./parts.ts";

const SAVED_SHOWN_MS = 6000;

const NO_FOOTAGE = {
  "on-trade":
    "The capture engine reported a completed trade but wrote no video segments. Recording starts when a position is detected, so the trade may have closed before the encoder produced its first segment, or capture stopped first.",
  rolling:
    "The capture engine reported a completed trade but retained no video segments. The rolling buffer may have been too short, or capture stopped before the pre-roll was recorded.",
};

/** Turns trades into clips: a provisional record at the close, and the footage once the helper has delivered it. */
export class TradeClips {
  /** A clip of this session took the camera recording, so it must outlive the session. */
  cameraClaimed = false;
  private savedTimer?: NodeJS.Timeout;

  constructor(
    private readonly parts: Parts<
      "options" | "library" | "camera" | "board" | "session" | "book" | "levels" | "snapshots"
    >,
  ) {}

  /** The trade as a clip without footage. */
  describe(session: TradeSession): ClipRecord {
    const { book, levels, session: settings } = this.parts;
    const preRollSeconds = settings.preRollSeconds;
    return provisionalClip({
      id: clipIdForSession(session.id),
      session,
      metadata: book.metadata.get(session.id) ?? {},
      preRollSeconds,
      postRollSeconds: settings.current.postRollSeconds,
      template: settings.current.defaultTemplate,
      region: settings.activeRegion,
      levels: levels.describe(session),
      pnlTimeline: book.timelines.pnlTimeline(session.id, preRollSeconds),
      levelTimeline: book.timelines.levelTimeline(session.id, preRollSeconds),
    });
  }

  /** The record of a trade that has just closed; what the library already holds of it stays. */
  describeClosed(session: TradeSession): ClipRecord {
    const clip = this.describe(session);
    const stored = this.parts.library.getClip(clip.id);
    if (!stored) return clip;
    const retained = this.parts.book.retained.get(session.id);
    return {
      ...stored,
      ...clip,
      ...(stored.symbolEditedAt && { symbol: stored.symbol, levels: stored.levels }),
      segments: retained?.segments ?? stored.segments,
      hasGaps: retained?.hasGaps ?? stored.hasGaps,
      openedAt: earlier(clip.openedAt, retained?.openedAt),
    };
  }

  /** Puts the footage of a manifest on its trade's clip. An orphan was found on disk: no helper has reported it. */
  async attach(manifest: JsonRecord, { isOrphan = false } = {}): Promise<void> {
    const { library, board, book, snapshots } = this.parts;
    const sessionId = typeof manifest.sessionId === "string" ? manifest.sessionId : "";
    // The helper has ended, but the trade goes on: this is its footage so far.
    const isStillOpen = book.engine.getActiveSession()?.id === sessionId;
    const incoming = parseSegmentRefs(manifest.segments);
    const clipId = book.clipIds.get(sessionId) ?? clipIdForSession(sessionId);
    if (library.isClipDeleted(clipId)) return snapshots.clear(sessionId);

    const stored = library.getClip(clipId);
    if (!stored && incoming.length === 0) return;
    const record = stored ?? (await this.createFromManifest(clipId, sessionId, manifest, incoming));
    if (!record) return;

    const retained = book.retained.get(sessionId);
    const footage = mergeSegmentRefs(retained?.segments ?? record.segments, incoming);
    if (footage.length === 0) return this.failWithoutFootage(record, sessionId);

    // The helper speaks of its own footage; that of the helper before it begins earlier.
    const isFirstHelper = incoming[0]?.startedAt === footage[0]?.startedAt;
    const toldPreRoll = isFirstHelper ? finiteNumber(manifest.effectivePreRollSeconds) : undefined;
    const ours: Partial<ClipRecord> = present({
      ...this.planFor(sessionId, record, footage, toldPreRoll, isOrphan || isStillOpen),
      ...(await this.findCamera(footage, isOrphan)),
      manifestPath: typeof manifest.manifestPath === "string" ? manifest.manifestPath : record.manifestPath,
      segments: footage,
      hasGaps: manifest.hasGaps === true || retained?.hasGaps === true || detectGaps(footage),
      openedAt: earlier(record.openedAt, retained?.openedAt),
      detection: isOrphan ? recoveredDetection(record) : record.detection,
    });
    if (!isStillOpen) book.timelines.forget(sessionId);
    const adopted = await this.moveIntoOwnFolder({ ...record, ...ours });
    const needsStill = isOrphan || !stored;
    const thumbnailPath = needsStill ? await this.makeStill(adopted) : undefined;

    const clip = await this.saveOver(adopted, { ...ours, ...(thumbnailPath && { thumbnailPath }) });
    if (!clip) return;
    if (isStillOpen) {
      const { segments, openedAt, hasGaps } = clip;
      book.retained.set(sessionId, { segments, openedAt, hasGaps });
      board.publish({ type: "clip-updated", payload: clip });
      return;
    }
    book.retained.delete(sessionId);
    await snapshots.clear(sessionId);
    if (library.isClipDeleted(clipId)) return;
    this.announce(clip, sessionId);
  }

  /**
   * The copy of the footage can take minutes, in which the user may have renamed, edited or deleted the clip: only
   * what the footage decides is written over the record as it is now.
   */
  private async saveOver(adopted: ClipRecord, ours: Partial<ClipRecord>): Promise<ClipRecord | undefined> {
    const { library } = this.parts;
    const { vault } = this.parts.options;
    const current = library.getClip(adopted.id);
    if (!current) return undefined;
    // A recording joined from the footage before this one is too short now.
    const { failureReason: _settled, rawPath: _outgrown, ...kept } = current;
    const clip: ClipRecord = present({
      ...kept,
      ...ours,
      segments: adopted.segments,
      webcamPath: adopted.webcamPath,
      vault: adopted.vault,
      status: "raw",
    });
    await library.upsertClip(clip);
    if (library.isClipDeleted(clip.id)) return undefined;
    await vault?.writeSidecar(clip);
    return clip;
  }

  private async createFromManifest(
    clipId: string,
    sessionId: string,
    manifest: JsonRecord,
    footage: SegmentRef[],
  ): Promise<ClipRecord | undefined> {
    const { library, board, book, snapshots, session } = this.parts;
    // The pill and the last reading speak of the open trade only; another trade must not get its name.
    const isOpenTrade = book.engine.getActiveSession()?.id === sessionId;
    const clip = recoveredClip(
      clipId,
      sessionId,
      manifest,
      footage,
      {
        snapshot: snapshots.find(sessionId),
        metadata: book.metadata.get(sessionId),
        ...(isOpenTrade && { overlay: board.overlay, reading: book.lastReading }),
      },
      { template: session.current.defaultTemplate, region: session.activeRegion },
    );
    book.clipIds.set(sessionId, clipId);
    await library.upsertClip(clip);
    if (library.isClipDeleted(clipId)) return undefined;
    board.publish({ type: "clip-created", payload: clip });
    return clip;
  }

  private planFor(
    sessionId: string,
    record: ClipRecord,
    footage: SegmentRef[],
    toldPreRoll: number | undefined,
    isInterrupted: boolean,
  ): Partial<FootagePlan> & Pick<ClipRecord, "pnlTimeline" | "levelTimeline"> {
    const { engine, timelines } = this.parts.book;
    const trade = engine.getCompletedSession(sessionId);
    if (trade) {
      const preRollSeconds =
        toldPreRoll ?? Math.max(0, trade.openedAt / 1000 - footageSpan(footage).startedAt);
      return {
        ...planOverFootage(trade, footage, preRollSeconds),
        pnlTimeline: timelines.pnlTimeline(sessionId, preRollSeconds) ?? record.pnlTimeline,
        levelTimeline: timelines.levelTimeline(sessionId, preRollSeconds) ?? record.levelTimeline,
      };
    }
    return isInterrupted ? planOfInterruptedTrade(sessionId, record.markers, footage) : {};
  }

  /** An interrupted run's camera recording is deleted with the next session, unless its clip takes it now. */
  private async findCamera(footage: SegmentRef[], isOrphan: boolean): Promise<CameraFacts | undefined> {
    const { camera, options } = this.parts;
    const { startedAt, endedAt } = footageSpan(footage);
    const facts = camera?.describeForClip(startedAt * 1000);
    if (facts) this.cameraClaimed = true;
    if (facts || !isOrphan) return facts;
    const folder = cameraFolder(options.videosFolder);
    return findCameraRecording(folder, startedAt * 1000, endedAt * 1000).catch(() => undefined);
  }

  /** A clip is never lost or failed because its copy failed. */
  private async moveIntoOwnFolder(clip: ClipRecord): Promise<ClipRecord> {
    const { vault } = this.parts.options;
    if (!vault) return clip;
    const { board, camera } = this.parts;
    try {
      // The folder gets a copy of a recording that is still growing, and nobody can record the trade's end again.
      await camera?.savedUntil(footageSpan(clip.segments).endedAt * 1000);
      const { clip: adopted } = await vault.adopt(clip);
      const warnings = adopted.vault?.warnings;
      if (warnings?.length)
        board.notice("warning", "Some of this clip's footage could not be preserved", warnings.join(" "));
      return adopted;
    } catch (error) {
      const reason = board.recordError(error);
      board.notice(
        "warning",
        "This clip is saved, but not in a folder of its own",
        `Velmora could not copy ${clip.symbol}'s footage into its own folder, so it still points at the shared capture cache and could be overwritten by a later recording: ${reason}`,
      );
      return clip;
    }
  }

  private async makeStill(clip: ClipRecord): Promise<string | undefined> {
    if (clip.thumbnailPath) return undefined;
    // The start-up backfill tries again.
    return this.parts.options.createThumbnail?.(clip).catch(() => undefined);
  }

  private async failWithoutFootage(record: ClipRecord, sessionId: string): Promise<void> {
    const { library, board, snapshots, session } = this.parts;
    const failureReason = NO_FOOTAGE[session.current.recordMode];
    const clip: ClipRecord = { ...record, status: "failed", failureReason };
    await library.upsertClip(clip);
    board.publish({ type: "clip-updated", payload: clip });
    board.notice("error", "No footage retained for this trade", failureReason);
    if (!this.isTradeOpen()) board.setOverlay({ mode: "error", message: "No footage retained" });
    await snapshots.clear(sessionId);
  }

  private announce(clip: ClipRecord, sessionId: string): void {
    const { board } = this.parts;
    board.publish({ type: "clip-updated", payload: clip });
    if (clip.hasGaps)
      board.notice(
        "warning",
        "Trade recorded",
        `${clip.symbol} was recorded, but the retained footage has a gap. Export it to see what was kept.`,
      );
    else board.notice("success", "Trade recorded", `${clip.symbol} is ready to export from your library.`);

    if (board.status.phase !== "idle" && !this.isTradeOpen()) this.showSaved(clip);
    if (board.status.activeTradeId === sessionId)
      board.updateStatus({ phase: "buffering", activeTradeId: undefined, message: this.bufferingMessage() });
  }

  private showSaved({ symbol, side, quantity, pnl, pnlUnit }: ClipRecord): void {
    const { board } = this.parts;
    board.setOverlay({
      mode: "saved",
      symbol,
      side,
      quantity: signedQuantity(side, quantity),
      pnl,
      pnlUnit,
    });
    clearTimeout(this.savedTimer);
    this.savedTimer = setTimeout(() => {
      if (board.overlay.mode === "saved")
        board.setOverlay({ mode: "watching", message: this.bufferingMessage() });
    }, SAVED_SHOWN_MS).unref();
  }

  /** A trade that opened meanwhile keeps the pill. */
  private isTradeOpen(): boolean {
    return this.parts.book.engine.getActiveSession() !== undefined;
  }

  private bufferingMessage(): string {
    const { session, board } = this.parts;
    return bufferingMessage(session.current.recordMode, session.autoMode, board.status.chartWatcher);
  }
}

const earlier = (time: string, other: string | undefined): string =>
  other !== undefined && Date.parse(other) < Date.parse(time) ? other : time;

const recoveredDetection = ({ detection }: ClipRecord): ClipRecord["detection"] =>
  present({
    source: "tradingview-position-label" as const,
    confidence: detection?.confidence,
    evidence: [...new Set([...(detection?.evidence ?? []), RECOVERY_EVIDENCE])],
  });
