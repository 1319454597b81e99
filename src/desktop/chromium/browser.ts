import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Bounds } from "../shell.ts";
import { type DevtoolsEvent, DevtoolsPipe } from "./devtoolsPipe.ts";

const CLOSE_WAIT_MS = 3000;
const OPEN_WAIT_MS = 15_000;
/** Shown while the page is on its way; as dark as the application. */
export const BLANK_DOCUMENT = "data:text/html,<title>Velmora</title><body style='background:%23101114'>";

export interface BrowserOptions {
  program: string;
  profile: string;
  headless: boolean;
  /** The size of the first window, which opens together with a Chromium that is not headless. */
  firstWindow: { width: number; height: number };
  extraArguments: string[];
}

export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}

export interface AttachedPage {
  sessionId: string;
  targetId: string;
}

/** What a profile of the application's own leaves out of Chromium: nothing offers to save, fill or translate. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false, exit_type: "Normal" },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { has_seen_welcome_page: true },
  session: { restore_on_startup: 5 },
};

/** What every Chromium of the application is started with. */
export function commonArguments(profile: string): string[] {
  return [
    `--user-data-dir=${profile}`,
    "--no-first-run",
    "--no-default-browser-check",
    "--password-store=basic",
    "--disable-sync",
    "--disable-component-update",
    "--disable-background-networking",
    "--disable-extensions",
    "--disable-features=Translate,MediaRouter,GlobalMediaControls",
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    "--autoplay-policy=no-user-gesture-required",
    "--hide-crash-restore-bubble",
    // Chromium's sandbox refuses to run for root.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
}

/** One running Chromium: its process, its debugging pipe and the pages that open in it. */
export class Browser {
  private readonly process: ChildProcess;
  private readonly pipe: DevtoolsPipe;
  private readonly listeners = new Set<(event: DevtoolsEvent) => void>();
  private readonly expected = new Map<string, (page: AttachedPage) => void>();
  private closing = false;
  /** Settles when the process has ended; the reason is absent when we ended it. */
  readonly ended: Promise<string | undefined>;

  constructor(private readonly options: BrowserOptions) {
    mkdirSync(join(options.profile, "Default"), { recursive: true, mode: 0o700 });
    writePreferencesOnce(join(options.profile, "Default", "Preferences"));
    const { width, height } = options.firstWindow;
    const first = options.headless
      ? ["--headless", "--no-startup-window"]
      : [`--app=${BLANK_DOCUMENT}`, `--window-size=${width},${height}`];
    const own = ["--remote-debugging-pipe", "--keep-alive-for-test", ...options.extraArguments];
    this.process = spawn(options.program, [...commonArguments(options.profile), ...own, ...first], {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    });
    const [, , , output, input] = this.process.stdio;
    this.pipe = new DevtoolsPipe(output as Writable, input as Readable, (event) => this.dispatch(event));
    this.ended = new Promise((resolve) => {
      this.process.on("error", (error) => resolve(error.message));
      this.process.on("exit", (code, signal) =>
        resolve(this.closing ? undefined : signal ? `signal ${signal}` : `exit code ${code}`),
      );
    });
    void this.ended.then(() => this.pipe.close());
  }

  send<T = unknown>(method: string, params?: object, sessionId?: string): Promise<T> {
    return this.pipe.send<T>(method, params, sessionId);
  }

  on(listener: (event: DevtoolsEvent) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /** Pages are attached as they appear, so that nothing of them runs unseen. */
  async watchPages(): Promise<void> {
    await this.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "page" }],
    });
  }

  private adoptFirst?: (page: AttachedPage) => void;
  private readonly firstPage = new Promise<AttachedPage>((resolve) => {
    this.adoptFirst = resolve;
  });

  /** The window that opened together with Chromium; once. */
  takeFirstPage(): Promise<AttachedPage> | undefined {
    if (this.options.headless || this.firstTaken) return undefined;
    this.firstTaken = true;
    return this.firstPage;
  }
  private firstTaken = false;

  /** Opens a window of its own, without tabs or an address line. */
  async openWindow(bounds: Partial<Bounds> & { width: number; height: number }): Promise<AttachedPage> {
    const mark = `mark-${Math.random().toString(36).slice(2)}`;
    const address = `${BLANK_DOCUMENT}<!--${mark}-->`;
    const opened = this.expect(mark);
    if (this.options.headless) {
      const { x: left, y: top, width, height } = bounds;
      await this.send("Target.createTarget", { url: address, newWindow: true, left, top, width, height });
      return opened;
    }
    const position = bounds.x === undefined ? [] : [`--window-position=${bounds.x},${bounds.y}`];
    const opener = spawn(
      this.options.program,
      [
        ...commonArguments(this.options.profile),
        `--app=${address}`,
        `--window-size=${bounds.width},${bounds.height}`,
        ...position,
      ],
      { stdio: "ignore" },
    );
    opener.on("error", () => {});
    return opened;
  }

  private expect(mark: string): Promise<AttachedPage> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.expected.delete(mark);
        reject(new Error("Chromium did not open the window in time."));
      }, OPEN_WAIT_MS);
      this.expected.set(mark, (page) => {
        clearTimeout(timer);
        resolve(page);
      });
      void this.ended.then(() => {
        clearTimeout(timer);
        reject(new Error("Chromium has ended."));
      });
    });
  }

  private dispatch(event: DevtoolsEvent): void {
    if (event.method === "Target.attachedToTarget") this.adopt(event);
    for (const listener of [...this.listeners]) listener(event);
  }

  private adopt(event: DevtoolsEvent): void {
    const { sessionId, targetInfo } = event.params as { sessionId: string; targetInfo: TargetInfo };
    const page = { sessionId, targetId: targetInfo.targetId };
    for (const [mark, opened] of this.expected)
      if (targetInfo.url.includes(mark)) {
        this.expected.delete(mark);
        opened(page);
        return;
      }
    if (this.adoptFirst && targetInfo.url.startsWith("data:") && !targetInfo.openerId) {
      this.adoptFirst(page);
      this.adoptFirst = undefined;
      return;
    }
    // Nothing but the application opens windows: not a page, and not a keyboard shortcut of Chromium's own.
    void this.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(() => {});
  }

  /** Ends Chromium, by force when it does not end by itself. */
  async close(): Promise<void> {
    this.closing = true;
    const force = setTimeout(() => this.process.kill("SIGKILL"), CLOSE_WAIT_MS);
    await this.send("Browser.close").catch(() => {});
    await this.ended;
    clearTimeout(force);
  }

  kill(): void {
    this.closing = true;
    this.process.kill("SIGKILL");
  }
}

function writePreferencesOnce(path: string): void {
  try {
    writeFileSync(path, JSON.stringify(PREFERENCES), { flag: "wx", mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}
