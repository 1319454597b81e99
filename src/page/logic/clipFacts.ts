import type { ListedClip, MergeInfo } from "#model/clip.ts";
import { clipName } from "#model/trades.ts";
import { localTime } from "./formats.ts";

/** What the cards and rows of the library say about a clip. */

/** What a merged clip shows where others show their trade's side and size. */
export const mergeLabel = ({ parts }: MergeInfo): string => `Merged · ${parts.length} clips`;

export const dateAndTime = localTime({ dateStyle: "medium", timeStyle: "short" });

export function captureTime(clip: ListedClip): string {
  const closedAt = Date.parse(clip.closedAt);
  return Number.isNaN(closedAt) ? "capture time not recorded" : dateAndTime(closedAt);
}

export const countClips = (count: number): string => `${count} ${count === 1 ? "clip" : "clips"}`;

export function findClips(clips: readonly ListedClip[], search: string): readonly ListedClip[] {
  const query = search.trim().toLowerCase();
  return query ? clips.filter((clip) => clipName(clip).toLowerCase().includes(query)) : clips;
}

/** For example "1h05m", or "12m". */
export function formatKeptDuration(totalSeconds: number): string {
  const total = Math.round(Math.max(0, totalSeconds) / 60);
  const hours = Math.floor(total / 60);
  return hours > 0 ? `${hours}h${String(total % 60).padStart(2, "0")}m` : `${total}m`;
}

export function clipsSummaryLine(clips: readonly ListedClip[]): string {
  const count = (status: ListedClip["status"]) => clips.filter((clip) => clip.status === status).length;
  const kept = formatKeptDuration(clips.reduce((sum, clip) => sum + clip.durationSeconds, 0));
  return `${countClips(clips.length)} · ${count("ready")} ready · ${count("raw")} awaiting export · ${kept} kept`;
}
