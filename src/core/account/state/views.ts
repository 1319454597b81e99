import {
  type ClipPostStatusView,
  HEX_COLOUR,
  type PostedClipView,
  type ProfileView,
  profileViewSchema,
  SOCIAL_PLATFORMS,
} from "#contract/account/profile.ts";
import { CLOUD_SYNC_STATES, type CloudSyncSummary, type SafeProfile } from "#contract/account/section.ts";
import type { CreatorProfile, Me } from "#contract/service/account.ts";
import type { CloudClipRecord, PublicClip } from "#contract/service/clips.ts";
import { usableOf } from "../api/apiClient.ts";
import { SITE_HOST } from "../environment.ts";
import { publicClipPageUrl } from "../sitePages.ts";

/** What the page may see of the service's answers. */

const DEFAULT_PROFILE_ACCENT = "#ff453a";

export const NO_CLOUD_CLIPS = Object.fromEntries(
  [...CLOUD_SYNC_STATES, "total"].map((state) => [state, 0]),
) as CloudSyncSummary;

export function safeProfileFrom({ account: { status, ...account }, onboarding }: Me): SafeProfile {
  const username = account.username?.trim();
  return {
    ...account,
    display_name: account.first_name?.trim() || (username ? `@${username}` : account.email),
    account_status: status,
    onboarding_state: onboarding.state,
  };
}

/** Why an account that is signed in cannot be used yet. */
export function pendingReason({ onboarding_state, account_status }: SafeProfile): string | null {
  if (onboarding_state === "pending_email")
    return "Verify your email address to finish setting up your account.";
  if (onboarding_state !== "complete")
    return `Complete your profile at ${SITE_HOST} to finish setting up your account.`;
  return account_status === "locked" ? "This account is locked. Contact support to unlock it." : null;
}

export function toProfileView(profile: CreatorProfile): ProfileView {
  const accent = String(profile.theme?.accent).toLowerCase();
  const socials = SOCIAL_PLATFORMS.flatMap((platform) => {
    const handle = profile.socials?.[platform];
    return typeof handle === "string" && handle.trim() ? [[platform, handle]] : [];
  });
  return {
    handle: profile.handle ?? null,
    display_name: profile.display_name ?? "",
    bio: profile.bio ?? "",
    avatar_url: profile.avatar_url ?? null,
    theme: { accent: HEX_COLOUR.test(accent) ? accent : DEFAULT_PROFILE_ACCENT },
    links: usableOf(profileViewSchema.shape.links.element, profile.links),
    socials: Object.fromEntries(socials),
    posted_count: profile.posted_count ?? 0,
    total_views: profile.total_views ?? 0,
    public_url: profile.public_url ?? null,
    updated_at: profile.updated_at,
  };
}

/** Unchecked: of a clip that has just been posted anything is better than a failure. */
export const toPostedClipView = (clip: PublicClip, siteOrigin: string): PostedClipView => ({
  ...clip,
  display_name: clip.display_name ?? "",
  avatar_url: clip.avatar_url ?? null,
  symbol: clip.symbol ?? null,
  pnl: {
    amount: clip.pnl?.amount ?? null,
    unit: clip.pnl?.unit ?? "unknown",
    currency: clip.pnl?.currency ?? null,
    proven: clip.pnl?.proven === true,
  },
  duration_ms: clip.duration_ms ?? null,
  width: clip.width ?? null,
  height: clip.height ?? null,
  thumbnail_url: clip.thumbnail_url ?? null,
  views: clip.views ?? 0,
  page_url: publicClipPageUrl(siteOrigin, clip.id),
});

export const notPosted = (clipId: string): ClipPostStatusView => ({
  clip_id: clipId,
  public_id: null,
  posted: false,
  views: null,
  public_url: null,
});

export function toClipPostStatusView(
  {
    id,
    cloud_id,
    post,
  }: Pick<CloudClipRecord, "id" | "cloud_id"> & { post?: { views?: number | null } | null },
  siteOrigin: string,
): ClipPostStatusView {
  if (!post) return notPosted(id);
  return {
    clip_id: id,
    public_id: cloud_id,
    posted: true,
    views: post.views ?? null,
    public_url: publicClipPageUrl(siteOrigin, cloud_id),
  };
}
