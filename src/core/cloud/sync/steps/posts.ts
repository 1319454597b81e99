import { z } from "zod";
import type { CloudClipRecord, PublicClip } from "#contract/service/clips.ts";
import { checkAnswer, DesktopApiError, isGone, toDesktopApiError } from "#core/account/index.ts";
import { isoNow, parseTime, SerialQueue } from "#core/common/index.ts";
import { type ClipRecord, exportOriginSchema } from "#model/clip.ts";
import { showsTrader } from "#model/exporting/cameraConsent.ts";
import { hasOtherVoice, withVoice } from "#model/exporting/voice.ts";
import { receiptOf } from "#model/receipts.ts";
import { readCloudProject } from "../../project/savedProject.ts";
import { cameraRefusal } from "../../sources/uploadSource.ts";
import type { Collaborators } from "../collaborators.ts";
import { type EntryPatch, heldVideo, isRunning, type JournalEntry, UNKNOWN_POST } from "../entry.ts";
import { NOT_POSTED, VIDEO_OWED } from "../entryPatches.ts";
import {
  GONE_WITH_IT,
  isAnothersVideo,
  isHeldVideoToBePosted,
  notPosted,
  pageOf,
  postEndedElsewhere,
  postedAs,
  postReasonOver,
  withoutCopy,
} from "../queueRules.ts";
import { deleteCloudClip, tellTrades, tradesOwed, unlessGone } from "./cloudRecord.ts";

/** The service copies the whole video before it answers. */
const POST_DEADLINE_MS = 120_000;
/** By then the service has chosen the video that it copies. */
const CHOICE_DEADLINE_MS = 15_000;
/** The service tells its time in whole seconds. */
const SERVICE_TIME_STEP_MS = 1000;

const MUTED_ELSEWHERE = "Another computer has left your voice out of this clip.";

const isAfterPress = ({ post_seen_at }: JournalEntry, posted_at: string | undefined): boolean =>
  (parseTime(posted_at) ?? 0) > (parseTime(post_seen_at) ?? Number.POSITIVE_INFINITY) + SERVICE_TIME_STEP_MS;

const newestPostsSchema = z.object({ items: z.array(z.object({ id: z.string(), posted_at: z.string() })) });

type PostTools = Pick<
  Collaborators,
  "accountId" | "api" | "journal" | "gate" | "clips" | "siteOrigin" | "clock" | "logger"
>;

/**
 * What puts clips on the creator's public profile, and takes them off it. A clip has one such request at a time: a post
 * that is answered late must not outlast the take-down behind it.
 */
export class Posts {
  private readonly lanes = new Map<string, SerialQueue>();
  /** The service has been asked to post these, and has not answered. */
  private readonly publishing = new Set<string>();
  /** Clips that the trader has just asked to take down or to delete. A later try looks first what was said since. */
  private readonly pressed = new Set<string>();

  private readonly startedAt: number;

  constructor(private readonly use: PostTools) {
    this.startedAt = use.clock.now();
  }

  /** Posts the clip now, and rejects when the service refuses. A post that has failed is not tried again later. */
  post(clipId: string): Promise<PublicClip> {
    const { journal, gate } = this.use;
    const meant = heldVideo(journal.of(clipId));
    const ask = async (hasTold = false): Promise<PublicClip> => {
      const record = await this.recordOf(clipId);
      if (record && (await this.isMutedElsewhere(clipId, record)))
        throw new DesktopApiError({ code: "conflict", message: MUTED_ELSEWHERE, verdict: "trader" });
      const entry = journal.of(clipId);
      if (heldVideo(entry) !== meant || (record && isAnothersVideo(entry, record)))
        throw new DesktopApiError({
          code: "conflict",
          message:
            "Another video has taken its place in your cloud library meanwhile. Look at it before you post it.",
          verdict: "trader",
        });
      // Sync may have been switched off while the service answered.
      if (gate.blockedReason()) throw new DesktopApiError({ code: "cloud_sync_consent_required" });
      this.assertCameraMayShow(clipId, meant);
      const owed = record && !hasTold && tradesOwed(this.use, record);
      if (owed) return tellTrades(this.use, clipId, owed).then(() => ask(true));
      if (entry.take_down) await journal.update(clipId, { take_down: null });
      return this.publish(clipId, record);
    };
    return this.inTurn(clipId, ask);
  }

  isPublishing(clipId: string): boolean {
    return this.publishing.has(clipId);
  }

