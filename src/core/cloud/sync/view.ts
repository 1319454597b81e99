import { isAbsolute } from "node:path";
import type { CloudClipView } from "#contract/account/section.ts";
import { heldVideo, type JournalEntry } from "./entry.ts";
import { REPLACED } from "./queueRules.ts";

/** The entry as the page may see it: without session addresses or paths. */
export function viewOf(entry: JournalEntry): CloudClipView {
  const { bytes_sent, bytes_total, cloud } = entry;
  const exported = cloud.uploaded_export_revision;
  // Where another computer has put its video in the place of this one's, nobody here knows which of them is public.
  const isReplaced = cloud.uploaded_kind === "export" && exported === null;
  const postedVideo = isReplaced ? null : entry.posted?.posted_video;
  const waiting = entry.post && !entry.awaited_export ? (entry.post.video ?? heldVideo(entry)) : null;
  return {
    clip_id: entry.clip_id,
    state: entry.state,
    percent: bytes_total === 0 ? 0 : Math.min(100, Math.round((bytes_sent / bytes_total) * 100)),
    bytes_sent,
    bytes_total,
    attempts: entry.attempts,
    media_tracks_included: entry.media_tracks_included,
    blocked_reason: entry.blocked_reason,
    error: entry.error,
    synced_at: cloud.synced_at,
    ...(entry.deletion && { deleting: true }),
    ...(cloud.uploaded_kind === "raw" && { unedited: true }),
    ...(exported && !isAbsolute(exported) && { exported_at: exported }),
    ...(entry.post && { to_be_posted: true }),
    ...(waiting && waiting !== REPLACED && !isAbsolute(waiting) && { video_to_be_posted: waiting }),
    ...(entry.take_down && { to_be_taken_down: true }),
    posted: entry.posted !== null,
    ...(postedVideo && !isAbsolute(postedVideo) && { posted_video: postedVideo }),
    ...(entry.posted?.posted_origin && { posted_origin: entry.posted.posted_origin }),
    public_url: entry.posted?.public_url ?? null,
    updated_at: entry.updated_at,
  };
}
