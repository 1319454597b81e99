import { type ChildProcess, spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Bounds } from "../shell.ts";
import { type DevtoolsEvent, DevtoolsPipe } from "./devtoolsPipe.ts";

const CLOSE_WAIT_MS = 3000;
const OPEN_WAIT_MS = 60_000;
const COMPLAINTS_LENGTH = 4000;

export interface BrowserOptions {
  program: string;
  profile: string;
  headless: boolean;
  /** The address at which every window opens, without the mark at its end. */
  blankAddress: string;
  /** The size of the first window, which opens together with Chromium. */
  firstWindow: { width: number; height: number };
  extraArguments: string[];
}

export interface OpenedPage {
  sessionId: string;
  targetId: string;
  /**
   * The end of the address at which the window opened. On the display, Chromium names the window after that address, by
   * which it is found there.
   */
  mark: string;
  /** The window that opened together with Chromium. */
  first: boolean;
}

/** The first settings of a profile: Chromium offers neither to save passwords, nor to fill in forms or translate. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false, exit_type: "Normal" },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { has_seen_welcome_page: true, custom_chrome_frame: false },
  session: { restore_on_startup: 5 },
};

/** Parts of Chromium that no window of the application has a use for. */
export const LEFT_OUT = [
  "Translate",
  "MediaRouter",
  "GlobalMediaControls",
  "OptimizationHints",
  "OptimizationGuideModelDownloading",
  // The pages behind the address line, which no window has. To load them was half of the work of starting.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];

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
    `--disable-features=${LEFT_OUT.join(",")}`,
    // The pages load next to nothing from a network; a process for that would delay the first one.
    "--enable-features=NetworkServiceInProcess2",
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    "--autoplay-policy=no-user-gesture-required",
    "--hide-crash-restore-bubble",
    "--force-dark-mode",
    "--class=velmora",
    // Only on an X display can windows float, hide and let clicks through.
    ...(process.env.DISPLAY ? ["--ozone-platform=x11"] : []),
    // Chromium's sandbox refuses to run for root.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
}

/** The environment of every Chromium of the application. */
export const environmentFor = (profile: string) => ({
  // Until its page has drawn, a window has the colour of the desktop's theme, which is white on most.
  GTK_THEME: "Adwaita:dark",
  // Otherwise it makes this folder among the files of the user's own browser.
  BREAKPAD_DUMP_LOCATION: join(profile, "Crash Reports"),
  ...process.env,
});

/** One running Chromium: its process, its debugging pipe and the pages that open in it. */
export class Browser {
  private readonly process: ChildProcess;
  private readonly pipe: DevtoolsPipe;
  private readonly listeners = new Set<(event: DevtoolsEvent) => void>();
  private readonly expected = new Map<string, (page: Omit<OpenedPage, "mark" | "first">) => void>();
  private readonly openers = new Set<ChildProcess>();
  private lastWindow = 0;
  private firstPage?: Promise<OpenedPage>;
  private closing = false;
  /** The end of what Chromium wrote about its troubles. */
  complaints = "";
  /** Settles when the process has ended; the reason is absent when we ended it. */
  readonly ended: Promise<string | undefined>;

  constructor(private readonly options: BrowserOptions) {
    prepareProfile(options.profile);
    const { address, opened } = this.expectPage(true);
    this.firstPage = opened;
    const { width, height } = options.firstWindow;
    const own = [
      "--remote-debugging-pipe",
      // Nobody sees a headless page, and starting a graphics process for it takes time.
      ...(options.headless
        ? ["--headless", "--disable-gpu", "--in-process-gpu", address]
        : [`--app=${address}`]),
      `--window-size=${width},${height}`,
      ...options.extraArguments,
    ];
    this.process = spawn(options.program, [...commonArguments(options.profile), ...own], {
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      env: environmentFor(options.profile),
    });
    this.process.stderr?.setEncoding("utf8").on("data", (text: string) => {
      this.complaints = (this.complaints + text).slice(-COMPLAINTS_LENGTH);
    });
    const [, , , output, input] = this.process.stdio;
    this.pipe = new DevtoolsPipe(output as Writable, input as Readable, (event) => this.dispatch(event));
    this.ended = new Promise((resolve) => {
      this.process.on("error", (error) => resolve(error.message));
      this.process.on("exit", (code, signal) =>
        resolve(this.closing ? undefined : signal ? `signal ${signal}` : `exit code ${code}`),
      );
    });
    void this.ended.then(() => {
      this.pipe.close();
      this.endOpeners();
    });
  }

