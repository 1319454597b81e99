import { z } from "zod";
import type { PublicClip } from "#contract/service/clips.ts";
import { checkAnswer, publicClipPageUrl, toDesktopApiError } from "#core/account/index.ts";
import type { Collaborators } from "../collaborators.ts";
import { NOT_POSTED } from "../entry.ts";
import { MAX_AUTO_RETRIES } from "../queueRules.ts";

/** A clip on the creator's public profile. Posting never changes a clip's sync state. */

type PostTools = Pick<Collaborators, "api" | "journal" | "siteOrigin" | "logger">;

export async function post(
  { api, journal, siteOrigin, logger }: PostTools,
  clip_id: string,
): Promise<PublicClip> {
  const ask = () => api.call((client) => client.postClip(clip_id));
  const posted = await ask().catch((thrown) => {
    const { isTransport, status } = toDesktopApiError(thrown);
    // The clip may be public all the same. Posting it again changes nothing, and tells.
    return isTransport || status >= 500 ? ask() : Promise.reject(thrown);
  });
  const { id } = checkAnswer(z.object({ id: z.string().min(1) }), posted);
  await journal.load();
  await journal.update(clip_id, {
    posted: true,
    public_id: id,
    public_url: publicClipPageUrl(siteOrigin, id),
    post_when_synced: false,
    // A failed upload keeps its reason.
    error: journal.of(clip_id).state === "error" ? undefined : null,
  });
  logger.info("cloud_clip_posted", { clip_id });
  return posted;
}

/** A clip that the service no longer has is not public either. */
export async function unpost({ api, journal, logger }: Omit<PostTools, "siteOrigin">, clip_id: string) {
  await api
    .call((client) => client.unpostClip(clip_id))
    .catch((thrown) => (toDesktopApiError(thrown).code === "not_found" ? undefined : Promise.reject(thrown)));
  if (journal.get(clip_id)) await journal.update(clip_id, { ...NOT_POSTED, post_when_synced: false });
  logger.info("cloud_clip_unposted", { clip_id });
}

/** A failure keeps the wish, and leaves its reason for the page. */
export async function publishIfAsked(use: PostTools, clip_id: string): Promise<void> {
  const { journal, logger } = use;
  const attempt = journal.of(clip_id).post_attempts + 1;
  await journal.update(clip_id, { post_attempts: attempt });
  if (!journal.of(clip_id).post_when_synced) return;
  try {
    await post(use, clip_id);
  } catch (thrown) {
    const error = toDesktopApiError(thrown);
    logger.warn("cloud_clip_post_failed", {
      clip_id,
      code: error.code,
      terminal: !error.isAutoRetryable,
      attempt,
    });
    await journal.update(clip_id, { error: error.toAccountError() });
  }
}

/** Gives the public copy a poster that came after the post, but never brings back a post that was taken down. */
export async function republishIfPosted(use: PostTools, clip_id: string): Promise<void> {
  const { api, journal, logger } = use;
  const attempt = journal.of(clip_id).republish_attempts + 1;
  const counted = journal.update(clip_id, { republish_attempts: attempt });
  const asked = journal.get(clip_id);
  await counted;
  let confirmed = false;
  try {
    const record = await api.call((client) => client.getClip(clip_id));
    if (journal.get(clip_id) !== asked) {
      logger.info("cloud_clip_republish_dropped", { clip_id, reason: "entry_changed" });
      return await journal.update(clip_id, { republish_owed: false });
    }
    if (!record.post) {
      logger.info("cloud_clip_reconciled", { clip_id, change: "post_gone" });
      return await journal.update(clip_id, NOT_POSTED);
    }
    confirmed = true;
    await post(use, clip_id);
    await journal.update(clip_id, { republish_owed: false, republish_attempts: 0 });
  } catch (thrown) {
    const { code, status, isAutoRetryable } = toDesktopApiError(thrown);
    const terminal = attempt >= MAX_AUTO_RETRIES || (confirmed && !isAutoRetryable);
    const outcome = confirmed ? "failed" : terminal ? "abandoned" : "unconfirmed";
    logger.warn(`cloud_clip_republish_${outcome}`, { clip_id, code, status, terminal, attempt });
    if (terminal) await journal.update(clip_id, { republish_owed: false });
  }
}