  /**
   * Until then the service may still make a post that it was asked for before this start, or still choose its video; 0 for
   * never.
   */
  openUntil(clipId: string, step: "made" | "chosen"): number {
    const { journal, clock } = this.use;
    const wasSetBack = clock.now() < this.startedAt;
    const lastsMs = step === "made" ? POST_DEADLINE_MS : CHOICE_DEADLINE_MS;
    return journal.unanswered.has(clipId) && !wasSetBack ? this.startedAt + lastsMs : 0;
  }

  /** The post that was wished for the end of the upload. */
  postAsWished(clipId: string): Promise<void> {
    const { journal, siteOrigin, clock } = this.use;
    const ask = async (hasTold = false): Promise<void> => {
      if (!journal.of(clipId).post) return;
      const record = await this.recordOf(clipId);
      const isNewerPublic = record && (await this.isPostedAnew(clipId, record));
      const isMuted = record && (await this.isMutedElsewhere(clipId, record));
      const entry = journal.of(clipId);
      // It may have been called off while the service answered, and another export be wished for since.
      if (!entry.post || entry.awaited_export) return;
      const ended = postEndedElsewhere(entry, record);
      if (ended || !record) return journal.update(clipId, ended ?? {});
      this.assertCameraMayShow(clipId, entry.post.video ?? heldVideo(entry));
      if (!isHeldVideoToBePosted(entry))
        return journal.update(clipId, notPosted("A newer export took its place before it was posted."));
      if (isNewerPublic && !this.mayBeOwn(clipId, record))
        return journal.update(clipId, {
          ...postedAs({ ...entry, post: null }, record, siteOrigin),
          ...notPosted("Another computer has posted a newer version meanwhile."),
        });
      if (isMuted) return journal.update(clipId, notPosted(MUTED_ELSEWHERE));
      // Another computer may have replaced the export that was to be posted by its own.
      if (entry.source === "export" && isAnothersVideo(entry, record))
        return journal.update(clipId, {
          ...VIDEO_OWED,
          state: "update_pending",
          queued_at: isoNow(clock),
          // It counts as a try: otherwise two computers could replace each other's video for ever.
          post: { ...entry.post, attempts: entry.post.attempts + 1 },
        });
      const owed = !hasTold && tradesOwed(this.use, record);
      // The post may be taken back while the service is told.
      if (owed) return tellTrades(this.use, clipId, owed).then(() => ask(true));
      await this.publish(clipId, record);
    };
    return this.inTurn(clipId, ask);
  }

  /** A clip that the service no longer has is not public either. */
  takeDown(clip_id: string): Promise<void> {
    return this.inTurn(clip_id, async () => {
      const { api, journal, clock, logger } = this.use;
      const entry = journal.get(clip_id);
      // The post is down already, or the trader wants it to stay.
      if (entry && !entry.take_down) return;
      const record = this.pressed.delete(clip_id) || !entry ? undefined : await this.recordOf(clip_id);
      const isAnew = record && (await this.isPostedAnew(clip_id, record));
      if (isAnew && !this.mayBeOwn(clip_id, record)) return journal.update(clip_id, { take_down: null });
      await api.call((client) => client.unpostClip(clip_id)).catch(unlessGone);
      // A new post takes the place of whatever the service may still make.
      const isFinal = journal.of(clip_id).post !== null || this.openUntil(clip_id, "made") <= clock.now();
      if (journal.get(clip_id))
        await this.note(clip_id, {
          ...(isFinal ? NOT_POSTED : { posted: null }),
          ...(isAnew && GONE_WITH_IT),
        });
      logger.info("cloud_clip_unposted", { clip_id });
    });
  }

  /**
   * To be called when the trader wants the clip to be posted. What was removed elsewhere until now ends no wish that comes
   * after it; what is public now, be it another computer's, does once it is removed. Never fails: without a connection,
   * what was known counts.
   */
  async learn(clip_id: string): Promise<void> {
    const { clips, journal, siteOrigin, logger } = this.use;
    const { cloud, posted, post_seen_at } = journal.of(clip_id);
    if (!cloud.cloud_created && !posted && !clips.getListedClip(clip_id)?.cloudSource) return;
    const answer = await this.recordOf(clip_id).then(
      (record) => ({ record }),
      () => undefined,
    );
    const entry = journal.of(clip_id);
    const isLate = entry.post_seen_at !== post_seen_at || entry.post_asked !== null || isRunning(entry);
    if (!answer || isLate) return;
    const { record } = answer;
    const claimsCopy = entry.posted || entry.cloud.cloud_created;
    const found = record
      ? postedAs({ ...entry, post: null, take_down: null }, record, siteOrigin)
      : claimsCopy && withoutCopy(entry);
    if (!found) return;
    const change = record ? (record.post ? "post_found" : "post_gone") : "cloud_copy_gone";
    logger.info("cloud_clip_reconciled", { clip_id, change });
    await this.note(clip_id, found);
  }

