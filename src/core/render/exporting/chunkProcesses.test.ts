import { expect, test } from "vitest";
import { chunkProcesses } from "./chunkProcesses.ts";

const GIB = 1024 ** 3;
const [FULL_HD, UHD] = [
  { width: 1920, height: 1080 },
  { width: 3840, height: 2160 },
];

test.each([
  ["1080p on a small computer", FULL_HD, "balanced", 8, 2],
  ["1080p on a large one", FULL_HD, "high", 32, 4],
  ["4K in the best quality, of which two would fill a small computer", UHD, "high", 8, 1],
  ["4K in the best quality with memory for all", UHD, "high", 64, 4],
] as const)("%s", (_, canvas, quality, memory, processes) => {
  const machine = { platform: "darwin", cores: memory === 8 ? 4 : 16, memoryBytes: memory * GIB };
  expect(chunkProcesses({ canvas, quality }, machine)).toBe(processes);
  expect(chunkProcesses({ canvas, quality }, { ...machine, platform: "linux" })).toBe(Math.min(2, processes));
});
