import type { PublicClip } from "#contract/service/clips.ts";
import { accountError, publicClipPageUrl } from "#core/account/index.ts";
import { isoNow, SerialQueue } from "#core/common/index.ts";
import type { Collaborators } from "../collaborators.ts";
import { type EntryPatch, NO_WISH, NOT_POSTED, VIDEO_OWED } from "../entry.ts";
import { isAnothersVideo, isHeldVideoToBePosted, postedAs } from "../queueRules.ts";
import { deleteCloudClip, unlessGone } from "./cloudRecord.ts";

/** The service copies the whole video before it answers. */
const POST_DEADLINE_MS = 120_000;

type PostTools = Pick<Collaborators, "api" | "journal" | "siteOrigin" | "clock" | "logger">;

/** The wish to post has ended, and the clip says why. */
const notPosted = (reason: string): EntryPatch => ({
  ...NO_WISH,
  error: accountError("conflict", {
    message: `${reason} Press Post to publish what it shows now.`,
    verdict: "trader",
  }),
});

/**
 * What puts clips on the creator's public profile, and takes them off it. A clip has one such request at a time: a post
 * that is answered late must not outlast the take-down behind it.
 */
export class Posts {
  private readonly lanes = new Map<string, SerialQueue>();
  /** The service has been asked to post these, and has not answered. */
  private readonly publishing = new Set<string>();

  constructor(private readonly use: PostTools) {}

  /** Posts the clip now, and rejects when the service refuses. A post that has failed is not tried again later. */
  post(clipId: string): Promise<PublicClip> {
    return this.inTurn(clipId, async () => {
      const { journal } = this.use;
      if (journal.of(clipId).unpost_owed) await journal.update(clipId, { unpost_owed: false });
      return this.publish(clipId);
    });
  }

  /** The post that was wished for the end of the upload. */
  postAsWished(clipId: string): Promise<void> {
    return this.inTurn(clipId, async () => {
      const { api, journal, clock } = this.use;
      const entry = journal.of(clipId);
      if (!entry.post_when_synced) return;
      if (!isHeldVideoToBePosted(entry))
        return journal.update(clipId, notPosted("A newer export took its place before it was posted."));
      // Another computer may have replaced the export that was to be posted by its own.
      const isReplaced =
        entry.source === "export" &&
        isAnothersVideo(entry, await api.call((client) => client.getClip(clipId)));
      if (isReplaced)
        await journal.update(clipId, {
          ...VIDEO_OWED,
          state: "update_pending",
          queued_at: isoNow(clock),
          // It counts as a try: otherwise two computers could replace each other's video for ever.
          post_attempts: entry.post_attempts + 1,
        });
      else if (journal.of(clipId).post_when_synced) await this.publish(clipId);
    });
  }

  /** A clip that the service no longer has is not public either. */
  takeDown(clip_id: string): Promise<void> {
    return this.inTurn(clip_id, async () => {
      const { api, journal, logger } = this.use;
      // The post is down already, or the trader wants it to stay.
      if (journal.get(clip_id)?.unpost_owed === false) return;
      await api.call((client) => client.unpostClip(clip_id)).catch(unlessGone);
      if (journal.get(clip_id)) await this.note(clip_id, NOT_POSTED);
      logger.info("cloud_clip_unposted", { clip_id });
    });
  }

  /**
   * The entry's changes when a post is called off. If the service has been asked for it already, the post is to be
   * taken down.
   */
  callOff(clipId: string): EntryPatch {
    const isOnItsWay = this.publishing.has(clipId) && !this.use.journal.of(clipId).posted;
    return { post_when_synced: false, ...(isOnItsWay && { unpost_owed: true }) };
  }

  deleteCopy(clipId: string): Promise<void> {
    return this.inTurn(clipId, () => deleteCloudClip(this.use, clipId));
  }

  /** Gives the public copy a poster that came after the post, but never brings back a post that was taken down. */
  async renew(clip_id: string): Promise<void> {
    const { api, journal, siteOrigin, logger } = this.use;
    const asked = journal.of(clip_id);
    const record = await api.call((client) => client.getClip(clip_id));
    if (journal.get(clip_id) !== asked) {
      logger.info("cloud_clip_republish_dropped", { clip_id, reason: "entry_changed" });
    } else if (!record.post) {
      logger.info("cloud_clip_reconciled", { clip_id, change: "post_gone" });
      return journal.update(clip_id, postedAs(asked, record, siteOrigin) ?? {});
    } else {
      await this.inTurn(clip_id, async () => {
        const { posted, unpost_owed } = journal.of(clip_id);
        if (posted && !unpost_owed) await this.publish(clip_id);
      });
    }
    await journal.update(clip_id, { republish_owed: false, republish_attempts: 0 });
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

  private async publish(clip_id: string): Promise<PublicClip> {
    const { api, journal, siteOrigin, logger } = this.use;
    this.publishing.add(clip_id);
    const posted = await api
      .call((client) => client.postClip(clip_id, { timeoutMs: POST_DEADLINE_MS }))
      .finally(() => this.publishing.delete(clip_id));
    const { state } = journal.of(clip_id);
    await this.note(clip_id, {
      ...(posted?.id && { public_id: posted.id, public_url: publicClipPageUrl(siteOrigin, posted.id) }),
      posted: true,
      post_when_synced: false,
      // A failed upload keeps its reason.
      error: state === "error" ? undefined : null,
    });
    logger.info("cloud_clip_posted", { clip_id });
    // An answer without content is a post all the same.
    return { ...posted, id: posted?.id ?? clip_id };
  }
}
