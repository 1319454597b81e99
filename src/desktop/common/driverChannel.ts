import type { Shell, ShellWindow } from "../shell.ts";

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

type DrivenShell = Pick<Shell, "quit" | "showOpenDialog">;
type Windows = () => (ShellWindow & { command(method: string, params: object): Promise<unknown> })[];

/**
 * Lets tests and demonstrations drive the real windows over the channel that Node gives a child process. It exists
 * only in a development run that was started with VELMORA_DRIVER=1 and such a channel; no port is open.
 */
export function openDriverChannel(shell: DrivenShell, windows: Windows): void {
  if (process.env.VELMORA_DRIVER !== "1" || !process.send) return;
  const answer = (message: DriverAnswer) => process.send?.(message, undefined, undefined, () => {});
  // Whoever drove the application has ended, and nobody else would end it.
  process.once("disconnect", () => process.kill(process.pid, "SIGTERM"));
  process.on("message", (message) => {
    const request = message as DriverRequest;
    carryOut(shell, windows, request).then(
      (result) => answer({ driver: request.driver, result }),
      (error: Error) => answer({ driver: request.driver, error: error.message }),
    );
  });
  // An open channel must not keep the application from ending.
  process.channel?.unref();
}

async function carryOut(shell: DrivenShell, windows: Windows, request: DriverRequest): Promise<unknown> {
  switch (request.type) {
    case "windows":
      return Promise.all(windows().map(describe));
    case "command": {
      const window = windows().find(({ id }) => id === request.window);
      if (!window) throw new Error("This window is closed.");
      return window.command(request.method, request.params);
    }
    case "choose-files": {
      const { showOpenDialog } = shell;
      shell.showOpenDialog = async () => {
        shell.showOpenDialog = showOpenDialog;
        return { paths: request.paths };
      };
      return;
    }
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
