import type { ClipPostStatusView, PostedClipView } from "#contract/account/profile.ts";
import type { AccountSection, CloudClipView, CloudSyncState, CloudView } from "#contract/account/section.ts";
import type { ExportOrigin, ListedClip } from "#model/clip.ts";
import { clipNeedsExport, isEdited, isOutdated } from "#model/exporting/exportFreshness.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { receiptOf } from "#model/receipts.ts";
import { blockedLabel, HARD_BLOCKS, wholePercent } from "./cloudStateTexts.ts";

/** What the buttons that upload and post a clip say and do. */

export interface PostAvailability {
  available: boolean;
  reason?: string;
}

interface ButtonModel<Action> {
  label: string;
  action: Action | "sign-in" | "blocked" | "busy" | "consent";
  disabled: boolean;
  notice?: string;
}
export type UploadButtonModel = ButtonModel<"upload">;
export type PostButtonModel = ButtonModel<"post">;
export type PostPhase = "idle" | "exporting" | "posting";

/** Whether an export can be published on the account's public page, and what is missing. */
export function postingAvailability(
  section: AccountSection | null,
  /** Whether the video has the trader's face or voice. */
  showsTrader: boolean,
): PostAvailability {
  if (section?.cloud.sync_enabled !== true) {
    return {
      available: false,
      reason: "Turn cloud sync on in Settings to publish clips; the export itself still works.",
    };
  }
  if (!section.account.safe_profile?.username) {
    return {
      available: false,
      reason: "Choose a username on the Velmora website before publishing; your page needs an address.",
    };
  }
  if (showsTrader && !section.cloud.consent?.media_tracks_enabled) {
    return {
      available: false,
      reason:
        "This video has your face or voice in it, and cloud sync consent covers the chart only. To post it, export it without camera and camera sound, or turn on media tracks under Settings → Account → Cloud sync.",
    };
  }
  return { available: true };
}

/** Whether the clip can be posted as it was uploaded. After a change the upload may show what was taken out. */
export function isReadyToPost(
  clip: ListedClip,
  view: CloudClipView | undefined,
  layouts: readonly ClipLayout[],
): boolean {
  if (view?.state !== "synced" || view.posted) return false;
  if (view.unedited) return !isEdited(clip);
  return view.exported_at === clip.lastExport?.completedAt && !clipNeedsExport(clip, layouts);
}

/** The editor's button that brings a clip into the cloud. Other screens send the trader there by this name. */
export const SYNC_BUTTON = "Sync";

const UPLOAD_LABELS: Partial<Record<CloudSyncState, string>> = {
  queued: "Queued",
  update_pending: "Queued",
  synced: "Synced",
  error: "Retry upload",
};

const isTransferring = (view: CloudClipView) => view.state === "uploading" || view.state === "verifying";

function uploadLabel(view: CloudClipView | undefined): string {
  if (view && isTransferring(view)) return `Uploading ${wholePercent(view.percent)}%`;
  return (view && UPLOAD_LABELS[view.state]) ?? SYNC_BUTTON;
}

export function uploadButtonModel(
  cloud: CloudView | undefined,
  view: CloudClipView | undefined,
  signedIn: boolean,
): UploadButtonModel {
  const blocked = cloud?.blocked_reason;
  if (!signedIn || blocked === "not_signed_in") {
    const notice = blockedLabel("not_signed_in");
    return { label: "Sign in to upload", action: "sign-in", disabled: false, notice };
  }
  const label = uploadLabel(view);
  if (!cloud || (blocked && HARD_BLOCKS.includes(blocked)))
    return { label, action: "blocked", disabled: true, notice: blockedLabel(blocked ?? "sync_off") };
  if (view && (view.state === "queued" || isTransferring(view)))
    return { label, action: "busy", disabled: true };
  return { label, action: cloud.sync_enabled ? "upload" : "consent", disabled: false };
}

