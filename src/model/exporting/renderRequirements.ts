/** Whether this computer renders exports at a comfortable pace. */
export interface RenderRequirements {
  platform: string;
  logicalCores: number;
  memoryGiB: number;
  status: "slow" | "ready";
  reasons: string[];
}

const GIB = 1024 ** 3;

/** Only on Windows can a computer be too slow to recommend. */
export function assessRenderRequirements(
  platform: string,
  logicalCores: number,
  memoryBytes: number,
): RenderRequirements {
  const memoryGiB = Math.round((memoryBytes / GIB) * 10) / 10;
  const reasons: string[] = [];
  if (platform === "win32") {
    if (logicalCores < 8) reasons.push("Fewer than 8 logical CPU cores");
    if (memoryGiB < 16) reasons.push("Less than 16 GB of memory");
  }
  return {
    platform,
    logicalCores,
    memoryGiB,
    status: reasons.length > 0 ? "slow" : "ready",
    reasons,
  };
}
