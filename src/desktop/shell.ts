import type { Readable } from "node:stream";

/**
 * What the core needs of a desktop, whatever draws the windows. One folder beside this file implements it
 * for each kind of desktop. What a desktop cannot do is absent, or answers so; it never pretends.
 */

export interface Point {
  x: number;
  y: number;
}
export interface Bounds extends Point {
  width: number;
  height: number;
}

/** Removes the listener it was returned for. */
export type Unsubscribe = () => void;

/** A rectangle with round corners. */
export interface RoundedBounds extends Bounds {
  radius: number;
}

export interface ShellInfo {
  /** The operating system's own identifier: "darwin", "win32", "linux"… */
  platform: NodeJS.Platform;
  systemVersion: string;
  /** An installed build; false in a development run. */
  packaged: boolean;
  version: string;
  /** Where an installed build keeps its programs; absent in a development run. */
  resourcesPath?: string;
  /** The built page's folder; its `index.html` is the application's page. */
  pageFolder: string;
  /** The address of that page, as its frames report it: requests of any other page are refused. */
  pageAddress: string;
}

export type ShellFolder = "userData" | "videos" | "pictures" | "temp" | "logs";

export interface ShellEvents {
  /** Another start of the program; carries what that start handed over. */
  "second-instance": (handedOver: unknown) => void;
  "all-windows-closed": () => void;
  /** Someone asked the application to quit, or the log-on ends; `hold` keeps it running until `quit` or `exit` is called again. */
  "quit-requested": (request: { hold(): void }) => void;
  "window-focus": (window: ShellWindow) => void;
  /** The user pressed the application's icon or one of its windows (macOS). */
  activate: () => void;
}

export interface Shell {
  readonly info: ShellInfo;
  folder(name: ShellFolder): string;
  /** Whether one sees through a window wherever its page draws nothing. */
  readonly hasClearWindows: boolean;

  on<E extends keyof ShellEvents>(event: E, listener: ShellEvents[E]): Unsubscribe;
  /** False when another instance holds the lock: it has received `handOver`, and this process should end. */
  acquireSingleInstance(handOver: object): Promise<boolean>;
  /** Windows show only from then on; rules for their pages may be set before. */
  whenReady(): Promise<void>;
  /** Asks to quit; "quit-requested" listeners may hold it. */
  quit(): void;
  /** Ends the process now, asking nobody. */
  exit(code: number): void;
  /** Once this process has ended, the application starts anew. */
  startAgain(): void;
  setLoginItem(openAtLogin: boolean): void;
  /** Windows: the identity under which the task bar groups the application. Elsewhere nothing. */
  setAppUserModelId(id: string): void;

  /** Blocks until it is dismissed, and works before the shell is ready. */
  showErrorBox(title: string, message: string): void;
  showMessageBox(options: MessageBoxOptions, parent?: ShellWindow): Promise<MessageBoxAnswer>;
  /** Asks for one file; no paths when the dialog is dismissed. */
  showOpenDialog(options: OpenDialogOptions, parent?: ShellWindow): Promise<{ paths: string[] }>;

  openExternal(address: string): Promise<void>;
  /** Opens a file with the system's default program; rejects with the system's reason. */
  openPath(path: string): Promise<void>;
  revealInFolder(path: string): void;
  /** Moves a file or folder to the system's trash; rejects where there is none for it. */
  moveToTrash(path: string): Promise<void>;

  /** macOS: gives the keyboard to the application that had it before. Windows that are shown stay on the screen. */
  giveKeyboardBack?(): void;

  createWindow(options: WindowOptions): ShellWindow;
  windows(): ShellWindow[];

  /** Lets every page fetch and play addresses `<scheme>://…`, as secure ones. Only before the shell is ready. */
  registerMediaScheme(scheme: string): void;
  handleMediaScheme(scheme: string, handler: (request: MediaRequest) => Promise<MediaResponse>): void;
  /** Rules of a page session: the default one, or the named partition of its own. */
  session(partition?: string): PageSession;

  /** The primary display first. */
  displays(): Display[];
  onDisplaysChanged(listener: () => void): Unsubscribe;
  /** Absent when this desktop does not tell. */
  cursorPosition(): Point | undefined;
  /** Physical pixels to points; only Windows needs it. */
  physicalToPoints?(rect: Bounds): Bounds;

  /** False when the system refused the shortcut. */
  registerShortcut(accelerator: string, pressed: () => void): boolean;
  unregisterShortcut(accelerator: string): void;

  /** Absent on a desktop without a tray. */
  createTray?(options: TrayOptions): Tray;

  mediaAccessStatus(kind: "screen" | "microphone" | "camera"): string;
  /** macOS asks the user; elsewhere the current state decides. */
  askForMediaAccess(kind: "microphone" | "camera"): Promise<boolean>;

  readonly keychain: Keychain;
  /** Absent where the application does not update itself. */
  readonly updater?: Updater;
}

export interface MessageBoxOptions {
  type: "info" | "warning" | "error" | "question";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  /** The answer when the box is dismissed. */
  cancelId?: number;
  /** Buttons stay plain instead of becoming Windows command links. */
  noLink?: boolean;
}
export interface MessageBoxAnswer {
  response: number;
}

