import { expect, test } from "vitest";
import { played } from "../testing/testFootage.ts";
import { cutIntoChunks, framesOf, sourceRange } from "./exportPieces.ts";

const FOUR_PROCESSES = 4;

test.each([
  ["an export of a few seconds stays whole", [played(0, 6)], 1],
  ["one of half a minute keeps every process busy", [played(0, 2.5), played(2.5, 5), played(5, 28)], 4],
  ["a long one gives each process two", [played(0, 40), played(100, 500, 16), played(600, 640)], 8],
])("%s", (_, segments, count) => {
  const chunks = cutIntoChunks(segments, 30, FOUR_PROCESSES);
  expect(chunks).toHaveLength(count);
  const seconds = segments.reduce((sum, { start, end, speed }) => sum + (end - start) / speed, 0);
  expect(framesOf(chunks.flat())).toBe(Math.round(seconds * 30));
  const pieces = chunks.flat().toSorted((a, b) => a.firstFrame - b.firstFrame);
  expect(pieces).toEqual(chunks.flat());
  for (const piece of pieces) expect(sourceRange(piece).end - sourceRange(piece).start).toBeGreaterThan(1);
});
