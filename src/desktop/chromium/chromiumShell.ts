import { spawn } from "node:child_process";
import { release } from "node:os";
import { dirname, join } from "node:path";
import type {
  Display,
  DisplayChange,
  MediaRequest,
  MediaResponse,
  MessageBoxAnswer,
  MessageBoxOptions,
  OpenDialogOptions,
  PageSession,
  Shell,
  ShellCapability,
  ShellEvents,
  ShellFolder,
  ShellInfo,
  ShellWindow,
  Unsubscribe,
  WindowOptions,
} from "../shell.ts";
import { Browser } from "./browser.ts";
import { ChromiumWindow } from "./chromiumWindow.ts";
import { openDriverChannel } from "./driverChannel.ts";
import { CHROMIUM_MISSING, findChromium } from "./findChromium.ts";
import { desktopFolders } from "./folders.ts";
import { Listeners } from "./listeners.ts";
import { MediaServer } from "./mediaServer.ts";
import { PageFiles } from "./pageFiles.ts";
import { guardRequests } from "./requests.ts";
import { acquireInstance } from "./singleInstance.ts";

export interface ChromiumShellOptions {
  /** Names the folder of the user's data. */
  name: string;
  version: string;
  packaged: boolean;
  pageFolder: string;
  resourcesPath?: string;
  /** Without a display there is nothing else. */
  headless?: boolean;
  chromiumArguments?: string[];
}

const ENDED_SENTENCE =
  "Chromium, which shows Velmora's windows, ended unexpectedly. Velmora saves its work and ends; start it again to go on.";

/** Runs the application in the installed Chromium. */
export function createChromiumShell(options: ChromiumShellOptions): Shell {
  return new ChromiumShell(options);
}

class ChromiumShell implements Shell {
  readonly info: ShellInfo;
  private readonly events = new Listeners<ShellEvents>();
  private readonly folders: Record<ShellFolder, string>;
  private readonly files: PageFiles;
  private readonly media = new MediaServer();
  private readonly openWindows = new Set<ChromiumWindow>();
  private readonly sessions = new Map<string, ChromiumSession>();
  private readonly headless: boolean;
  private browser?: Promise<Browser>;
  private running?: Browser;
  private screens: Display[] = [];
  private quitting = false;
  private chosenFiles?: string[];

