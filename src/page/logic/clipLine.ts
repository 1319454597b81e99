import type { ClipRecord } from "#model/clip.ts";
import { tickerOf } from "#model/trades.ts";
import { formatDuration, formatPnl } from "./formats.ts";

/** For example "ES1! · Long · 2:14". */
export const clipChoice = (clip: ClipRecord): string =>
  [tickerOf(clip), clip.side === "long" ? "Long" : "Short", formatDuration(clip.durationSeconds)].join(" · ");

/** With its result: "ES1! · Long · 2:14 · +$420.00". */
export const clipLine = (clip: ClipRecord): string =>
  `${clipChoice(clip)} · ${formatPnl(clip.pnl, clip.pnlUnit)}`;
