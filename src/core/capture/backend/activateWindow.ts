/*
 * Runs the helper program once for a single window and turns its exit code and printed JSON into a
 * promise. The source id is checked before any process starts; after that the time limit, a
 * process error and the closing of the process compete, and the first to settle the promise
 * decides.
 */
import type { ChildProcess, SpawnOptions } from "node:child_process";
import type { JsonObject } from "#contract/helperProtocol.ts";

export type SpawnProcess = (program: string, args: string[], options: SpawnOptions) => ChildProcess;

const TIME_LIMIT_MS = 5_000;
/**
 * Counted in characters. Text beyond the limit is dropped while the pipe is still read, so a
 * talkative helper neither fills memory nor blocks on a full pipe.
 */
const MAX_OUTPUT = 16_000;
const MAX_ERROR_OUTPUT = 4_000;

/**
 * Brings a window forward by a short run of the helper program: Windows passes the foreground application's right
 * to do so on to a process that it has just started, but not to the long-lived helper.
 */
export function activateWindow(
  payload: object,
  helper: string | undefined,
  timeoutMs: number,
  spawnProcess: SpawnProcess,
): Promise<JsonObject> {
  const sourceId = String((payload as JsonObject).sourceId);
  // An id of another form leaves no match, which becomes NaN and fails the check below, as does
  // "window:0". "window:42" gives 42.
  const number = Number(/^window:(\d+)$/.exec(sourceId)?.[1]);
  if (!Number.isSafeInteger(number) || number <= 0)
    return Promise.reject(new Error("Only a valid selected window can be activated."));
  if (!helper) return Promise.reject(new Error("The Windows activation helper is unavailable."));

  return new Promise((resolve, reject) => {
    const run = spawnProcess(helper, ["--activate-window", sourceId], {
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
      shell: false,
    });
    let output = "";
    let complaints = "";
    run.stdout?.setEncoding("utf8").on("data", (chunk: string) => {
      output = (output + chunk).slice(0, MAX_OUTPUT);
    });
    run.stderr?.setEncoding("utf8").on("data", (chunk: string) => {
      complaints = (complaints + chunk).slice(0, MAX_ERROR_OUTPUT);
    });
    // The caller can shorten the wait but not extend it: 1,000 stays 1,000, while 20,000 becomes
    // 5,000.
    const limit = setTimeout(
      () => {
        // The kill leads to a "close" later, whose own rejection has no effect because the promise
        // is settled by then.
        run.kill("SIGKILL");
        reject(new Error("Windows source activation timed out."));
      },
      Math.min(timeoutMs, TIME_LIMIT_MS),
    );
    run.on("error", (error) => {
      clearTimeout(limit);
      reject(error);
    });
    // Unlike "exit", "close" comes after the output streams have ended, so the answer is complete.
    // A process ended by a signal has the code null and counts as failed.
    run.on("close", (code) => {
      clearTimeout(limit);
      if (code !== 0) {
        reject(new Error(complaints.trim() || "Windows source activation failed."));
        return;
      }
      // An exception thrown in this listener would not reach the promise by itself, so it is
      // caught and passed on.
      try {
        resolve(readActivation(output));
      } catch (error) {
        reject(error);
      }
    });
  });
}

function readActivation(output: string): JsonObject {
  const answer = JSON.parse(output) as JsonObject | null;
  // `raised: false` is a valid answer and is handed to the caller; only a missing or non-boolean
  // value is an error.
  if (typeof answer?.raised !== "boolean")
    throw new Error("Invalid activation response. Rebuild the Windows helper.");
  return answer;
}
