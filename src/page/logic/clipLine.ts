import type { ListedClip } from "#model/clip.ts";
import { formatDuration } from "#model/tradeFigures.ts";
import { clipName } from "#model/trades.ts";
import { captureTime, mergeLabel } from "./clipFacts.ts";
import { formatPnl } from "./formats.ts";

const sideOf = ({ merge, side }: ListedClip): string => {
  if (merge) return mergeLabel(merge);
  return side === "long" ? "Long" : "Short";
};

const tradeLine = (clip: ListedClip): string =>
  [clipName(clip), sideOf(clip), formatDuration(clip.durationSeconds)].join(" · ");

/** For example "ES1! · Long · 2:14 · Jan 2, 2026, 10:00 AM": the time tells clips of one ticker apart. */
export const clipChoice = (clip: ListedClip): string => `${tradeLine(clip)} · ${captureTime(clip)}`;

/** For example "ES1! · Long · 2:14 · +$420.00". */
export const clipLine = (clip: ListedClip): string =>
  `${tradeLine(clip)} · ${formatPnl(clip.pnl, clip.pnlUnit)}`;
