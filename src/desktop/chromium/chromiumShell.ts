/*
 * Runs the application's windows, dialogs, displays and shortcuts on the installed Chromium. Each
 * partition has one session with a profile of its own; a window gets its browser through `host`,
 * which holds that session until the window has closed. The session of the empty partition is the
 * visible one: its start makes the shell ready, its browser reports the displays, and its
 * unexpected end quits the application. Only the first instance may start Chromium, so the
 * instance is settled before `whenReady`. Every way out leads through `exit`, which runs once and
 * stops all sessions before the process ends.
 */
import { spawn } from "node:child_process";
import { release } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { openDriverChannel } from "../common/driverChannel.ts";
import { homeFolders } from "../common/homeFolders.ts";
import { KeyedKeychain } from "../common/keyedKeychain.ts";
import { Listeners } from "../common/listeners.ts";
import { PageFiles } from "../common/pageFiles.ts";
import type {
  Display,
  MediaRequest,
  MediaResponse,
  MessageBoxAnswer,
  MessageBoxOptions,
  OpenDialogOptions,
  Point,
  Shell,
  ShellEvents,
  ShellFolder,
  ShellInfo,
  ShellWindow,
  Unsubscribe,
  WindowOptions,
} from "../shell.ts";
import { XDesktop } from "../x11/xDesktop.ts";
import type { Browser } from "./browser.ts";
import { ChromiumWindow, type WindowHost } from "./chromiumWindow.ts";
import { openWithDesktop, revealFile } from "./desktopPrograms.ts";
import { showBlockingBox } from "./dialogs/errorBox.ts";
import { chooseFile } from "./dialogs/fileDialog.ts";
import { showMessageBox } from "./dialogs/messageBox.ts";
import { readDisplays } from "./displays.ts";
import { CHROMIUM_MISSING, findChromium } from "./findChromium.ts";
import { desktopFolders } from "./folders.ts";
import { LoopbackServer } from "./loopbackServer.ts";
import { guardRequests } from "./requests.ts";
import { readStoredKey } from "./secretStore.ts";
import { ChromiumSession } from "./session.ts";
import { type Instance, openInstance } from "./singleInstance.ts";

export interface ChromiumShellOptions {
  /** Names the folder of the user's data. */
  name: string;
  version: string;
  packaged: boolean;
  pageFolder: string;
  resourcesPath?: string;
  /** Shows no windows. Where there is no display, this is so by itself. */
  headless?: boolean;
  chromiumArguments?: string[];
}

/** The keys that a shortcut may name, as the display numbers them. */
const SHORTCUT_KEYS: Record<string, number> = { Escape: 0xff1b, Enter: 0xff0d };
/**
 * The longest that waiting panels are held back, counted from when Chromium and the display are
 * ready. A first page that falls quiet earlier releases them at once.
 */
const FIRST_PAGE_WAIT_MS = 5000;
const TITLE_BAR_HEIGHT = 40;
/** Chromium does not tell of displays that come and go. */
const DISPLAY_LOOK_MS = 3000;
/** The application's main window, which opens first. */
const FIRST_WINDOW = { width: 1680, height: 1050 };
const ENDED_SENTENCE =
  "Chromium, which shows Velmora's windows, ended unexpectedly. Velmora saves its work and ends; start it again to go on.";

/** Runs the application in the installed Chromium. */
export function createChromiumShell(options: ChromiumShellOptions): ChromiumShell {
  return new ChromiumShell(options);
}

export class ChromiumShell implements Shell {
  readonly info: ShellInfo;
  readonly hasClearWindows = false;
  private readonly events = new Listeners<ShellEvents>();
  private readonly folders: Record<ShellFolder, string>;
  private readonly files: PageFiles;
  private readonly server: LoopbackServer;
  private readonly serverReady: Promise<void>;
  /**
   * Every window gets this same array and reads it when it builds its page's bridge, so a scheme
   * must be registered before the window connects.
   */
  private readonly mediaSchemes: string[] = [];
  private readonly openWindows = new Set<ChromiumWindow>();
  /** Message boxes, which are no windows of the application's own. */
  private readonly boxes = new Set<ChromiumWindow>();
  private readonly sessions = new Map<string, ChromiumSession>();
  private readonly headless: boolean;
  readonly keychain = new KeyedKeychain(readStoredKey);
  private screens: Display[] = [];
  private readonly displayListeners = new Set<() => void>();
  private display?: XDesktop;
  /**
   * Set once by `exit` and never cleared. From then on the end of a browser or of the last window
   * is expected and reported to nobody.
   */
  private quitting = false;
  private startsAgain = false;
  private instance?: Promise<Instance>;
  private ready?: Promise<void>;
  /**
   * Must stay above `afterFirstPage`: fields are set in order, and the promise below puts its
   * resolver here at once. Declared after it, this empty function would overwrite the resolver.
   */
  private firstPageSettled: () => void = () => {};
  /** Panels that start hidden wait until the first page has loaded, so that the main window has Chromium to itself. */
  private readonly afterFirstPage = new Promise<void>((resolve) => {
    this.firstPageSettled = resolve;
  });

