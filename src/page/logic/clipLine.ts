import type { ClipRecord } from "#model/clip.ts";
import { tickerOf } from "#model/trades.ts";
import { captureTime } from "./clipFacts.ts";
import { formatDuration, formatPnl } from "./formats.ts";

const tradeLine = (clip: ClipRecord): string =>
  [tickerOf(clip), clip.side === "long" ? "Long" : "Short", formatDuration(clip.durationSeconds)].join(" · ");

/** For example "ES1! · Long · 2:14 · Jan 2, 2026, 10:00 AM": the time tells clips of one ticker apart. */
export const clipChoice = (clip: ClipRecord): string => `${tradeLine(clip)} · ${captureTime(clip)}`;

/** With its result: "ES1! · Long · 2:14 · +$420.00". */
export const clipLine = (clip: ClipRecord): string =>
  `${tradeLine(clip)} · ${formatPnl(clip.pnl, clip.pnlUnit)}`;
