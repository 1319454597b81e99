import { formatShortTimecode } from "../tradeFigures.ts";

/** Recorded footage that is damaged or gone. Its seconds still count in the recording, but no edit plays them. */

interface Stretch {
  start: number;
  end: number;
}

/** What the stretches last together. */
export const secondsIn = (stretches: readonly Stretch[]): number =>
  stretches.reduce((sum, { start, end }) => sum + end - start, 0);

/** A shorter stretch is a remainder of cutting that nobody would see. */
const SHORTEST_STRETCH_SECONDS = 0.01;

export const withoutLost = <Part extends Stretch>(
  parts: readonly Part[],
  lost: readonly Stretch[] = [],
): Part[] =>
  lost.reduce<Part[]>(
    (kept, hole) =>
      kept.flatMap((part) =>
        hole.end <= part.start || hole.start >= part.end
          ? part
          : [
              { ...part, end: Math.min(part.end, hole.start) },
              { ...part, start: Math.max(part.start, hole.end) },
            ].filter(({ start, end }) => end - start > SHORTEST_STRETCH_SECONDS),
      ),
    [...parts],
  );

/** Sorts lost stretches, and joins those that touch. */
export function joinLost(lost: readonly Stretch[]): Stretch[] {
  const joined: Stretch[] = [];
  for (const { start, end } of lost.toSorted((a, b) => a.start - b.start)) {
    const last = joined.at(-1);
    if (last && start - last.end < SHORTEST_STRETCH_SECONDS) last.end = Math.max(last.end, end);
    else joined.push({ start, end });
  }
  return joined;
}

/** The lost seconds that an edit would have played. */
export const lostTo = (parts: readonly Stretch[], lost: readonly Stretch[] = []): Stretch[] =>
  lost.flatMap((hole) => {
    const met = parts.filter(
      ({ start, end }) => Math.min(end, hole.end) - Math.max(start, hole.start) > SHORTEST_STRETCH_SECONDS,
    );
    return met.length > 0
      ? { start: Math.max(hole.start, met[0]!.start), end: Math.min(hole.end, met.at(-1)!.end) }
      : [];
  });

const PLACES_NAMED = 3;

export function describeLost(lost: readonly Stretch[]): string {
  const places = lost.slice(0, PLACES_NAMED).map(({ start }) => formatShortTimecode(start));
  const more = lost.length > PLACES_NAMED ? ` and ${lost.length - PLACES_NAMED} more places` : "";
  return `${secondsIn(lost).toFixed(1)} s of the recording are damaged or missing (at ${places.join(", ")}${more}), so the video leaves them out.`;
}