  send<T = unknown>(method: string, params?: object, sessionId?: string): Promise<T> {
    return this.pipe.send<T>(method, params, sessionId);
  }

  on(listener: (event: DevtoolsEvent) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /** Has Chromium report the events of each page from its beginning. */
  async watchPages(): Promise<void> {
    await this.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "page" }],
    });
  }

  /** The window that opened together with Chromium. Only the first call gets it. */
  takeFirstPage(): Promise<OpenedPage> | undefined {
    const first = this.firstPage;
    this.firstPage = undefined;
    return first;
  }

  /** Opens a window of its own, without tabs or an address line. */
  openWindow({
    x,
    y,
    width,
    height,
  }: Partial<Bounds> & { width: number; height: number }): Promise<OpenedPage> {
    const { address, opened } = this.expectPage(false);
    if (this.options.headless) {
      const target = { url: address, newWindow: true, left: x, top: y, width, height };
      this.send("Target.createTarget", target).catch(() => {});
      return opened;
    }
    // A second start with the same profile hands its window to the running Chromium and ends.
    const place = x === undefined ? [] : [`--window-position=${x},${y}`];
    const window = [`--app=${address}`, `--window-size=${width},${height}`, ...place];
    const opener = spawn(this.options.program, [...commonArguments(this.options.profile), ...window], {
      stdio: "ignore",
      env: environmentFor(this.options.profile),
    });
    this.openers.add(opener);
    opener.on("error", () => {}).on("exit", () => this.openers.delete(opener));
    return opened;
  }

  /**
   * Ends the starts that were to open a window (see `openWindow`). One that no longer finds a running Chromium would go
   * on as a Chromium of its own, which nobody ends and which holds the profile.
   */
  private endOpeners(): void {
    for (const opener of this.openers) opener.kill("SIGKILL");
  }

  private expectPage(first: boolean): { address: string; opened: Promise<OpenedPage> } {
    // The mark names the profile, as the display may also show the windows of another one.
    const profile = createHash("sha256").update(this.options.profile).digest("hex").slice(0, 8);
    const mark = `${profile}-${++this.lastWindow}-window`;
    const address = this.options.blankAddress + mark;
    const opened = new Promise<OpenedPage>((resolve, reject) => {
      const fail = (message: string) => {
        clearTimeout(timer);
        this.expected.delete(address);
        reject(new Error(message));
      };
      const timer = setTimeout(() => fail("Chromium did not open the window in time."), OPEN_WAIT_MS);
      this.expected.set(address, (page) => {
        clearTimeout(timer);
        resolve({ ...page, mark, first });
      });
      queueMicrotask(() => void this.ended.then(() => fail("Chromium has ended.")));
    });
    opened.catch(() => {});
    return { address, opened };
  }

  private dispatch(event: DevtoolsEvent): void {
    if (event.method === "Target.attachedToTarget") this.adopt(event);
    for (const listener of [...this.listeners]) listener(event);
  }

  private adopt(event: DevtoolsEvent): void {
    const { sessionId, targetInfo } = event.params as {
      sessionId: string;
      targetInfo: { targetId: string; url: string };
    };
    const { targetId } = targetInfo;
    // A headless page may be told before its address. They come in the order in which they were asked for.
    const url = targetInfo.url || (this.options.headless && this.expected.keys().next().value) || "";
    const opened = this.expected.get(url);
    this.expected.delete(url);
    // Nothing but the application opens windows: not a page, and not a keyboard shortcut of Chromium's own.
    if (opened) opened({ sessionId, targetId });
    else this.send("Target.closeTarget", { targetId }).catch(() => {});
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
    this.endOpeners();
    this.process.kill("SIGKILL");
  }
}

/** Makes a new profile with its first settings. One that exists stays as it is. */
export function prepareProfile(profile: string): void {
  const folder = join(profile, "Default");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    writeFileSync(join(folder, "Preferences"), JSON.stringify(PREFERENCES), { flag: "wx", mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}