  constructor(private readonly options: ChromiumShellOptions) {
    const { name, version, packaged, pageFolder, resourcesPath } = options;
    // Requests to these two addresses never leave Chromium. The page has the host of the blank document with which its
    // window opens, so that Chromium shows it in the same process.
    this.files = new PageFiles(pageFolder, "http://127.0.0.1", "https://document.velmora.invalid");
    this.server = new LoopbackServer(this.files);
    // Started here without waiting. `session` awaits it before it reads the blank address, which
    // every browser needs for its first window.
    this.serverReady = this.server.start();
    this.info = {
      platform: process.platform,
      systemVersion: release(),
      packaged,
      version,
      resourcesPath,
      pageFolder,
      pageAddress: this.files.address("index.html"),
    };
    this.folders = (packaged ? undefined : homeFolders()) ?? desktopFolders(name);
    // An explicit option wins, even `false`. Otherwise either kind of display is enough to show
    // windows, though `openDisplay` connects only where DISPLAY is set.
    this.headless = options.headless ?? !(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => this.quit());
    // Node runs nothing asynchronous after this event, so what is left of the sessions is killed
    // here instead of being closed in order.
    process.on("exit", () => {
      for (const session of this.sessions.values()) session.kill();
    });
    if (!packaged) openDriverChannel(this, () => this.pages());
  }

  folder(name: ShellFolder): string {
    return this.folders[name];
  }

  on<E extends keyof ShellEvents>(event: E, listener: ShellEvents[E]): Unsubscribe {
    return this.events.on(event, listener);
  }

  /** Chromium takes longest to start: it may do so while the application is still being loaded. */
  startAhead(): void {
    // A later instance must not start Chromium, as the profile belongs to the first. `whenReady`
    // keeps its promise, so the application's own call joins this start.
    this.openInstance()
      .then(({ first }) => (first ? this.whenReady() : undefined))
      // `acquireSingleInstance` fails with the same error.
      .catch(() => {});
  }

  /**
   * True only for the instance that may go on. A later one hands its message to the first and gets
   * false; if the first is gone by then, the question is asked anew, and this process may become
   * the first itself.
   */
  async acquireSingleInstance(handOver: unknown): Promise<boolean> {
    const instance = await this.openInstance();
    if (!instance.first && !(await instance.handOver(handOver))) {
      // The other one has ended since it was asked.
      this.instance = undefined;
      return this.acquireSingleInstance(handOver);
    }
    if (!instance.first) console.log("Velmora is already running.");
    // A quit may have come while the application was being loaded.
    return instance.first && !this.quitting;
  }

  private openInstance(): Promise<Instance> {
    // The promise is kept, not its result, so `startAhead` and `acquireSingleInstance` share one
    // attempt even when they overlap.
    this.instance ??= openInstance(this.folders.userData, (handedOver) =>
      this.events.emit("second-instance", handedOver),
    );
    return this.instance;
  }

  whenReady(): Promise<void> {
    this.ready ??= this.open();
    return this.ready;
  }

  private async open(): Promise<void> {
    try {
      this.keychain.open();
      await Promise.all([this.session().start(), this.openDisplay()]);
      // Resolving a promise twice does no harm, so this timer and a page's `settled` need not know
      // of each other. `unref` keeps the timer from holding the process open.
      setTimeout(this.firstPageSettled, FIRST_PAGE_WAIT_MS).unref();
      // Said only when the missing display decided it, not when the caller asked for headless.
      if (this.headless && !this.options.headless)
        console.log("There is no display here: Velmora runs without a window until you press Ctrl+C.");
    } catch (error) {
      // Without Chromium there are no windows, and so only the terminal can be told.
      if (!this.quitting) console.error((error as Error).message);
      this.exit(1);
      // `exit` returns before the sessions have stopped. This promise never settles, so whoever
      // awaits `whenReady` does not go on to open windows meanwhile.
      await new Promise(() => {});
    }
  }

  private async openDisplay(): Promise<void> {
    const { DISPLAY } = process.env;
    if (this.headless || !DISPLAY || this.display) return;
    // Where the display refuses, windows stay plain.
    this.display = await XDesktop.open(DISPLAY, () => this.screens[0]?.scaleFactor ?? 1).catch(
      () => undefined,
    );
  }

