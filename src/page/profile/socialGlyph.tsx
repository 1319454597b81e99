import type { ReactNode } from "react";
import type { SocialPlatform } from "#contract/account/profile.ts";

export const SOCIAL_LABELS: Record<SocialPlatform, string> = {
  instagram: "Instagram",
  tiktok: "TikTok",
  x: "X",
  snapchat: "Snapchat",
  youtube: "YouTube",
  twitch: "Twitch",
  discord: "Discord",
  threads: "Threads",
  facebook: "Facebook",
  linkedin: "LinkedIn",
};

const OUTLINE = { fill: "none", stroke: "currentColor", strokeWidth: 1.7 };

const PATHS: Record<SocialPlatform, ReactNode> = {
  instagram: (
    <>
      <rect x={3} y={3} width={18} height={18} rx={5} {...OUTLINE} />
      <circle cx={12} cy={12} r={4} {...OUTLINE} />
      <circle cx={17.1} cy={6.9} r={1.1} />
    </>
  ),
  youtube: (
    <>
      <rect x={2.4} y={5.4} width={19.2} height={13.2} rx={4} {...OUTLINE} />
      <path d="M10 9v6l5.2-3z" />
    </>
  ),
  tiktok: (
    <path d="M12.5 2.5h3.2q.5 4 4.5 4.5v3.2q-2.5 0-4.5-1.5v6.8a6 6 0 1 1-6-6v3.3a2.8 2.8 0 1 0 2.8 2.7z" />
  ),
  x: (
    <path d="M3 3h5.5L21 21h-5.5zm3.1 1.6 10.2 14.8h1.6L7.7 4.6zM18.2 3h2.2l-6.3 7.3-1-1.4zM9.9 13.7l1 1.4L5.8 21H3.6z" />
  ),
  snapchat: (
    <path d="M12 3c3.3 0 5 2.4 5 5.2V10l2-.3.5 1.2-2.3 1.2q1.3 3 4.3 3.9-.5 1.2-2.7 1.4l-.5 1.5-2.5-.2Q14 20.5 12 20.5t-3.8-1.8l-2.5.2-.5-1.5Q3 17.2 2.5 16q3-.9 4.3-3.9l-2.3-1.2L5 9.7l2 .3V8.2C7 5.4 8.7 3 12 3" />
  ),
  twitch: (
    <path d="M5.5 2.5H21v11L16.5 18H13l-3.5 3.5H8V18H3.5V6zm2 2v9.5H11v2.3l2.3-2.3h3.2l2.5-2.5v-7zM11 7h1.8v4.5H11zm4.3 0h1.8v4.5h-1.8z" />
  ),
  discord: (
    <path d="m9 4.5.6 1.2q2.4-.4 4.8 0l.6-1.2q2.3.4 4.2 1.4 3.2 5 2.8 11-2.3 1.8-5.2 2.6l-1.2-2q-3.6 1-7.2 0l-1.2 2Q4.3 18.7 2 16.9q-.4-6 2.8-11Q6.7 4.9 9 4.5m-.3 6a1.7 1.9 0 1 0 0 3.8 1.7 1.9 0 0 0 0-3.8m6.6 0a1.7 1.9 0 1 0 0 3.8 1.7 1.9 0 0 0 0-3.8" />
  ),
  threads: (
    <path
      d="M19.5 8Q18 3 12 3q-8 0-8 9t8 9q7 0 7-5.5c0-3.2-3.5-4.3-6.5-4.3-4.7 0-4.4 4.9-.5 4.9 4.7 0 4.7-8.5.2-8.5q-2.2 0-3.2 1.5"
      {...OUTLINE}
      strokeWidth={2}
    />
  ),
  facebook: (
    <path d="M12 2.5a9.5 9.5 0 0 1 1.5 18.9V15h2.2l.5-2.8h-2.7v-1.7q0-1.5 1.5-1.5h1.3V6.5l-2.2-.2q-3.6 0-3.6 3.8v2.1H8.2V15h2.3v6.4A9.5 9.5 0 0 1 12 2.5" />
  ),
  linkedin: (
    <path d="M5 3h14q2 0 2 2v14q0 2-2 2H5q-2 0-2-2V5q0-2 2-2m1 7v8h2.6v-8zm1.3-4.3a1.5 1.5 0 1 0 0 3 1.5 1.5 0 0 0 0-3M10.4 10v8H13v-4.2q0-1.7 1.4-1.7t1.3 1.7V18h2.6v-4.7q0-3.5-3-3.5-1.5 0-2.3 1.2v-1z" />
  ),
};

export const SocialGlyph = ({ platform }: { platform: SocialPlatform }) => (
  <svg
    role="img"
    aria-label={SOCIAL_LABELS[platform]}
    viewBox="0 0 24 24"
    width={16}
    height={16}
    fill="currentColor"
    fillRule="evenodd"
  >
    {PATHS[platform]}
  </svg>
);
