import { spawnSync } from "node:child_process";
import { availableParallelism, cpus } from "node:os";

/**
 * Keeps a worker, and what it starts, on so many processors. Programs start threads for every processor that they see,
 * and while the other workers are busy, those only get in each other's way.
 */
const share = Number(process.env.PROCESSORS_OF_WORKER);
if (process.platform === "linux" && availableParallelism() > share) {
  const first = Number(process.env.VITEST_POOL_ID);
  const own = Array.from({ length: share }, (_, index) => (first + index) % cpus().length);
  spawnSync("taskset", ["--all-tasks", "--cpu-list", "--pid", own.join(), `${process.pid}`]);
}
