import {
  PROFILE_LIMITS,
  type ProfileSettingsPatch,
  type ProfileView,
  SOCIAL_HANDLE,
  SOCIAL_PLATFORMS,
  type SocialPlatform,
} from "#contract/account/profile.ts";
import { DEFAULT_ACCENT, normalizeAccent } from "./accent.ts";

type Socials = Partial<Record<SocialPlatform, string>>;
type Link = ProfileView["links"][number];

/** A profile while it is edited: every text as it was typed. */
export interface ProfileDraft {
  displayName: string;
  bio: string;
  accent: string;
  links: Link[];
  socials: Socials;
}

export interface DraftErrors {
  displayName?: string;
  bio?: string;
  accent?: string;
  /** Keyed by the link's position in the list. */
  links?: Record<number, string>;
  socials?: Socials;
}

export const draftFromProfile = (profile: ProfileView): ProfileDraft => ({
  displayName: profile.display_name,
  bio: profile.bio,
  accent: profile.theme.accent || DEFAULT_ACCENT,
  links: profile.links,
  socials: profile.socials,
});

const keepTo = (what: string, limit: number) => `Keep the ${what} to ${limit} characters.`;

/** A sentence for each faulty field or, without any, what to send: the fields that were `typed`. */
export function validateDraft(
  draft: ProfileDraft,
  typed: Partial<ProfileDraft>,
): { errors: DraftErrors; patch?: ProfileSettingsPatch } {
  const errors: DraftErrors = {};

  const name = draft.displayName.trim();
  if (!name) errors.displayName = "Your profile needs a name.";
  if (name.length > PROFILE_LIMITS.displayName)
    errors.displayName = keepTo("name", PROFILE_LIMITS.displayName);

  const bio = draft.bio.trim();
  if (bio.length > PROFILE_LIMITS.bio) errors.bio = keepTo("bio", PROFILE_LIMITS.bio);

  const accent = normalizeAccent(draft.accent);
  if (!accent) errors.accent = "Use a colour like #ff453a.";

  const links: Link[] = [];
  draft.links.forEach(({ title, url }, row) => {
    const link = { title: title.trim(), url: url.trim() };
    if (!link.title && !link.url) return;
    const error = linkError(link);
    if (error) errors.links = { ...errors.links, [row]: error };
    else links.push(link);
  });
  if (links.length > PROFILE_LIMITS.links)
    errors.links = {
      ...errors.links,
      [PROFILE_LIMITS.links]: `A profile shows ${PROFILE_LIMITS.links} links.`,
    };

  const socials: Socials = {};
  for (const platform of SOCIAL_PLATFORMS) {
    const handle = normalizeSocialHandle(draft.socials[platform] ?? "");
    if (SOCIAL_HANDLE.test(handle)) socials[platform] = handle;
    else if (handle)
      errors.socials = {
        ...errors.socials,
        [platform]: "Letters, numbers, dots, dashes and underscores only.",
      };
  }

  if (!accent || Object.keys(errors).length > 0) return { errors };
  const patch = {
    ...("displayName" in typed && { display_name: name }),
    ...("bio" in typed && { bio }),
    ...("accent" in typed && { theme: { accent } }),
    ...("links" in typed && { links }),
    ...("socials" in typed && { socials }),
  };
  return { errors, patch };
}

/** A new row begins with "https://". A whole address that is pasted after that replaces it. */
export const typedAddress = (text: string): string => text.replace(/^https:\/\/(?=https?:\/\/)/i, "");

function linkError({ title, url }: Link): string | undefined {
  if (!title) return "Give the link a title.";
  if (title.length > PROFILE_LIMITS.linkTitle) return keepTo("title", PROFILE_LIMITS.linkTitle);
  if (!url.startsWith("https://")) return "Links have to start with https://.";
  if (url.length > PROFILE_LIMITS.linkUrl) return keepTo("address", PROFILE_LIMITS.linkUrl);
  return undefined;
}

/** What some sites have before the handle. */
const BEFORE_HANDLE = ["user", "users", "c", "channel", "in", "company", "school", "people", "add", "invite"];

/** A page of the profile, such as its videos, comes after the handle, which may itself be such a word. */
const handleIn = (path: string[]): string =>
  path.find((name) => name.startsWith("@")) ??
  path.find((name) => !BEFORE_HANDLE.includes(name)) ??
  path.at(-1) ??
  "";

/** The bare handle, also out of a pasted profile address. */
function normalizeSocialHandle(typed: string): string {
  const text = typed.trim();
  const isAddress = /^https?:\/\//i.test(text) && URL.canParse(text);
  const handle = isAddress ? handleIn(new URL(text).pathname.split("/").filter(Boolean)) : text;
  return handle.replace(/^@+/, "");
}
