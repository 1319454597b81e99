import { z } from "zod";
import type { PublicClip } from "#contract/service/clips.ts";
import {
  checkAnswer,
  type DesktopApiError,
  publicClipPageUrl,
  toDesktopApiError,
} from "#core/account/index.ts";
import { isoNow, type RepeatPolicy, repeat } from "#core/common/index.ts";
import { uploadPaused } from "../../storage/uploadError.ts";
import type { Collaborators } from "../collaborators.ts";
import { type JournalEntry, NOT_POSTED, VIDEO_OWED } from "../entry.ts";
import { isForSentVideo, isToBePosted, isToBeTakenDown, noLongerAsked } from "../postWish.ts";
import { isAnothersVideo } from "../queueRules.ts";

type PostTools = Pick<Collaborators, "api" | "journal" | "siteOrigin" | "clock" | "sleep" | "logger">;

/** The clip may be public all the same. Posting it again changes nothing, and tells. */
const ONCE_MORE: RepeatPolicy = {
  tries: (error) => (mayHaveArrived(toDesktopApiError(error)) ? 2 : 1),
  pauseMs: () => 500,
};
const mayHaveArrived = ({ verdict, retryAfterSeconds }: DesktopApiError) =>
  retryAfterSeconds === null && verdict === "away";

interface Request {
  publishes: boolean;
  answer: Promise<PublicClip | undefined>;
}

/**
 * What puts clips on the creator's public profile and takes them off it. A clip has one request at a time, and none is
 * cut off: the service could still publish a clip that was taken down meanwhile.
 */
export class Posts {
  private readonly running = new Map<string, Request>();

  constructor(private readonly use: PostTools) {}

  /** Makes the clip's public page what the trader wished last. Whoever wants the same meanwhile shares the answer. */
  async settle(clipId: string): Promise<PublicClip | undefined> {
    const running = this.running.get(clipId);
    const publishes = isToBePosted(this.use.journal.of(clipId));
    if (running?.publishes === publishes) return running.answer;
    if (!running)
      return this.start(clipId, publishes, publishes ? this.grant(clipId) : this.takeDown(clipId));
    await this.answered(clipId);
    return this.settle(clipId);
  }

  /** Gives the public copy a poster that came after the post, but never brings back a post that was taken down. */
  async renew(clip_id: string): Promise<void> {
    const { api, journal, logger } = this.use;
    const asked = journal.get(clip_id);
    const record = await api.call((client) => client.getClip(clip_id));
    if (journal.get(clip_id) !== asked) {
      logger.info("cloud_clip_republish_dropped", { clip_id, reason: "entry_changed" });
    } else if (!record.post) {
      logger.info("cloud_clip_reconciled", { clip_id, change: "post_gone" });
      return journal.update(clip_id, NOT_POSTED);
    } else {
      const isStillPosted = (entry: JournalEntry) => entry.posted && !isToBeTakenDown(entry);
      await this.start(clip_id, true, this.publish(clip_id, isStillPosted));
    }
    await journal.update(clip_id, { republish_owed: false, republish_attempts: 0 });
  }

  /** When the journal knows what has become of the clip's last request, or of everybody's. */
  async answered(clipId?: string): Promise<void> {
    const requests = clipId === undefined ? [...this.running.values()] : [this.running.get(clipId)];
    await Promise.allSettled(requests.map((request) => request?.answer));
  }

  private start(clipId: string, publishes: boolean, request: Request["answer"]): Request["answer"] {
    const answer = request.finally(() => this.running.delete(clipId));
    this.running.set(clipId, { publishes, answer });
    return answer;
  }

  private async grant(clipId: string): Promise<PublicClip | undefined> {
    const { journal, clock } = this.use;
    const entry = journal.of(clipId);
    // Another video has taken the place of the one that was meant.
    if (!entry.post_wish || !isForSentVideo(entry)) {
      await journal.update(clipId, noLongerAsked(entry));
      return undefined;
    }
    if (await this.isReplaced(entry)) {
      await journal.update(clipId, { ...VIDEO_OWED, state: "update_pending", queued_at: isoNow(clock) });
      return undefined;
    }
    await journal.update(clipId, { post_wish: { ...entry.post_wish, sent: true } });
    return this.publish(clipId, (entry) => isToBePosted(entry) && isForSentVideo(entry));
  }

  /** Whether an export of this computer is to be posted, and the cloud has had another computer's since its upload. */
  private async isReplaced(entry: JournalEntry): Promise<boolean> {
    const { post_wish, synced_at, clip_id } = entry;
    if (!post_wish?.export || !synced_at || synced_at > post_wish.asked_at) return false;
    return isAnothersVideo(entry, await this.use.api.call((client) => client.getClip(clip_id)));
  }

  private async publish(clip_id: string, isWanted: (entry: JournalEntry) => boolean) {
    const { api, journal, siteOrigin, sleep, logger } = this.use;
    const ask = async () => {
      if (!isWanted(journal.of(clip_id))) throw uploadPaused();
      return api.call((client) => client.postClip(clip_id));
    };
    const posted = await repeat(ask, ONCE_MORE, { sleep });
    const { id } = checkAnswer(z.object({ id: z.string().min(1) }), posted);
    const entry = journal.of(clip_id);
    await journal.update(clip_id, {
      posted: true,
      public_id: id,
      public_url: publicClipPageUrl(siteOrigin, id),
      post_wish: isToBePosted(entry) && isForSentVideo(entry) ? null : undefined,
      // A failed upload keeps its reason.
      error: entry.state === "error" ? undefined : null,
    });
    logger.info("cloud_clip_posted", { clip_id });
    return posted;
  }

  /** A clip that the service no longer has is not public either. */
  private async takeDown(clip_id: string): Promise<undefined> {
    const { api, journal, logger } = this.use;
    await api
      .call((client) => client.unpostClip(clip_id))
      .catch((thrown) =>
        toDesktopApiError(thrown).code === "not_found" ? undefined : Promise.reject(thrown),
      );
    const entry = journal.get(clip_id);
    if (entry)
      await journal.update(clip_id, {
        ...NOT_POSTED,
        post_wish: isToBeTakenDown(entry) ? null : undefined,
      });
    logger.info("cloud_clip_unposted", { clip_id });
  }
}
