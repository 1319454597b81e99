import type { ClipRecord } from "#model/clip.ts";
import { formatDuration, formatPnl } from "./formats.ts";

/** For example "ES1! · Long · 2:14 · +$420.00". */
export const clipLine = ({ symbol, side, durationSeconds, pnl, pnlUnit }: ClipRecord): string =>
  [symbol, side === "long" ? "Long" : "Short", formatDuration(durationSeconds), formatPnl(pnl, pnlUnit)].join(
    " · ",
  );
