import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PATIENCE_MS } from "#core/common/testing/patience.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { isBlank } from "#desktop/chromium/loopbackServer.ts";
import type { DrivenWindowInfo, DriverAnswer, DriverRequest } from "#desktop/common/driverChannel.ts";
import { DrivenWindow } from "./drivenWindow.ts";
import { ELECTRON, electronSwitches } from "./electron.ts";
import { findHeadlessChromium } from "./findHeadlessChromium.ts";
import { waitUntil } from "./waiting.ts";

export { accessibilityFaults } from "./accessibility.ts";
export { DrivenWindow, type Spot } from "./drivenWindow.ts";
export { waitUntil } from "./waiting.ts";

const PROGRAM = join(import.meta.dirname, "../../dist/node", ELECTRON ? "electron.js" : "main.js");
const QUIT_PATIENCE_MS = 30_000;

export interface StartOptions {
  /** Holds all the application's folders: user-data, Videos, Pictures, temp, logs. A new one unless given. */
  home?: string;
  environment?: Record<string, string>;
  /** The X display to use. Without one the application runs headless. */
  display?: string;
}

type Asked = DriverRequest extends infer Request
  ? Request extends unknown
    ? Omit<Request, "driver">
    : never
  : never;

/**
 * Starts the built application in a process and folders of its own:
 *
 *     const application = await startApplication();
 *     const window = await application.window("Velmora");
 *     await window.click({ role: "button", name: "Start capture" });
 *     await window.waitForText("Watching");
 *     await application.quit();
 *
 * These variables tell a development run what a test wants; an installed build ignores them:
 * - VELMORA_HOME: the folder below which user data, videos, pictures and temporary files lie
 * - VELMORA_DRIVER=1: the parent process may drive the windows over its channel to this process
 * - VELMORA_DESKTOP: the folder that Electron uses in place of the user's trash and browser
 *
 * VELMORA_CHROMIUM names the Chromium to use, in an installed build too.
 */
export async function startApplication(options: StartOptions = {}): Promise<DrivenApplication> {
  if (!existsSync(PROGRAM)) throw new Error("The application is not built; npm test builds it.");
  return new DrivenApplication(options);
}

export class DrivenApplication {
  readonly home: string;
  /** Every line the application has written so far. */
  output = "";
  /** Resolves with the exit code once the process has ended. */
  readonly ended: Promise<number | null>;
  private readonly process: ChildProcess;
  private readonly ownsHome: boolean;
  private readonly waiting = new Map<number, (answer: DriverAnswer) => void>();
  private lastId = 0;

  constructor(options: StartOptions) {
    this.ownsHome = options.home === undefined;
    this.home = options.home ?? mkdtempSync(join(tmpdir(), "velmora-test-"));
    const { DISPLAY: inheritedDisplay, WAYLAND_DISPLAY: _wayland, ...inherited } = process.env;
    // Electron does not start without a display.
    const shown = options.display ?? (ELECTRON && inheritedDisplay);
    const display: Record<string, string | undefined> = shown
      ? { DISPLAY: shown }
      : { VELMORA_CHROMIUM: findHeadlessChromium() };
    const data = join(this.home, "data");
    const switches = ELECTRON ? electronSwitches(this.home) : [];
    this.process = spawn(ELECTRON ?? process.execPath, [...switches, PROGRAM], {
      stdio: ["ignore", "pipe", "pipe", "ipc"],
      // Linux shares the processors among sessions: in the tests' own, all applications would have one share together.
      detached: true,
      env: {
        ...inherited,
        ...display,
        VELMORA_HOME: this.home,
        VELMORA_DRIVER: "1",
        // The trash of the desktop lies there.
        XDG_DATA_HOME: data,
        // Only for tests: a demonstration opens the user's own browser, and asks for the user's camera.
        VELMORA_DESKTOP: process.env.VITEST && data,
        ...options.environment,
      },
    });
    for (const stream of [this.process.stdout, this.process.stderr])
      stream?.setEncoding("utf8").on("data", (text: string) => {
        this.output += text;
      });
    this.process.on("message", (answer: DriverAnswer) => {
      this.waiting.get(answer.driver)?.(answer);
      this.waiting.delete(answer.driver);
    });
    this.ended = new Promise((resolve) => this.process.on("close", resolve));
    void this.ended.then(() => {
      for (const [driver, answered] of this.waiting)
        answered({ driver, error: "The application has ended." });
      this.waiting.clear();
    });
  }

  get pid(): number | undefined {
    return this.process.pid;
  }

  windows(): Promise<DrivenWindowInfo[]> {
    return this.ask({ type: "windows" });
  }

  /** Waits for the window with this title. */
  async window(title: string | RegExp, patienceMs = PATIENCE_MS): Promise<DrivenWindow> {
    const hasTitle = (text: string) => (typeof title === "string" ? text === title : title.test(text));
    // The region picker shows once its buttons have found their places; a click aimed earlier hits another one.
    const isReady = ({ url, title, visible }: DrivenWindowInfo) =>
      !isBlank(url) && (visible || title !== "Velmora capture region");
    const found = await waitUntil(
      `the window ${title}`,
      async () => {
        if (!this.process.connected) return "ended";
        return (await this.windows()).find((window) => isReady(window) && hasTitle(window.title));
      },
      patienceMs,
    );
    if (found === "ended") throw new Error(`The application has ended: ${this.output.slice(-2000)}`);
    const window = new DrivenWindow(found.id, (method, params = {}) =>
      this.ask({ type: "command", window: found.id, method, params }),
    );
    // Electron's windows share a display. Chromium runs without one, where every window is in front.
    if (ELECTRON && process.env.VITEST) await window.stayInFront();
    // Without a graphics card the welcome's moving pictures take a whole processor from the other tests.
    if (process.env.VITEST && title === "Velmora") await window.reduceMotion();
    return window;
  }

  /** What the next open dialog answers, instead of being shown. */
  async chooseFiles(...paths: string[]): Promise<void> {
    await this.ask({ type: "choose-files", paths });
  }

  /** Asks the application to quit, as the system does when its user signs out. */
  askToQuit(): void {
    // Windows has no signal that asks.
    if (ELECTRON) this.ask({ type: "quit" }).catch(() => {});
    else this.process.kill("SIGTERM");
  }

  /** Asks the application to quit, and waits until it has saved its work and ended. */
  async quit(): Promise<number | null> {
    this.askToQuit();
    const force = setTimeout(() => this.process.kill("SIGKILL"), QUIT_PATIENCE_MS);
    const code = await this.ended;
    clearTimeout(force);
    if (this.ownsHome) await removeFolder(this.home);
    return code;
  }

  private async ask<T>(request: Asked): Promise<T> {
    if (!this.process.connected) throw new Error("The application has ended.");
    const driver = ++this.lastId;
    const answer = await new Promise<DriverAnswer>((resolve) => {
      this.waiting.set(driver, resolve);
      this.process.send({ driver, ...request });
    });
    if ("error" in answer) throw new Error(answer.error);
    return answer.result as T;
  }
}
