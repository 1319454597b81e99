import { type Clock, describeError, systemClock } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";

/** Ends the application in order and under a deadline: a step that hangs never keeps the process alive. */

const SHUTDOWN_DEADLINE_MS = 10_000;
const WINDOWS_SHUTDOWN_DEADLINE_MS = 30_000;
const PAGE_DEADLINE_MS = 2_000;

export interface ShutdownStep {
  name: string;
  /** What the log says when the step fails, before the reason. */
  failure: string;
  run: () => unknown;
}

export interface ShutdownPlan {
  /** What the page has to do while its requests are still answered. */
  finishPage: () => Promise<unknown> | undefined;
  /** Ends the page's requests, prompts and panels, which must not meet services that have ended. */
  detach: () => void;
  /** Asked for when the application quits: only what was built by then. */
  steps: () => ShutdownStep[];
  /** The deadline has passed: nothing may be installed over unfinished work. */
  giveUp: () => void;
  /** True when an update takes over and ends the application itself. */
  handOver: () => boolean;
}

export class Shutdown {
  private phase: "running" | "ending" | "ended" = "running";
  private failure?: string;
  private wantedAgain = false;

  constructor(
    private readonly shell: Shell,
    private readonly plan: ShutdownPlan,
  ) {
    shell.on("quit-requested", (request) => {
      if (this.phase === "ended") return;
      request.hold();
      if (this.phase === "ending") return;
      this.phase = "ending";
      void this.end();
    });
  }

  get started(): boolean {
    return this.phase !== "running";
  }

  /** Ends the application. The explanation is shown last, since nothing goes on while its box is open. */
  fail(explanation: string): void {
    if (this.started) return;
    this.failure = explanation;
    this.shell.quit();
  }

  /** Somebody has opened the application while it was ending. */
  startAgain(): void {
    if (this.phase === "ended") this.shell.startAgain();
    else this.wantedAgain = true;
  }

  private async end(): Promise<void> {
    const lastWork = this.plan.finishPage()?.catch(() => {});
    if (lastWork) await finishesWithin(PAGE_DEADLINE_MS, lastWork);
    const detach = { name: "windows", failure: "Window shutdown failed", run: this.plan.detach };
    let current = "";
    const runSteps = async () => {
      for (const step of [detach, ...this.plan.steps()]) {
        current = step.name;
        try {
          await step.run();
        } catch (error) {
          console.warn(`${step.failure}:`, describeError(error));
        }
      }
    };
    const deadlineMs =
      this.shell.info.platform === "win32" ? WINDOWS_SHUTDOWN_DEADLINE_MS : SHUTDOWN_DEADLINE_MS;
    const inTime = await finishesWithin(deadlineMs, runSteps());
    if (!inTime) {
      this.plan.giveUp();
      console.warn(`Shutdown deadline of ${deadlineMs}ms passed during: ${current}. Exiting anyway.`);
    }
    this.phase = "ended";
    if (this.failure) {
      this.shell.showErrorBox("Velmora has to close", this.failure);
      this.shell.exit(1);
      return;
    }
    if (inTime && this.plan.handOver()) return;
    if (this.wantedAgain) this.shell.startAgain();
    if (inTime) this.shell.quit();
    else this.shell.exit(0);
  }
}

/** Whether the work ends in this time. The clock decides, as a timer may fire early. */
export function finishesWithin(
  milliseconds: number,
  work: Promise<unknown>,
  clock: Clock = systemClock,
): Promise<boolean> {
  const startedAt = clock.now();
  let timer: NodeJS.Timeout;
  const deadline = new Promise<boolean>((resolve) => {
    const check = () => {
      const remaining = milliseconds - (clock.now() - startedAt);
      if (remaining > 0) timer = setTimeout(check, remaining);
      else resolve(false);
    };
    check();
  });
  return Promise.race([work.then(() => true), deadline]).finally(() => clearTimeout(timer));
}