  /** To be called when the trader asks to take the clip's post down, or to delete its cloud copy. */
  press(clipId: string): void {
    this.pressed.add(clipId);
  }

  deleteCopy(clipId: string): Promise<void> {
    return this.inTurn(clipId, () => {
      const isLate = !this.pressed.delete(clipId);
      return deleteCloudClip(this.use, clipId, async () => {
        if (isLate && (await this.isChangedElsewhere(clipId)))
          throw new DesktopApiError({
            code: "conflict",
            message:
              "The clip was edited or posted on another computer meanwhile, so its cloud copy was kept.",
            verdict: "trader",
          });
      });
    });
  }

  /**
   * Gives the public copy a poster that came after the post. It never brings back a post that was taken down, nor makes a
   * video public that another computer has uploaded since.
   */
  async renew(clip_id: string): Promise<void> {
    const { api, journal, siteOrigin, logger } = this.use;
    const asked = journal.of(clip_id);
    const record = await api.call((client) => client.getClip(clip_id));
    if (journal.get(clip_id) !== asked) {
      logger.info("cloud_clip_republish_dropped", { clip_id, reason: "entry_changed" });
    } else if (!record.post) {
      logger.info("cloud_clip_reconciled", { clip_id, change: "post_gone" });
      return journal.update(clip_id, postedAs(asked, record, siteOrigin) ?? {});
    } else if (!isAnothersVideo(asked, record)) {
      await this.inTurn(clip_id, async () => {
        const entry = journal.of(clip_id);
        const { posted, take_down } = entry;
        const isSameVideo = posted?.posted_video === null || posted?.posted_video === heldVideo(entry);
        if (isSameVideo && !take_down) await this.publish(clip_id);
      });
    }
    const { posted } = journal.of(clip_id);
    await journal.update(clip_id, {
      posted: posted && { ...posted, republish_owed: false, republish_attempts: 0 },
    });
  }

  /**
   * Whether the video shows a camera without a consent, which may have ended since the upload, or have kept the video from
   * it.
   */
  lacksConsent(clipId: string, video: string | null): boolean {
    const { clips, gate } = this.use;
    const clip = clips.getListedClip(clipId);
    return video !== "raw" && !!clip && showsTrader(clip, video ?? "") && !gate.mediaTracksConsented();
  }

  private assertCameraMayShow(clipId: string, video: string | null): void {
    if (this.lacksConsent(clipId, video)) throw cameraRefusal();
  }

  private async recordOf(clipId: string): Promise<CloudClipRecord | undefined> {
    return this.use.api
      .call((client) => client.getClip(clipId))
      .catch((error) => (isGone(error) ? undefined : Promise.reject(error)));
  }

  /**
   * Whether the video has the trader's voice, though another computer has left it out of the clip since. The export asked the
   * same, but may have had no answer.
   */
  private async isMutedElsewhere(clipId: string, record: CloudClipRecord): Promise<boolean> {
    const { api, clips, journal } = this.use;
    const clip = clips.getClip(clipId);
    const video = clip?.lastExport;
    if (!clip || video?.completedAt !== heldVideo(journal.of(clipId))) return false;
    const isNews = (record.project_revision ?? 0) > this.knownRevision(clipId);
    if (!isNews || !hasOtherVoice(video, { ...clip, autoEdit: withVoice(clip, false) })) return false;
    const { recipe } = await readCloudProject(api, clipId);
    return (recipe as { clip?: Partial<ClipRecord> }).clip?.autoEdit?.isVoiced === false;
  }

  /** The version of the clip's project that this computer has saved or taken over. */
  private knownRevision(clipId: string): number {
    const { accountId, clips, journal } = this.use;
    const { project_revision } = journal.of(clipId).cloud;
    const clip = clips.getClip(clipId);
    return Math.max(project_revision ?? 0, (clip && receiptOf(clip, accountId)?.revision) ?? 0);
  }