  constructor(private readonly options: ChromiumShellOptions) {
    const { version, packaged, pageFolder, resourcesPath } = options;
    this.files = new PageFiles(pageFolder);
    this.info = {
      platform: process.platform,
      systemVersion: release(),
      packaged,
      version,
      resourcesPath,
      pageFolder,
      pageAddress: this.files.address("index.html"),
    };
    this.folders = desktopFolders(options.name, packaged);
    this.headless = options.headless ?? !(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
    for (const signal of ["SIGINT", "SIGTERM"] as const) process.once(signal, () => this.quit());
    process.on("exit", () => this.running?.kill());
    if (!packaged)
      openDriverChannel({
        windows: () => [...this.openWindows],
        chooseFiles: (paths) => {
          this.chosenFiles = paths;
        },
      });
  }

  folder(name: ShellFolder): string {
    return this.folders[name];
  }

  supports(_capability: ShellCapability): boolean {
    return false;
  }

  on<E extends keyof ShellEvents>(event: E, listener: ShellEvents[E]): Unsubscribe {
    return this.events.on(event, listener);
  }

  acquireSingleInstance(handOver: unknown): Promise<boolean> {
    return acquireInstance(this.folders.userData, handOver, (handedOver) =>
      this.events.emit("second-instance", handedOver),
    );
  }

  async whenReady(): Promise<void> {
    await this.startBrowser();
  }

  private startBrowser(): Promise<Browser> {
    this.browser ??= this.launch();
    return this.browser;
  }

  private async launch(): Promise<Browser> {
    const program = findChromium();
    if (!program) throw new Error(CHROMIUM_MISSING);
    const browser = new Browser({
      program,
      profile: join(this.folders.userData, "chromium"),
      headless: this.headless,
      firstWindow: { width: 1680, height: 1050 },
      extraArguments: this.options.chromiumArguments,
    });
    this.running = browser;
    void browser.ended.then((reason) => this.browserEnded(reason));
    await Promise.all([
      this.media.start(),
      guardRequests(browser, {
        files: this.files,
        media: this.media,
        allowsNavigation: (frameId, url) =>
          [...this.openWindows].every((window) => window.allowsNavigation(frameId, url)),
        responseHeaders: () => this.defaultSession().headers,
      }),
      browser.watchPages(),
      readDisplays(browser).then((displays) => {
        this.screens = displays;
      }),
    ]);
    return browser;
  }

  private browserEnded(reason: string | undefined): void {
    if (reason === undefined || this.quitting) return;
    console.error(`${ENDED_SENTENCE} (${reason})`);
    for (const window of [...this.openWindows]) window.browserEnded(reason);
    this.quit();
  }

  quit(): void {
    let held = false;
    this.events.emit("quit-requested", {
      hold() {
        held = true;
      },
    });
    if (!held) this.exit(0);
  }

  exit(code: number): void {
    if (this.quitting) return;
    this.quitting = true;
    this.media.close();
    const end = () => process.exit(code);
    if (this.running) void this.running.close().then(end, end);
    else end();
  }

  setLoginItem(): void {}
  setAppUserModelId(): void {}

  showErrorBox(title: string, message: string): void {
    console.error(`${title}\n${message}`);
  }

  async showMessageBox(options: MessageBoxOptions): Promise<MessageBoxAnswer> {
    return { response: options.cancelId ?? options.defaultId ?? 0 };
  }

  async showOpenDialog(_options: OpenDialogOptions): Promise<{ paths: string[] }> {
    const paths = this.chosenFiles ?? [];
    this.chosenFiles = undefined;
    return { paths };
  }

  async openExternal(address: string): Promise<void> {
    await openWithDesktop(address);
  }

  async openPath(path: string): Promise<void> {
    await openWithDesktop(path);
  }

  revealInFolder(path: string): void {
    openWithDesktop(dirname(path)).catch(() => {});
  }

  createWindow(options: WindowOptions): ShellWindow {
    const window = new ChromiumWindow(
      {
        browser: this.startBrowser(),
        pageAddress: (file) => this.files.address(file),
        documentAddress: (html) => this.files.keepDocument(html),
        openPage: async (browser, wanted) => {
          if (wanted.hiddenPage) return browser.openHidden();
          return (wanted.frame !== false && browser.takeFirstPage()) || browser.openWindow(wanted);
        },
        focused: (focused) => this.events.emit("window-focus", focused),
        closed: (closed) => {
          this.openWindows.delete(closed);
          if (this.openWindows.size === 0 && !this.quitting) this.events.emit("all-windows-closed");
        },
      },
      options,
    );
    this.openWindows.add(window);
    return window;
  }

  windows(): ShellWindow[] {
    return [...this.openWindows];
  }

  registerMediaScheme(): void {}

  handleMediaScheme(scheme: string, handler: (request: MediaRequest) => Promise<MediaResponse>): void {
    this.media.handlers.set(scheme, handler);
  }

  private defaultSession(): ChromiumSession {
    return this.session() as ChromiumSession;
  }

  session(partition = ""): PageSession {
    const session = this.sessions.get(partition) ?? new ChromiumSession();
    this.sessions.set(partition, session);
    return session;
  }

  displays(): Display[] {
    return this.screens;
  }
  onDisplaysChanged(_listener: (change: DisplayChange) => void): Unsubscribe {
    return () => {};
  }
  cursorPosition(): undefined {
    return undefined;
  }

  registerShortcut(): boolean {
    return false;
  }
  unregisterShortcut(): void {}

  mediaAccessStatus(): string {
    return "granted";
  }
  async askForMediaAccess(): Promise<boolean> {
    return true;
  }

  readonly keychain = {
    isAvailable: () => false,
    backend: () => "unknown",
    encrypt: () => Promise.reject(new Error("This desktop keeps no secrets.")),
    decrypt: () => Promise.reject(new Error("This desktop keeps no secrets.")),
  };
}

class ChromiumSession implements PageSession {
  headers: Record<string, string> = {};
  setPermissionRule(): void {}
  setResponseHeaders(headers: Record<string, string>): void {
    this.headers = headers;
  }
}

interface ScreenInfo {
  id: string;
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
}

async function readDisplays(browser: Browser): Promise<Display[]> {
  const { screenInfos } = await browser.send<{ screenInfos: ScreenInfo[] }>("Emulation.getScreenInfos");
  return screenInfos.map((screen) => ({
    id: Number(screen.id),
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    },
    scaleFactor: screen.devicePixelRatio,
  }));
}

/** Hands a file or an address to the program that the desktop has for it. */
function openWithDesktop(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const opener = spawn("xdg-open", [target], { stdio: "ignore", detached: true });
    opener.on("error", () => reject(new Error("This desktop has no program to open it with.")));
    opener.on("exit", (code) => (code === 0 ? resolve() : reject(new Error("No program could open it."))));
    opener.unref();
  });
}
