import { expect, test } from "vitest";
import { played } from "../testing/testFootage.ts";
import { cutIntoChunks, placeOnOutput } from "./pieces.ts";

const FOUR_PROCESSES = 4;

test.each([
  ["an export of a few seconds stays whole", [played(0, 6)], 1],
  ["one of half a minute keeps every process busy", [played(0, 2.5), played(2.5, 5), played(5, 28)], 4],
  ["one of a few frames stays whole, however much is read for them", [played(0, 400, 1000)], 1],
  ["a long one gives each process two", [played(0, 40), played(100, 500, 16), played(600, 640)], 8],
])("%s", (_, segments, count) => {
  const chunks = cutIntoChunks(placeOnOutput(segments, 30), FOUR_PROCESSES);
  expect(chunks).toHaveLength(count);
  const seconds = segments.reduce((sum, { start, end, speed }) => sum + (end - start) / speed, 0);
  const ends = chunks.map(({ firstFrame, frames }) => firstFrame + frames);
  expect([0, ...ends]).toEqual([...chunks.map(({ firstFrame }) => firstFrame), seconds * 30]);
});
