import type { ClipRecord } from "#model/clip.ts";
import { clipName, mergeLabel } from "./clipFacts.ts";
import { formatDuration, formatPnl } from "./formats.ts";

/** For example "ES1! · Long · 2:14 · +$420.00". */
export function clipLine(clip: ClipRecord): string {
  const { merge, side, durationSeconds, pnl, pnlUnit } = clip;
  const kind = merge ? mergeLabel(merge) : side === "long" ? "Long" : "Short";
  return [clipName(clip), kind, formatDuration(durationSeconds), formatPnl(pnl, pnlUnit)].join(" · ");
}
