import type { ClipRecord } from "./clip.ts";

/**
 * A position that is still open when its recording stops may be recorded again. Each of its clips shows its whole
 * result so far, so only the last has the one that counts. The clips' evidence says how they belong together.
 */

const LEFT_OPEN = /^The position was still open at (\S+) when this recording stopped\.$/;
const RECORDED_BEFORE = "The same position was recorded before, in clip ";

export const leftOpen = (price: number | null | undefined): string =>
  `The position was still open at ${price ?? "?"} when this recording stopped.`;

export const recordedBefore = (earlier: ClipRecord): string => RECORDED_BEFORE + positionOf(earlier);

/** The entry price that the position had then; NaN when it was closed, or its price was not read. */
export const priceWhenLeftOpen = ({ detection }: ClipRecord): number =>
  Number(detection?.evidence?.map((line) => LEFT_OPEN.exec(line)?.[1]).find(Boolean));

export function lastOfEachPosition(clips: readonly ClipRecord[]): ClipRecord[] {
  const oldestFirst = clips.toSorted((a, b) => Date.parse(a.closedAt) - Date.parse(b.closedAt));
  const last = new Map(oldestFirst.map((clip) => [positionOf(clip), clip]));
  return clips.filter((clip) => last.get(positionOf(clip)) === clip);
}

/** The clip in which the position was first recorded, whether it is still there or not. */
const positionOf = ({ id, detection }: ClipRecord): string =>
  detection?.evidence?.find((line) => line.startsWith(RECORDED_BEFORE))?.slice(RECORDED_BEFORE.length) ?? id;
