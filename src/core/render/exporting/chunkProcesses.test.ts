/*
 * Pins the process count for given canvases, cores and memory; both machine figures are passed in,
 * so the computer running the test has no influence.
 */
import { expect, test } from "vitest";
import { chunkProcesses } from "./chunkProcesses.ts";

const GIB = 1024 ** 3;
const [FULL_HD, UHD] = [
  { width: 1920, height: 1080 },
  { width: 3840, height: 2160 },
];

// Eight cores give round(8 / 3) = 3 where memory suffices.
test.each([
  ["1080p on a small computer", FULL_HD, "balanced", 4, 8, 2],
  ["1080p on eight cores", FULL_HD, "balanced", 8, 16, 3],
  ["1080p on a large computer", FULL_HD, "high", 16, 32, 4],
  ["4K in the best quality, of which two would fill a small computer", UHD, "high", 4, 8, 1],
  ["4K in the best quality with memory for all", UHD, "high", 16, 64, 4],
] as const)("%s", (_, canvas, quality, cores, memory, processes) => {
  expect(chunkProcesses({ canvas, quality }, { cores, memoryBytes: memory * GIB })).toBe(processes);
});
