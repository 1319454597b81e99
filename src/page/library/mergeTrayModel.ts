/*
 * Turns the ids picked for a merge into items with a label and an eligibility, and sums those up
 * for the tray. It also converts a pointer position into an index in the order. The functions keep
 * no state, so the results depend on their arguments alone.
 */
import type { ListedClip } from "#model/clip.ts";
import {
  formatMergeDuration,
  MERGE_MAX_PARTS,
  MERGE_MIN_PARTS,
  type MergeEligibility,
  mergeEligibility,
} from "#model/editing/mergeRules.ts";
import type { Rect } from "#model/geometry.ts";
import { clipName, tickerOf } from "#model/trades.ts";
import { countClips } from "../logic/clipFacts.ts";

/** The clips picked for a merge, and whether they can be merged. */

export interface TrayItem {
  clip: ListedClip;
  label: string;
  eligibility: MergeEligibility;
}

export function trayItems(selection: readonly string[], clips: readonly ListedClip[]): TrayItem[] {
  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  // The result keeps the order of picking, not that of the library. An id without a clip yields an
  // empty array, which `flatMap` drops.
  return selection.flatMap((id) => {
    const clip = byId.get(id);
    return clip ? { clip, label: clipName(clip), eligibility: mergeEligibility(clip) } : [];
  });
}

export interface TraySummary {
  count: string;
  totalLabel: string;
  /** Why the clips cannot be merged. */
  disabledReason?: string;
}

export function traySummary(items: readonly TrayItem[]): TraySummary {
  // One NaN would turn the whole sum into NaN, so unknown lengths are left out of the total but
  // not of the count.
  const lengths = items.map(({ clip }) => clip.durationSeconds).filter(Number.isFinite);
  return {
    count: countClips(items.length),
    totalLabel: formatMergeDuration(lengths.reduce((sum, seconds) => sum + seconds, 0)),
    disabledReason: disabledReason(items),
  };
}

/**
 * The number of clips is checked first; after that the first item in merge order that is not
 * eligible gives the reason.
 */
function disabledReason(items: readonly TrayItem[]): string | undefined {
  if (items.length < MERGE_MIN_PARTS) return `Select at least ${MERGE_MIN_PARTS} clips`;
  if (items.length > MERGE_MAX_PARTS) return `At most ${MERGE_MAX_PARTS} clips`;
  for (const { clip, eligibility } of items) {
    if (!eligibility.ok) return `${tickerOf(clip)}: ${eligibility.reason}`;
  }
  return;
}

/** Where a dragged item lands: on the pointer's line, in the place of the item nearest to the pointer. */
export function dropIndexFor(pointer: Pick<Rect, "x" | "y">, items: readonly Rect[]): number {
  const besideLine = ({ y, height }: Rect) => Math.abs(pointer.y - y - height / 2);
  const besideItem = ({ x, width }: Rect) => Math.abs(pointer.x - x - width / 2);
  // The line decides first and the horizontal distance only breaks ties. With 100 wide items at x
  // 0 and 110 on the pointer's line, x 120 is 70 from the first centre and 40 from the second, so
  // the second wins.
  const [nearest] = items.toSorted(
    (one, other) => besideLine(one) - besideLine(other) || besideItem(one) - besideItem(other),
  );
  // An empty list gives 0.
  return nearest ? items.indexOf(nearest) : 0;
}
