import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { availableParallelism } from "node:os";

/**
 * Keeps a worker, and what it starts, on so many of the processors that the run may use. Programs start threads for every
 * processor that they see, and while the other workers are busy, those only get in each other's way.
 */
const share = Number(process.env.PROCESSORS_OF_WORKER);
if (process.platform === "linux" && availableParallelism() > share) {
  const first = Number(process.env.VITEST_POOL_ID);
  const usable = usableProcessors();
  const own = Array.from({ length: share }, (_, index) => usable[(first + index) % usable.length]);
  spawnSync("taskset", ["--all-tasks", "--cpu-list", "--pid", own.join(), `${process.pid}`]);
}

function usableProcessors(): number[] {
  const [, ranges] = /^Cpus_allowed_list:\s*(.+)$/m.exec(readFileSync("/proc/self/status", "utf8"))!;
  return ranges!.split(",").flatMap((range) => {
    const [first, last = first] = range.split("-").map(Number);
    return Array.from({ length: last! - first! + 1 }, (_, index) => first! + index);
  });
}