export interface OpenDialogOptions {
  title: string;
  filters?: { name: string; extensions: string[] }[];
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  /** Shown at creation; default false. */
  show?: boolean;
  frame?: boolean;
  transparent?: boolean;
  hasShadow?: boolean;
  resizable?: boolean;
  movable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  fullscreenable?: boolean;
  closable?: boolean;
  focusable?: boolean;
  alwaysOnTop?: boolean;
  skipTaskbar?: boolean;
  acceptFirstMouse?: boolean;
  /** macOS: a panel that does not activate the application. */
  panel?: boolean;
  /** macOS: left out of the overview of all windows. */
  hiddenInMissionControl?: boolean;
  roundedCorners?: boolean;
  backgroundColor?: string;
  /** Path of a PNG. */
  icon?: string;
  titleBar?: {
    style: "default" | "hidden" | "hidden-inset";
    buttonPosition?: Point;
    overlay?: { color: string; symbolColor: string; height: number };
  };
  /** The system's material behind the page. */
  material?: "mica" | "under-window";
  /**
   * The page's bridge: the objects that stand on its `window` before its own scripts run. Every method is an
   * asynchronous request on a channel, every `on…` a subscription to a pushed channel.
   */
  bridge?: BridgeDefinition;
  partition?: string;
  /** Timers and drawing go on at full speed while the window is hidden. */
  backgroundThrottling?: boolean;
  /** Never shown to anyone: a page that only works, such as the camera's. */
  hiddenPage?: boolean;
}

/** Object name → method name → channel. */
export type BridgeDefinition = Record<
  string,
  Record<string, { request: string } | { send: string } | { subscribe: string }>
>;

export interface PageFrame {
  url: string;
  topLevel: boolean;
}
/** Answers one request of a page; what it throws rejects the page's promise with the same message. */
export type RequestHandler = (frame: PageFrame | undefined, args: unknown[]) => unknown;

export interface WindowEvents {
  "ready-to-show": () => void;
  closed: () => void;
  focus: () => void;
  "load-finished": () => void;
  "load-failed": (reason: string) => void;
  /** The page's process ended by itself. */
  crashed: (reason: string) => void;
  /** One line the page wrote to its console. */
  console: (text: string) => void;
}

export interface ShellWindow {
  readonly id: number;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe;
  /** An address, or a page of the application's own files. */
  loadUrl(url: string): Promise<void>;
  /** A file of the application's own page folder, such as "index.html". */
  loadPage(file: string): Promise<void>;
  /** A self-contained document kept in memory; it reaches nothing but itself. */
  loadDocument(html: string): Promise<void>;
  url(): string;
  /** Decides about a navigation that the page asks for; "deny" is the default. */
  onNavigate(decide: (address: string) => "allow" | "deny"): void;
  /** Told of every window that the page asks to open; none is ever opened. */
  onOpenRequest(listener: (address: string) => void): void;

  /** Requests of this window's page on `channel`. */
  handle(channel: string, handler: RequestHandler): Unsubscribe;
  /** One-way messages of this window's page on `channel`. */
  receive(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
  send(channel: string, payload: unknown): void;
  /** Runs a script in the page and answers its result. */
  run(script: string, options?: { userGesture?: boolean }): Promise<unknown>;

  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  blur(): void;
  minimize(): void;
  restore(): void;
  close(): void;
  destroy(): void;
  isVisible(): boolean;
  isMinimized(): boolean;
  isDestroyed(): boolean;

  bounds(): Bounds;
  setBounds(bounds: Bounds): void;
  setPosition(x: number, y: number): void;
  setFocusable(focusable: boolean): void;
  /** Click-through: the window takes no clicks. */
  setIgnoreMouse(ignore: boolean): void;
  setAlwaysOnTop(onTop: boolean, level?: "floating" | "screen-saver"): void;
  setContentProtection(hidden: boolean): void;
  setVisibleOnAllWorkspaces(visible: boolean): void;
  /** Cuts the window down to these parts. Only where a window cannot be transparent around what its page draws. */
  setShape?(parts: RoundedBounds[]): void;
}

export interface MediaRequest {
  url: string;
  /** Lower-cased names. */
  headers: Record<string, string>;
}
export interface MediaResponse {
  status: number;
  headers: Record<string, string>;
  body: string | Readable;
}

export type PagePermission = "camera" | "microphone" | "clipboard-write" | "other";
export interface PageSession {
  /** Decides every permission request and check of the session's pages. */
  setPermissionRule(rule: (permission: PagePermission) => boolean): void;
  /** Headers laid over every response that the session's pages receive. */
  setResponseHeaders(headers: Record<string, string>): void;
}

export interface Display {
  id: number;
  bounds: Bounds;
  workArea: Bounds;
  scaleFactor: number;
}

export type MenuItem =
  | { type: "item"; label: string; enabled?: boolean; click: () => void }
  | { type: "separator" }
  | { type: "quit"; label?: string };
export interface TrayOptions {
  /** Path of a PNG. */
  icon: string;
  iconSize: number;
  templateIcon?: boolean;
  tooltip: string;
  click: () => void;
}
export interface Tray {
  setMenu(items: MenuItem[]): void;
  destroy(): void;
}

/** Encrypts small secrets with a key that the operating system keeps for the user. */
export interface Keychain {
  /**
   * Settles once the system's store has answered, which may take longer than the desktop. Until then it is unavailable.
   */
  readonly opened?: Promise<void>;
  /** Throws when the system could not be asked. */
  isAvailable(): boolean;
  /** The secret store in use, or "basic_text" or "unknown" when secrets would not really be protected. */
  backend(): string;
  encrypt(text: string): Promise<Buffer>;
  decrypt(data: Buffer): Promise<string>;
}

export interface UpdaterEvents {
  available: (version: string) => void;
  progress: (percent: number) => void;
  "not-available": () => void;
  downloaded: (version: string) => void;
  error: (error: Error) => void;
}
/** Downloads what it finds at once; installs only when told. */
export interface Updater {
  on<E extends keyof UpdaterEvents>(event: E, listener: UpdaterEvents[E]): Unsubscribe;
  /** Resolves when the check and the download it started have ended. */
  check(): Promise<void>;
  cancelInstall(): void;
  /** Ends the application, installs silently and starts the new version. */
  installAndRestart(): void;
}