export function postButtonModel(
  upload: UploadButtonModel,
  publish: PostAvailability,
  phase: PostPhase,
  renderProgress = 0,
): PostButtonModel {
  if (phase !== "idle") {
    const label = phase === "posting" ? "Posting…" : `Exporting… ${wholePercent(renderProgress * 100)}%`;
    return { label, action: "busy", disabled: true };
  }
  const blocked = (notice?: string) =>
    ({ label: "Post", action: "blocked", disabled: true, notice }) as const;
  switch (upload.action) {
    case "sign-in":
      return { label: "Sign in to post", action: "sign-in", disabled: false, notice: upload.notice };
    case "consent":
      return { label: "Post", action: "consent", disabled: false, notice: publish.reason };
    case "upload":
      return publish.available ? { label: "Post", action: "post", disabled: false } : blocked(publish.reason);
    default:
      return blocked(upload.notice);
  }
}

/**
 * Whether everybody sees something else than what the clip shows now, which may be a face that was taken out since. `isOlder`
 * says that of a video.
 */
export function isOlderPosted(
  clip: ListedClip,
  view: CloudClipView | undefined,
  isOlder: (video: ExportOrigin) => boolean,
  accountId: string | null | undefined,
  /** Another computer may have posted it, and only the service knows that. */
  isPublic = view?.posted === true,
): boolean {
  if (!isPublic) return false;
  const posted = receiptOf(clip, accountId)?.posted;
  const isOwn = !posted || posted.completedAt === view?.posted_video;
  if (view?.posted_video && isOwn) return isOlderVideo(clip, view.posted_video, view.posted_origin, isOlder);
  return posted ? isOlder(posted) : isEdited(clip);
}

/** Whether a post that still waits will show the clip as it was before it was changed. */
export function isOlderToBePosted(
  clip: ListedClip,
  view: CloudClipView | undefined,
  layouts: readonly ClipLayout[],
): boolean {
  if (!view?.to_be_posted) return false;
  const { video_to_be_posted: video, updated_at: pressedAt } = view;
  // An export shows the edit of the press.
  if (!video) return Date.parse(clip.userEdit?.updatedAt ?? "") > Date.parse(pressedAt);
  return isOlderVideo(clip, video, undefined, (made) => isOutdated(made, clip, layouts));
}

/** `video` is named as in `posted_video`, and `origin` tells what it was made from. */
function isOlderVideo(
  clip: ListedClip,
  video: CloudClipView["posted_video"],
  origin: CloudClipView["posted_origin"],
  isOlder: (video: ExportOrigin) => boolean,
): boolean {
  if (!video) return false;
  if (video === "raw") return isEdited(clip);
  // Of the last export more may be known by now than when it was posted.
  const known = clip.lastExport?.completedAt === video ? clip.lastExport : origin;
  return known?.completedAt !== video || isOlder(known);
}

export interface PostStateInput {
  clipId: string;
  cloud?: CloudClipView;
  /** The signed-in account's own. */
  posts: readonly PostedClipView[];
  status?: ClipPostStatusView;
}

/**
 * Whether a clip is on the public page. The service's answer about this clip counts first, and then the clips and posts
 * as the page last heard of them.
 */
export function editorPostState({ clipId, cloud, posts, status }: PostStateInput): {
  posted: boolean;
  publicId?: string;
  views?: number;
} {
  if (status?.clip_id === clipId)
    return {
      posted: status.posted,
      publicId: status.public_id ?? undefined,
      views: status.views ?? undefined,
    };
  const view = cloud?.clip_id === clipId ? cloud : undefined;
  const publicId = publicIdFromPage(view?.public_url);
  const post = posts.find(
    ({ id, page_url }) => id === publicId || page_url === view?.public_url || id === clipId,
  );
  return { posted: Boolean(post || view?.posted), publicId: post?.id ?? publicId, views: post?.views };
}

function publicIdFromPage(url: string | null | undefined): string | undefined {
  try {
    const segment = /^\/c\/([^/]+)\/?$/.exec(new URL(url ?? "").pathname)?.[1];
    return segment && decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}