  /** Whether the clip was posted since the trader pressed here what waits. */
  private async isPostedAnew(clipId: string, { post, cloud_id }: CloudClipRecord): Promise<boolean> {
    if (!post) return false;
    const { api, journal } = this.use;
    const { items } = checkAnswer(newestPostsSchema, await api.call((client) => client.listMyPostedClips()));
    return isAfterPress(journal.of(clipId), items.find(({ id }) => id === cloud_id)?.posted_at);
  }

  /** Whether that may be the post which was asked for here, and never answered. */
  private mayBeOwn(clipId: string, record: CloudClipRecord): boolean {
    const { journal } = this.use;
    const entry = journal.of(clipId);
    const isUnanswered = entry.post_asked !== null || journal.unanswered.has(clipId);
    return isUnanswered && heldVideo(entry) !== null && !isAnothersVideo(entry, record);
  }

  private async isChangedElsewhere(clipId: string): Promise<boolean> {
    const { journal, clips } = this.use;
    const record = await this.recordOf(clipId);
    const entry = journal.of(clipId);
    if (!record) return false;
    if ((await this.isPostedAnew(clipId, record)) && !this.mayBeOwn(clipId, record)) return true;
    // This computer's own cloud export replaces the video and the edit, too, before it is heard of here.
    const clip = clips.getClip(clipId);
    if (clip?.renderRevision && clip.status !== "ready") return false;
    const known = this.knownRevision(clipId);
    const isEdited = known > 0 && (record.project_revision ?? 0) > known;
    return isEdited || isAnothersVideo(entry, record);
  }

  private inTurn<T>(clipId: string, ask: () => Promise<T>): Promise<T> {
    const lane = this.lanes.get(clipId) ?? new SerialQueue();
    this.lanes.set(clipId, lane);
    return lane.run(ask);
  }

  /** Notes what the service has done. That a full disk keeps it from being written is no failure of the post. */
  private async note(clipId: string, patch: EntryPatch): Promise<void> {
    await this.use.journal.update(clipId, patch).catch(() => {});
  }

  /** `record` is the clip's as it was just before; absent where an existing post is only renewed. */
  private async publish(clip_id: string, record?: CloudClipRecord): Promise<PublicClip> {
    const { api, journal, clips, siteOrigin, logger } = this.use;
    const asked = journal.of(clip_id);
    // Another export may take its place on the clip before the service has answered.
    const origin = clips.getClip(clip_id)?.lastExport;
    const isWanted = () => !journal.of(clip_id).take_down;
    const options = { timeoutMs: POST_DEADLINE_MS, isWanted };
    this.publishing.add(clip_id);
    let posted: PublicClip;
    try {
      // On disk before the service is asked: after a kill, nobody else would know what is to be taken down.
      if (record && journal.get(clip_id)) {
        const replaced = record.post && { ...UNKNOWN_POST, ...pageOf(record.cloud_id, siteOrigin) };
        await this.note(clip_id, { post_asked: record.updated_at, posted: asked.posted ?? replaced });
      }
      posted = await api.call((client) => client.postClip(clip_id, options));
    } catch (error) {
      const { code, status } = toDesktopApiError(error);
      // After any other failure the service may have made the post, or may still make it.
      const isRefused = (status < 500 && status >= 400 && status !== 408) || code === "service_unavailable";
      // An earlier one may still be unanswered.
      if (isRefused && journal.get(clip_id)) await this.note(clip_id, { post_asked: asked.post_asked });
      throw error;
    } finally {
      this.publishing.delete(clip_id);
      // What was pressed meanwhile has waited.
      this.pressed.delete(clip_id);
    }
    const latest = journal.of(clip_id);
    await this.note(clip_id, {
      posted: {
        ...(latest.posted ?? UNKNOWN_POST),
        ...(posted?.id && pageOf(posted.id, siteOrigin)),
        posted_video: heldVideo(asked),
        posted_origin:
          (origin?.completedAt === heldVideo(asked) && exportOriginSchema.safeParse(origin).data) || null,
      },
      post_asked: null,
      // What was pressed before the service made it knows of it, too.
      post_seen_at: posted?.posted_at,
      // Meanwhile the trader may have wished for another video, or taken this one back and wished for it anew.
      post: isHeldVideoToBePosted(latest) && !latest.take_down ? null : undefined,
      ...(!latest.take_down && postReasonOver(latest)),
      ...(latest.take_down && isAfterPress(latest, posted?.posted_at) && GONE_WITH_IT),
    });
    logger.info("cloud_clip_posted", { clip_id });
    // An answer without content is a post all the same.
    return { ...posted, id: posted?.id ?? clip_id };
  }
}
