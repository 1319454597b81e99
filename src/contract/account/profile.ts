import { z } from "zod";
import { isoTimestamp } from "./section.ts";

/** The creator's public profile and the clips posted there. */

/** What this application may write. The schemas of the views allow more, as the service may hold more. */
export const PROFILE_LIMITS = {
  displayName: 40,
  bio: 160,
  links: 3,
  linkTitle: 30,
  linkUrl: 200,
  handle: 40,
} as const;
export const SOCIAL_PLATFORMS = [
  "instagram",
  "tiktok",
  "x",
  "snapchat",
  "youtube",
  "twitch",
  "discord",
  "threads",
  "facebook",
  "linkedin",
] as const;
export type SocialPlatform = (typeof SOCIAL_PLATFORMS)[number];
export const HEX_COLOUR = /^#[0-9a-f]{6}$/;
export const SOCIAL_HANDLE = /^[A-Za-z0-9._-]{1,40}$/;

const address = z.string().max(2000);
const views = z.int().min(0);

export const profileLinkSchema = z.object({
  title: z.string().min(1).max(PROFILE_LIMITS.linkTitle),
  url: z.string().max(PROFILE_LIMITS.linkUrl).startsWith("https://"),
});
const socialHandle = z.string().max(PROFILE_LIMITS.handle).optional();
const profileSocialsSchema = z.object(
  Object.fromEntries(SOCIAL_PLATFORMS.map((platform) => [platform, socialHandle])) as Record<
    SocialPlatform,
    typeof socialHandle
  >,
);
const profileThemeSchema = z.object({ accent: z.string().max(9) });

export const profileViewSchema = z.object({
  /** Without one there is no public page and no clip can be posted. */
  handle: z.string().max(200).nullable(),
  display_name: z.string().max(200),
  bio: z.string().max(1000),
  avatar_url: address.nullable(),
  theme: profileThemeSchema,
  links: z.array(z.object({ title: z.string().min(1).max(30), url: address })).max(20),
  socials: profileSocialsSchema,
  posted_count: views,
  total_views: views,
  public_url: address.nullable(),
  updated_at: isoTimestamp,
});
export type ProfileView = z.infer<typeof profileViewSchema>;

/** An absent field stays as it is; a present empty one clears what it names. */
export const profileSettingsPatchSchema = z
  .object({
    display_name: z.string().min(1).max(PROFILE_LIMITS.displayName).optional(),
    bio: z.string().max(PROFILE_LIMITS.bio).optional(),
    theme: z.object({ accent: z.string().regex(HEX_COLOUR) }).optional(),
    links: z.array(profileLinkSchema).max(PROFILE_LIMITS.links).optional(),
    socials: profileSocialsSchema.optional(),
  })
  .refine(
    (patch) => Object.values(patch).some((value) => value !== undefined),
    "Name at least one profile field to change.",
  );
export type ProfileSettingsPatch = z.infer<typeof profileSettingsPatchSchema>;

/** Whether one clip is posted, as the editor's post control asks. */
export const clipPostStatusViewSchema = z.object({
  clip_id: z.string().min(1).max(200),
  public_id: z.string().min(1).max(200).nullable(),
  posted: z.boolean(),
  views: views.nullable(),
  public_url: address.nullable(),
});
export type ClipPostStatusView = z.infer<typeof clipPostStatusViewSchema>;

export const postedClipViewSchema = z.object({
  /** The public clip's id, not the local one. */
  id: z.string().min(1).max(200),
  handle: z.string().max(200),
  display_name: z.string().max(200),
  avatar_url: address.nullable(),
  symbol: z.string().max(64).nullable(),
  direction: z.enum(["long", "short", "unknown"]),
  pnl: z.object({
    amount: z.number().nullable(),
    unit: z.enum(["currency", "points", "percent", "ticks", "unknown"]).default("unknown"),
    currency: z.string().max(8).nullable(),
    /** Read from the recording or typed by the trader, not estimated. */
    proven: z.boolean().default(false),
  }),
  captured_at: isoTimestamp,
  duration_ms: z.number().nullable(),
  width: z.number().nullable(),
  height: z.number().nullable(),
  video_url: address,
  thumbnail_url: address.nullable(),
  views,
  posted_at: isoTimestamp,
  page_url: address,
});
export type PostedClipView = z.infer<typeof postedClipViewSchema>;