  session(partition = ""): ChromiumSession {
    const known = this.sessions.get(partition);
    if (known) return known;
    // Characters other than letters, digits, `_` and `-` become `_`: "web/one" gets the folder
    // "web_one", and the empty partition gets "main".
    const profile = join(this.folders.userData, "chromium", partition.replace(/[^\w-]/g, "_") || "main");
    const session = new ChromiumSession(
      async () => {
        await this.serverReady;
        return {
          program: requireChromium(),
          profile,
          // Only hidden pages live in a partition of their own.
          headless: this.headless || partition !== "",
          blankAddress: this.server.blankAddress,
          firstWindow: FIRST_WINDOW,
          extraArguments: this.options.chromiumArguments ?? [],
        };
      },
      (browser) => this.prepare(browser, session),
    );
    this.sessions.set(partition, session);
    return session;
  }

  private async prepare(browser: Browser, session: ChromiumSession): Promise<void> {
    const visible = session === this.session();
    await Promise.all([
      guardRequests(browser, {
        files: this.files,
        server: this.server,
        // A page answers true for any frame but its own, so with `every` the page that owns the
        // frame decides alone.
        allowsNavigation: (frameId, url) => this.pages().every((page) => page.allowsNavigation(frameId, url)),
        pageOf: (frameId) => this.pages().find((page) => page.isFrame(frameId)),
        responseHeaders: () => session.headers,
      }),
      browser.watchPages(),
      visible && this.watchDisplays(browser),
    ]);
    // Attached once the preparations are done. A browser that ended in the meantime is still
    // reported, as a settled promise calls back too.
    void browser.ended.then((reason) => this.browserEnded(browser, visible, reason));
  }

  private pages(): ChromiumWindow[] {
    return [...this.openWindows, ...this.boxes];
  }

  private browserEnded(browser: Browser, visible: boolean, reason: string | undefined): void {
    // No reason means that the application ended this browser itself.
    if (reason === undefined || this.quitting) return;
    // Chromium ends in order when the user closes its first window before the application has taken that over.
    const wasClosed = reason === "exit code 0" && this.openWindows.size === 0;
    if (visible && !wasClosed) console.error(`${ENDED_SENTENCE} (${reason})`);
    for (const page of this.pages()) page.browserEnded(browser, reason);
    // The end of a hidden partition's browser reaches only the pages that live in it; the
    // application goes on.
    if (visible) this.quit();
  }

  /**
   * Asks the listeners whether the application may end now. `held` is read as soon as `emit`
   * returns, so `hold` has to be called within the listener, not after an await. Whoever holds
   * must call `exit` later, as nothing here does.
   */
  quit(): void {
    let held = false;
    this.events.emit("quit-requested", {
      hold() {
        held = true;
      },
    });
    if (!held) this.exit(0);
  }

