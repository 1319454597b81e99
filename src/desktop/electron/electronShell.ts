/*
 * Runs the core's windows, dialogs, sessions and system calls on Electron's modules. The
 * constructor settles the data folder and passes application events on to `events`, and
 * `whenReady` sets up once what needs a ready application. Sessions are made on demand and opened
 * by the first window of their partition, and all of them share `files` and the `media` map.
 */
import { accessSync, constants, existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import {
  app,
  BrowserWindow,
  dialog,
  globalShortcut,
  Menu,
  nativeTheme,
  protocol,
  screen,
  shell,
  systemPreferences,
} from "electron";
import electronUpdater from "electron-updater";
import { Listeners } from "../common/listeners.ts";
import { PageFiles } from "../common/pageFiles.ts";
import type {
  Bounds,
  Display,
  Keychain,
  MediaRequest,
  MediaResponse,
  MessageBoxAnswer,
  MessageBoxOptions,
  OpenDialogOptions,
  Shell,
  ShellEvents,
  ShellFolder,
  ShellInfo,
  ShellWindow,
  Unsubscribe,
  Updater,
  WindowOptions,
} from "../shell.ts";
import { ElectronKeychain } from "./electronKeychain.ts";
import { ElectronSession, type MediaHandlers, PAGE_SCHEME } from "./electronSession.ts";
import { createTray } from "./electronTray.ts";
import { createUpdater } from "./electronUpdater.ts";
import { ElectronWindow } from "./electronWindow.ts";
import { applicationMenu, browserWindowOptions } from "./translations.ts";

export interface ElectronShellOptions {
  /** Names the folder of the user's data and the key in the keychain. */
  name: string;
  version: string;
  pageFolder: string;
  /** The built `preload.ts`. */
  preload: string;
  /** In place of the user's own. */
  folders?: Record<ShellFolder, string>;
}

const onLinux = process.platform === "linux";
/** How long the windows are hidden, until macOS has passed the keyboard on. */
const STEP_BACK_MS = 200;
/**
 * Folders below the home folder for when Electron cannot name its own. Other names have no
 * substitute, so their error reaches the caller.
 */
const USUAL_NAMES: Partial<Record<ShellFolder, string>> = { videos: "Videos", pictures: "Pictures" };

/**
 * Runs the application in Electron. It must be made, and given the media scheme, before the program waits for anything.
 */
export class ElectronShell implements Shell {
  readonly info: ShellInfo;
  readonly hasClearWindows = true;
  keychain: Keychain & { open(): void } = new ElectronKeychain();
  readonly updater?: Updater;
  readonly createTray = createTray;
  /**
   * Present on Windows alone, so callers must test for it. Without a window, Electron takes the
   * scale of the display nearest to the rectangle: at 150 %, a width of 300 becomes 200.
   */
  readonly physicalToPoints =
    process.platform === "win32" ? (rect: Bounds) => screen.screenToDipRect(null, rect) : undefined;
  private readonly events = new Listeners<ShellEvents>();
  private readonly displayEvents = new Listeners<{ changed: () => void }>();
  private readonly files: PageFiles;
  /**
   * Handed to the sessions as this same map, not as a copy, so a handler set here reaches them.
   */
  private readonly media: MediaHandlers = new Map();
  private readonly sessions = new Map<string, ElectronSession>();
  private readonly openWindows = new Set<ElectronWindow>();
  /**
   * Kept from the first call of `whenReady`, so that a second call adds no further display
   * listeners.
   */
  private ready?: Promise<void>;

  constructor(private readonly options: ElectronShellOptions) {
    const { name, version, pageFolder, folders } = options;
    app.setName(name);
    const userData = folders?.userData ?? join(app.getPath("appData"), name);
    // Must come before `setPath`, which throws for a folder that does not exist. The mode closes a
    // newly made folder to other users, but leaves an existing one as it is.
    mkdirSync(userData, { recursive: true, mode: 0o700 });
    app.setPath("userData", userData);

    this.files = new PageFiles(pageFolder, `${PAGE_SCHEME}://page`, `${PAGE_SCHEME}://document`);
    this.info = {
      platform: process.platform,
      systemVersion: process.getSystemVersion(),
      packaged: app.isPackaged,
      version,
      resourcesPath: app.isPackaged ? process.resourcesPath : undefined,
      pageFolder,
      pageAddress: this.files.address("index.html"),
    };
    // `updater` stays undefined unless the program is packaged, has a feed, does not run on Linux
    // and can be replaced.
    const hasFeed = app.isPackaged && existsSync(join(process.resourcesPath, "app-update.yml"));
    if (hasFeed && !onLinux && canBeReplaced()) this.updater = createUpdater(electronUpdater.autoUpdater);

    const { events } = this;
    // `handedOver` is the object that the second instance gave to its own `acquireSingleInstance`.
    app.on("second-instance", (_event, _args, _folder, handedOver) =>
      events.emit("second-instance", handedOver),
    );
    // Having a listener here also keeps Electron from quitting by itself when the last window
    // closes.
    app.on("window-all-closed", () => events.emit("all-windows-closed"));
    // `hold` works only while the event is being emitted. A listener that awaits something first
    // would call it too late.
    app.on("before-quit", (event) => events.emit("quit-requested", { hold: () => event.preventDefault() }));
    app.on("activate", () => events.emit("activate"));
  }

  /**
   * The folder from the options wins, then Electron's answer, then the usual name: a failing
   * `videos` becomes `Videos` in the home folder, while a failing `logs` throws.
   */
  folder(name: ShellFolder): string {
    const own = this.options.folders?.[name];
    if (own) return own;
    try {
      return app.getPath(name);
    } catch (error) {
      // Windows does not name a folder that the user has deleted or whose drive is absent.
      const usual = USUAL_NAMES[name];
      if (!usual) throw error;
      return join(app.getPath("home"), usual);
    }
  }

  on<E extends keyof ShellEvents>(event: E, listener: ShellEvents[E]): Unsubscribe {
    return this.events.on(event, listener);
  }

  /**
   * False means that another instance holds the lock. That one then receives `handOver` in its
   * `second-instance` event.
   */
  acquireSingleInstance = async (handOver: object) => app.requestSingleInstanceLock(handOver);

  whenReady(): Promise<void> {
    this.ready ??= app.whenReady().then(() => {
      nativeTheme.themeSource = "dark";
      // Not earlier: while the program starts, macOS would replace this menu, and copy and paste would have no keys.
      const menu = applicationMenu(process.platform);
      Menu.setApplicationMenu(menu ? Menu.buildFromTemplate(menu) : null);
      const tellDisplays = () => this.displayEvents.emit("changed");
      screen.on("display-added", tellDisplays);
      screen.on("display-removed", tellDisplays);
      screen.on("display-metrics-changed", tellDisplays);
      this.keychain.open();
    });
    return this.ready;
  }

  quit = () => app.quit();
  /**
   * Ends without `before-quit`, so no listener of `quit-requested` can hold it up.
   */
  exit = (code: number) => app.exit(code);
  /**
   * Only arranges the new start. The running program has to be ended by `quit` or `exit` as well.
   */
  startAgain = () => app.relaunch();
  setLoginItem(openAtLogin: boolean): void {
    // A development run would register Electron itself, not the application.
    if (app.isPackaged) app.setLoginItemSettings({ openAtLogin });
  }
  setAppUserModelId(id: string): void {
    if (process.platform === "win32") app.setAppUserModelId(id);
  }

  showErrorBox = (title: string, message: string) => dialog.showErrorBox(title, message);

  /**
   * May be called before the application is ready, as it waits for that itself. Without a parent,
   * or with one already closed, the box stands alone.
   */
  async showMessageBox(options: MessageBoxOptions, parent?: ShellWindow): Promise<MessageBoxAnswer> {
    await app.whenReady();
    const over = nativeOf(parent);
    return over ? dialog.showMessageBox(over, options) : dialog.showMessageBox(options);
  }

  async showOpenDialog(options: OpenDialogOptions, parent?: ShellWindow): Promise<{ paths: string[] }> {
    const over = nativeOf(parent);
    const { filePaths } = await (over
      ? dialog.showOpenDialog(over, options)
      : dialog.showOpenDialog(options));
    return { paths: filePaths };
  }

  openExternal = (address: string) => shell.openExternal(address);
  async openPath(path: string): Promise<void> {
    const failure = await shell.openPath(path);
    // Electron does not reject when a path fails to open, but resolves with a message, which is
    // made an error here.
    if (failure) throw new Error(failure);
  }
  revealInFolder = (path: string) => shell.showItemInFolder(path);
  moveToTrash = (path: string) => shell.trashItem(path);

  giveKeyboardBack(): void {
    if (process.platform !== "darwin" || !app.isActive()) return;
    // macOS gives the keyboard to another application only when all windows of this one are hidden.
    app.hide();
    setTimeout(() => app.show(), STEP_BACK_MS);
  }

  createWindow(options: WindowOptions): ShellWindow {
    // Comes before the window is built, so that the handlers for its page's addresses are in place
    // when it loads.
    this.session(options.partition).open();
    const build = { preload: this.options.preload, packaged: app.isPackaged };
    const window = new ElectronWindow(
      new BrowserWindow(browserWindowOptions(options, build)),
      options,
      this.files,
    );
    this.openWindows.add(window);
    window.on("focus", () => this.events.emit("window-focus", window));
    // `openWindows` holds a window from its creation until it has closed, not merely while it is
    // visible.
    window.on("closed", () => this.openWindows.delete(window));
    return window;
  }

  /**
   * A copy, so that a caller can close windows while going through the list.
   */
  windows = () => [...this.openWindows];

  /** Electron takes all schemes in one call, so that of the application's own pages is registered here, too. */
  registerMediaScheme(scheme: string): void {
    const privileges = { standard: true, secure: true, supportFetchAPI: true, stream: true };
    protocol.registerSchemesAsPrivileged([
      { scheme: PAGE_SCHEME, privileges },
      { scheme, privileges: { ...privileges, bypassCSP: true, corsEnabled: true } },
    ]);
    // Answers until `handleMediaScheme` sets the real handler. The entry also makes
    // `ElectronSession.open` register the scheme, so it must exist before the first window.
    this.media.set(scheme, async () => ({ status: 404, headers: {}, body: "Not found" }));
  }

  handleMediaScheme(scheme: string, handler: (request: MediaRequest) => Promise<MediaResponse>): void {
    this.media.set(scheme, handler);
  }

  /**
   * The same partition gives the same object, so rules set before its first window still apply to
   * it.
   */
  session(partition = ""): ElectronSession {
    const session = this.sessions.get(partition) ?? new ElectronSession(partition, this.files, this.media);
    this.sessions.set(partition, session);
    return session;
  }

  displays(): Display[] {
    const primary = screen.getPrimaryDisplay();
    // The primary display comes first and is not repeated: with displays 1 and 2, of which 2 is
    // primary, the order is 2, 1.
    return [primary, ...screen.getAllDisplays().filter(({ id }) => id !== primary.id)];
  }
  onDisplaysChanged = (listener: () => void) => this.displayEvents.on("changed", listener);
  cursorPosition = () => screen.getCursorScreenPoint();

  /**
   * Returns false when the shortcut could not be had, for instance because another application
   * holds it.
   */
  registerShortcut = (accelerator: string, pressed: () => void) =>
    globalShortcut.register(accelerator, pressed);
  unregisterShortcut = (accelerator: string) => globalShortcut.unregister(accelerator);

  mediaAccessStatus = (kind: "screen" | "microphone" | "camera") =>
    onLinux ? "granted" : systemPreferences.getMediaAccessStatus(kind);

  async askForMediaAccess(kind: "microphone" | "camera"): Promise<boolean> {
    // Only macOS can ask the user. Elsewhere the present status decides, and anything but
    // "granted" counts as no.
    if (process.platform === "darwin") return systemPreferences.askForMediaAccess(kind);
    return this.mediaAccessStatus(kind) === "granted";
  }
}

/** Whether an update can replace the program. Not where macOS runs it from a disk image, or from a read-only copy. */
function canBeReplaced(): boolean {
  try {
    accessSync(app.getPath("exe"), constants.W_OK);
    return true;
  } catch (error) {
    // Only a read-only file system rules an update out. A mere lack of permission, such as EACCES,
    // still counts as replaceable.
    return (error as NodeJS.ErrnoException).code !== "EROFS";
  }
}

/**
 * Undefined also for a window that has been closed, so dialogs then open without a parent.
 */
const nativeOf = (window: ShellWindow | undefined) =>
  window instanceof ElectronWindow ? window.native : undefined;
