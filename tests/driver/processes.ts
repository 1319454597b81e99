import { execFile } from "node:child_process";
import { promisify } from "node:util";

const run = promisify(execFile);

/** A process that has ended stays listed until somebody collects it, but not on Windows. */
export async function isRunning(processId: number): Promise<boolean> {
  try {
    if (process.platform === "win32") return process.kill(processId, 0);
    const { stdout } = await run("ps", ["-o", "state=", "-p", `${processId}`]);
    return !stdout.startsWith("Z");
  } catch {
    return false;
  }
}