  /**
   * The first call decides the exit code; later ones do nothing. A session that fails to stop does
   * not keep the process alive, as `allSettled` waits for success and failure alike.
   */
  exit(code: number): void {
    if (this.quitting) return;
    this.quitting = true;
    this.server.close();
    const end = () => {
      // Read only after the sessions have stopped, so the new process does not meet their
      // Chromium. Detached, without shared streams and unreferenced, it outlives this one.
      if (this.startsAgain)
        spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: "ignore" }).unref();
      process.exit(code);
    };
    void Promise.allSettled([...this.sessions.values()].map((session) => session.stop())).then(end);
  }

  startAgain(): void {
    this.startsAgain = true;
  }

  setLoginItem(): void {}
  setAppUserModelId(): void {}

  showErrorBox(title: string, message: string): void {
    console.error(`${title}\n${message}`);
    if (!this.headless) showBlockingBox(title, message);
  }

  showMessageBox(options: MessageBoxOptions, parent?: ShellWindow): Promise<MessageBoxAnswer> {
    // The box is placed around its parent, else on the first display, else around an assumed area
    // of 1680 by 1050 at the origin.
    const around = parent?.bounds() ?? this.screens[0]?.workArea ?? { x: 0, y: 0, ...FIRST_WINDOW };
    return showMessageBox(options, around, (box) => {
      const window = new ChromiumWindow(this.host(this.boxes, {}), box);
      this.boxes.add(window);
      return window;
    });
  }

  async showOpenDialog(options: OpenDialogOptions, parent?: ShellWindow): Promise<{ paths: string[] }> {
    // A parent that is not among the open windows is replaced by the one opened longest ago.
    // Without any window the answer is an empty list.
    const asking = [...this.openWindows].find((window) => window === parent) ?? [...this.openWindows][0];
    if (this.headless || !asking) return { paths: [] };
    return { paths: await chooseFile(asking, options) };
  }

  async openExternal(address: string): Promise<void> {
    await openWithDesktop(address);
  }

  async openPath(path: string): Promise<void> {
    await openWithDesktop(path);
  }

  revealInFolder(path: string): void {
    revealFile(path).catch(() => {});
  }

  async moveToTrash(path: string): Promise<void> {
    const { default: trash } = await import("trash");
    // Without `glob: false`, a name with `*` or `[` in it would be taken as a pattern and could
    // match other files.
    await trash(path, { glob: false });
  }

  createWindow(wanted: WindowOptions): ShellWindow {
    const options = wanted.x === undefined && !this.headless ? this.fitToDisplay(wanted) : wanted;
    const window = new ChromiumWindow(this.host(this.openWindows, options), options);
    this.openWindows.add(window);
    // `ChromiumWindow` calls `host.closed` before it emits this event, so the set no longer holds
    // the window and is empty after the last one.
    window.on("closed", () => {
      if (this.openWindows.size === 0 && !this.quitting) this.events.emit("all-windows-closed");
    });
    return window;
  }

  /** A window that the desktop places is never larger than what the desktop has. */
  private fitToDisplay(options: WindowOptions): WindowOptions {
    const area = this.screens[0]?.workArea ?? options;
    const width = Math.min(options.width, area.width);
    // On a work area of 1920 by 1080, a window of 1680 by 1050 keeps its width and gets the height
    // 1080 - 40 = 1040, which leaves room for the title bar.
    const height = Math.min(options.height, area.height - TITLE_BAR_HEIGHT);
    return { ...options, width, height };
  }

  private host(windows: Set<ChromiumWindow>, options: Partial<WindowOptions>): WindowHost {
    const { hiddenPage, partition, frame, show } = options;
    // A named partition wins; a hidden page without one goes to "hidden", away from the visible
    // browser.
    const session = this.session(partition ?? (hiddenPage ? "hidden" : ""));
    // Each hold is paired with the `release` in `closed` below, which a window calls once, however
    // it ends.
    const browser = session.hold();
    // Only frameless panels that are not shown at once may wait. Message boxes pass no options and
    // so never do.
    const canWait = frame === false && !show && !hiddenPage;
    return {
      browser: canWait ? Promise.all([browser, this.afterFirstPage]).then(([started]) => started) : browser,
      display: () => this.display,
      leave: (text) => this.server.leave(text),
      mediaSchemes: this.mediaSchemes,
      files: this.files,
      settled: this.firstPageSettled,
      focused: (focused) => this.events.emit("window-focus", focused),
      closed: (closed) => {
        windows.delete(closed);
        session.release();
      },
    };
  }

  windows(): ShellWindow[] {
    return [...this.openWindows];
  }

  registerMediaScheme(scheme: string): void {
    this.mediaSchemes.push(scheme);
  }

  handleMediaScheme(scheme: string, handler: (request: MediaRequest) => Promise<MediaResponse>): void {
    this.server.handlers.set(scheme, handler);
  }

  private async watchDisplays(browser: Browser): Promise<void> {
    // A failure here fails the preparation of the browser. Later looks keep the previous list
    // instead.
    this.screens = await readDisplays(browser);
    const timer = setInterval(async () => {
      const before = this.screens;
      this.screens = await readDisplays(browser).catch(() => before);
      // Compared by content, as each look may bring new objects for unchanged displays.
      if (!isDeepStrictEqual(before, this.screens))
        for (const listener of [...this.displayListeners]) listener();
    }, DISPLAY_LOOK_MS);
    timer.unref();
    void browser.ended.then(() => clearInterval(timer));
  }

  displays(): Display[] {
    return this.screens;
  }

  onDisplaysChanged(listener: () => void): Unsubscribe {
    this.displayListeners.add(listener);
    return () => void this.displayListeners.delete(listener);
  }

  cursorPosition(): Point | undefined {
    return this.display?.cursorPosition();
  }

  registerShortcut(accelerator: string, pressed: () => void): boolean {
    const key = SHORTCUT_KEYS[accelerator];
    // False for a key outside the table, without an X display, or when the display refuses the
    // key.
    return key !== undefined && (this.display?.grabKey(key, pressed) ?? false);
  }

  unregisterShortcut(accelerator: string): void {
    const key = SHORTCUT_KEYS[accelerator];
    if (key !== undefined) this.display?.releaseKey(key);
  }

  mediaAccessStatus(): string {
    return "granted";
  }
  async askForMediaAccess(): Promise<boolean> {
    return true;
  }
}

/**
 * Called while a session gathers its browser options, so a missing Chromium rejects that promise
 * instead of throwing in the shell's constructor.
 */
function requireChromium(): string {
  const program = findChromium();
  if (!program) throw new Error(CHROMIUM_MISSING);
  return program;
}
