import { type ChildProcess, spawn } from "node:child_process";
import { constants, setPriority } from "node:os";
import { describeError } from "#core/common/index.ts";
import { RenderFailure, type RenderStage } from "../renderFailure.ts";
import { endsWithApplication } from "./leftovers.ts";

/** Starts ffmpeg and ffprobe, waits for their end and keeps a bounded part of what they write. */

export type ProcessSpawner = (
  command: string,
  args: readonly string[],
  options: { stdout: "ignore" | "pipe"; timeoutMs?: number; givesWay?: boolean },
) => ChildProcess;

export const defaultSpawn: ProcessSpawner = (command, args, { stdout, timeoutMs, givesWay }) => {
  const child = spawn(command, [...args], {
    stdio: ["ignore", stdout, "pipe"],
    windowsHide: true,
    ...(timeoutMs ? { timeout: timeoutMs } : {}),
  });
  // The recording of the next trade must not lose pictures to any work on the last one. On Linux nothing is recorded.
  if ((givesWay || process.platform !== "linux") && child.pid !== undefined) {
    try {
      setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    } catch {
      // The program may have ended already; it runs as well without the lower priority.
    }
  }
  return endsWithApplication(child);
};

/** Enough for a line on every frame of a day's recording. */
const STDOUT_LIMIT = 256 * 1024 * 1024;
const STDERR_TAIL = 65_536;
export const MESSAGE_TAIL = 2_000;

/** ffmpeg reports twice a second while it works. One that says nothing for five minutes hangs. */
export const SILENCE_CHECK_MS = 10_000;
const SILENT_CHECKS_ALLOWED = 30;

export interface ProcessRun {
  spawn: ProcessSpawner;
  command: string;
  /** How messages call the program. */
  name: string;
  args: readonly string[];
  stage: RenderStage;
  keepStdout?: boolean;
  /** Leaves the processors to whatever else has to be done. */
  givesWay?: boolean;
  timeoutMs?: number;
  /** Set for runs that keep reporting: one that stays silent for thirty checks is ended. */
  silenceCheckMs?: number;
  /** Ends the program. */
  signal?: AbortSignal;
  onStderr?: (kept: string) => void;
}

export interface ProcessEnd {
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
}

/** Fails only when the program cannot be started, or was ended by its signal. */
export function runProcess(run: ProcessRun): Promise<ProcessEnd> {
  const { signal: stop } = run;
  return new Promise((resolve, reject) => {
    stop?.throwIfAborted();
    let stdout = "";
    let stderr = "";
    const failToStart = (thrown: unknown) =>
      reject(
        new RenderFailure(run.stage, `Unable to start ${run.name}: ${describeError(thrown)}`, stderr.trim()),
      );
    let child: ChildProcess;
    try {
      child = run.spawn(run.command, run.args, {
        stdout: run.keepStdout ? "pipe" : "ignore",
        timeoutMs: run.timeoutMs,
        givesWay: run.givesWay,
      });
    } catch (error) {
      failToStart(error);
      return;
    }

    const end = () => child.kill("SIGKILL");
    stop?.addEventListener("abort", end);
    const cleanUp = () => {
      stop?.removeEventListener("abort", end);
      clearInterval(watchdog || undefined);
    };

    // Counted in checks, not by the clock: a computer that slept must not look like a program that hung.
    let silentChecks = 0;
    const watchdog =
      run.silenceCheckMs &&
      setInterval(() => {
        silentChecks += 1;
        if (silentChecks > SILENT_CHECKS_ALLOWED) end();
      }, run.silenceCheckMs);

    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      silentChecks = 0;
      if (stdout.length < STDOUT_LIMIT) stdout += text;
    });
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      silentChecks = 0;
      stderr = (stderr + text).slice(-STDERR_TAIL);
      run.onStderr?.(stderr);
      // It would go on without that file to the end of an export that has failed already.
      if (run.silenceCheckMs && UNREADABLE.test(stderr)) end();
    });
    child.once("error", (error) => {
      cleanUp();
      failToStart(error);
    });
    child.once("close", (code, signal) => {
      cleanUp();
      if (stop?.aborted) reject(stop.reason);
      else resolve({ code, signal, stdout, stderr });
    });
  });
}

export function assertSucceeded(
  { code, signal, stderr }: ProcessEnd,
  run: Pick<ProcessRun, "name" | "stage">,
) {
  // FFmpeg ends well even when the end of its file could not be written, or footage behind a cut is gone.
  if (code === 0 && !UNREADABLE.test(stderr) && !UNWRITABLE.test(stderr)) return;
  const lacking = LACKING.exec(stderr)?.[1];
  if (lacking)
    throw new RenderFailure(
      run.stage,
      `This computer's FFmpeg was made without "${lacking}", which this needs. Install a complete build of FFmpeg and try again.`,
      stderr,
    );
  const outcome = signal ? `signal ${signal}` : `exit code ${code}`;
  const complaints = stderr.split(/[\r\n]+/).filter((line) => line.trim() && !PROGRESS_LINE.test(line));
  const detail = complaints.join("\n").trim().slice(-MESSAGE_TAIL);
  throw new RenderFailure(
    run.stage,
    `${run.name} failed with ${outcome}${detail ? `: ${detail}` : ""}`,
    stderr,
  );
}

const UNREADABLE = /Impossible to open/;
const UNWRITABLE = /No space left on device|Error writing trailer of/;
const LACKING = /(?:No such filter: |Unknown encoder )'([^']+)'/;
const PROGRESS_LINE = /^(frame|size)=/;
