import { type ChildProcess, spawn } from "node:child_process";
import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { constants, setPriority } from "node:os";
import { describeError, FULL_DISK } from "#core/common/index.ts";
import { RenderFailure, type RenderStage } from "../renderFailure.ts";
import { endsWithApplication } from "./leftovers.ts";

/** Starts ffmpeg and ffprobe, waits for their end and keeps a bounded part of what they write. */

export type ProcessSpawner = (
  command: string,
  args: readonly string[],
  options: { stdout: "ignore" | "pipe"; timeoutMs?: number },
) => ChildProcess;

export const defaultSpawn: ProcessSpawner = (command, args, { stdout, timeoutMs }) => {
  const child = spawn(command, [...args], {
    stdio: ["ignore", stdout, "pipe"],
    windowsHide: true,
    ...(timeoutMs ? { timeout: timeoutMs } : {}),
  });
  // The recording of the next trade must not lose pictures to it. On Linux nothing is recorded.
  if (process.platform !== "linux" && child.pid !== undefined) {
    try {
      setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    } catch {
      // The program may have ended already; it runs as well without the lower priority.
    }
  }
  return endsWithApplication(child);
};

const STDOUT_LIMIT = 256 * 1024 * 1024;
const STDERR_TAIL = 65_536;
export const MESSAGE_TAIL = 2_000;

/** Counted in checks, not by the clock: a computer that slept must not look like a program that hangs. */
const SILENCE_CHECK_MS = 10_000;
const SILENT_CHECKS_ALLOWED = 30;

export interface ProcessRun {
  spawn: ProcessSpawner;
  command: string;
  /** How messages call the program. */
  name: string;
  args: readonly string[];
  stage: RenderStage;
  keepStdout?: boolean;
  /** Takes the lines of an answer that may grow with a recording, and says which of them need not be kept. */
  takeLine?: ((line: string) => boolean) | undefined;
  /**
   * The program tells its progress all the time, and its last argument is the file that it writes. Once both have stood
   * still for five minutes it hangs, and is ended. It is silent while it moves a long video's index to the front.
   */
  reports?: boolean;
  timeoutMs?: number;
  /** Ends the program. */
  signal?: AbortSignal;
  onStderr?: (kept: string) => void;
}

export interface ProcessEnd {
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
  /** The first complaint of a failure for which ffmpeg may still report success. */
  hiddenFailure?: string;
}

/** Fails only when the program cannot be started, hangs, or is ended by its signal; `assertSucceeded` judges the rest. */
export function runProcess(run: ProcessRun): Promise<ProcessEnd> {
  const { signal: stop } = run;
  return new Promise((resolve, reject) => {
    stop?.throwIfAborted();
    let stdout = "";
    /** The beginning of a line that is still to be taken. */
    let unfinished = "";
    let stderr = "";
    let hiddenFailure: string | undefined;
    const failToStart = (thrown: unknown) =>
      reject(
        new RenderFailure(run.stage, `Unable to start ${run.name}: ${describeError(thrown)}`, stderr.trim()),
      );
    let child: ChildProcess;
    try {
      child = run.spawn(run.command, run.args, {
        stdout: run.keepStdout ? "pipe" : "ignore",
        timeoutMs: run.timeoutMs,
      });
    } catch (error) {
      failToStart(error);
      return;
    }

    const end = () => child.kill("SIGKILL");
    stop?.addEventListener("abort", end);
    let silentChecks = 0;
    let writtenAt = 0;
    const noteWriting = ({ mtimeMs }: Stats) => {
      if (mtimeMs !== writtenAt) silentChecks = 0;
      writtenAt = mtimeMs;
    };
    const watch = setInterval(() => {
      if (!run.reports) return;
      silentChecks += 1;
      if (silentChecks > SILENT_CHECKS_ALLOWED) end();
      else stat(run.args.at(-1)!).then(noteWriting, () => {});
    }, SILENCE_CHECK_MS);
    const cleanUp = () => {
      stop?.removeEventListener("abort", end);
      clearInterval(watch);
    };
    const keep = (text: string) => {
      if (stdout.length < STDOUT_LIMIT) stdout += text;
    };
    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      if (!run.takeLine) return keep(text);
      const lines = `${unfinished}${text}`.split("\n");
      unfinished = lines.pop()!;
      for (const line of lines) if (!run.takeLine(line)) keep(`${line}\n`);
    });
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      silentChecks = 0;
      stderr = (stderr + text).slice(-STDERR_TAIL);
      hiddenFailure ??= HIDDEN_FAILURE.exec(stderr)?.[0];
      run.onStderr?.(stderr);
    });
    child.once("error", (error) => {
      cleanUp();
      failToStart(error);
    });
    child.once("close", (code, signal) => {
      cleanUp();
      if (stop?.aborted) reject(stop.reason);
      else if (silentChecks > SILENT_CHECKS_ALLOWED)
        reject(new RenderFailure(run.stage, `${run.name} stopped responding.`, stderr));
      else resolve({ code, signal, stdout: stdout + unfinished, stderr, hiddenFailure });
    });
  });
}

export function assertSucceeded(
  { code, signal, stderr, hiddenFailure }: ProcessEnd,
  run: Pick<ProcessRun, "name" | "stage">,
) {
  if (code === 0 && !hiddenFailure) return;
  if (`${hiddenFailure}${stderr}`.includes(NO_SPACE)) {
    const failure = new RenderFailure(run.stage, `${NO_SPACE}. Free some space and try again.`, stderr);
    throw Object.assign(failure, { code: FULL_DISK });
  }
  if (stderr.includes(WRONG_FORMAT))
    throw new RenderFailure(run.stage, "One of this clip's files is no recording.", stderr);
  const outcome = signal ? `signal ${signal}` : `exit code ${code}`;
  const complaints = stderr.split(/[\r\n]+/).filter((line) => !PROGRESS_LINE.test(line));
  const detail = ((code === 0 && hiddenFailure) || complaints.join("\n")).trim().slice(-MESSAGE_TAIL);
  throw new RenderFailure(
    run.stage,
    `${run.name} failed with ${outcome}${detail ? `: ${detail}` : ""}`,
    stderr,
  );
}

const PROGRESS_LINE = /^(frame|size)=/;

const NO_SPACE = "No space left on device";
const WRONG_FORMAT = "Format not on whitelist";

/** ffmpeg reports success even when it could not write the end of a file, or read the footage after a cut. */
const HIDDEN_FAILURE = /.*(Impossible to open|No space left on device|Error writing trailer of).*/;
