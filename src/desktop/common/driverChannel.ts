import type { ShellWindow } from "../shell.ts";

/** What the process that started a development run may ask of its windows. */
export type DriverRequest = { driver: number } & (
  | { type: "windows" }
  | { type: "command"; window: number; method: string; params: object }
  /** What the next open dialog answers, instead of being shown. */
  | { type: "choose-files"; paths: string[] }
  | { type: "quit" }
);
export type DriverAnswer = { driver: number } & ({ result: unknown } | { error: string });
export interface DrivenWindowInfo {
  id: number;
  title: string;
  url: string;
  visible: boolean;
}

interface DrivenShell {
  windows(): (ShellWindow & { command(method: string, params: object): Promise<unknown> })[];
  quit(): void;
  chooseFiles?(paths: string[]): void;
}

/**
 * Lets tests and demonstrations drive the real windows over the channel that Node gives a child process. It exists
 * only in a development run that was started with VELMORA_DRIVER=1 and such a channel; no port is open.
 */
export function openDriverChannel(shell: DrivenShell): void {
  if (process.env.VELMORA_DRIVER !== "1" || !process.send) return;
  const answer = (message: DriverAnswer) => process.send?.(message, undefined, undefined, () => {});
  // Whoever drove the application has ended, and nobody else would end it.
  process.once("disconnect", () => process.kill(process.pid, "SIGTERM"));
  process.on("message", (message) => {
    const request = message as DriverRequest;
    carryOut(shell, request).then(
      (result) => answer({ driver: request.driver, result }),
      (error: Error) => answer({ driver: request.driver, error: error.message }),
    );
  });
  // Whoever drives may go away without telling; the application goes on.
  process.channel?.unref();
}

async function carryOut(shell: DrivenShell, request: DriverRequest): Promise<unknown> {
  switch (request.type) {
    case "windows":
      return Promise.all(shell.windows().map(describe));
    case "command": {
      const window = shell.windows().find(({ id }) => id === request.window);
      if (!window) throw new Error("This window is closed.");
      return window.command(request.method, request.params);
    }
    case "choose-files":
      if (!shell.chooseFiles) throw new Error("This desktop's dialogs cannot be driven.");
      return shell.chooseFiles(request.paths);
    case "quit":
      return shell.quit();
  }
}

async function describe(window: ShellWindow): Promise<DrivenWindowInfo> {
  const url = window.url();
  // A window that is still opening has nothing to answer yet.
  const title = url ? await window.run("document.title").catch(() => "") : "";
  return { id: window.id, title: String(title), url, visible: window.isVisible() };
}
