/*
 * Stands in for the desktop in tests of the panels, without opening a real window. The shell of
 * DeskStub makes a WindowStub for each createWindow call, keeps it in a list and hands it to the
 * caller. What the caller does then ends up in plain fields, logs and stored callbacks, which a
 * test reads, or calls to play the page and the user. Both stubs are cast to the desktop's types,
 * so the compiler does not check that they cover them.
 */
import { onTestFinished } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import type { Bounds, Display, Point, Shell, ShellWindow, WindowOptions } from "#desktop/shell.ts";

type Listener = (...args: never[]) => void;

/** A window nobody sees; its page is whoever calls `say`. */
export class WindowStub {
  visible = false;
  destroyed = false;
  takesMouse = true;
  focusable: boolean;
  protectedFromCapture = false;
  /** What happened to the keyboard, in order. */
  readonly keyboard: string[] = [];
  /** What the page was told, newest last. */
  readonly updates: Record<string, unknown>[] = [];
  private place: Bounds;
  /**
   * Pairs instead of a map, so that one event can have several listeners; they run in the order in
   * which they were added.
   */
  private readonly listeners: [event: string, listener: Listener][] = [];

  constructor(readonly options: WindowOptions) {
    const { x = 0, y = 0, width, height } = options;
    this.place = { x, y, width, height };
    this.focusable = options.focusable ?? true;
  }

  on(event: string, listener: Listener) {
    this.listeners.push([event, listener]);
    return () => {};
  }
  emit(event: string, ...args: unknown[]): void {
    for (const [name, listener] of this.listeners) if (name === event) listener(...(args as never[]));
  }
  /** One line of the page's console. */
  say(prefix: string, body: unknown): void {
    // A string goes out as it is, anything else as JSON: say("p:", { a: 1 }) emits p:{"a":1}.
    this.emit("console", prefix + (typeof body === "string" ? body : JSON.stringify(body)));
  }
  async loadDocument(): Promise<void> {
    // Runs during the call itself, so listeners have to be registered before the document is
    // loaded.
    this.emit("load-finished");
  }
  loadPage = () => this.loadDocument();
  async run(script: string): Promise<void> {
    // Takes the script for one call with one JSON argument: update({"a":1}) stores { a: 1 }. A
    // script of another form rejects the promise.
    this.updates.push(JSON.parse(/^\w+\((.*)\)$/s.exec(script)![1]!));
  }

  url = () => "stub://page";
  /** The page asks for a new window. */
  askToOpen: (address: string) => void = () => {};
  onOpenRequest(listener: (address: string) => void): void {
    this.askToOpen = listener;
  }

  /** A link of the page was pressed. */
  navigate: (address: string) => unknown = () => {};
  onNavigate(decide: (address: string) => unknown): void {
    this.navigate = decide;
  }

  private readonly answers = new Map<string, (...request: unknown[]) => unknown>();
  handle(channel: string, answer: (...request: unknown[]) => unknown): void {
    this.answers.set(channel, answer);
  }
  /**
   * The answer gets undefined first and then all arguments as one array: ask("c", 1, 2) calls it
   * with (undefined, [1, 2]). A channel without an answer throws.
   */
  ask = (channel: string, ...args: unknown[]) => this.answers.get(channel)!(undefined, args);

  /**
   * A copy, as in setBounds, so that changing the result does not move the window.
   */
  bounds = () => ({ ...this.place });
  setBounds(bounds: Bounds): void {
    this.place = { ...bounds };
  }
  setPosition = (x: number, y: number) => this.setBounds({ ...this.place, x, y });
  setIgnoreMouse(ignore: boolean): void {
    this.takesMouse = !ignore;
  }
  setContentProtection(hidden: boolean): void {
    this.protectedFromCapture = hidden;
  }
  setFocusable(focusable: boolean): void {
    this.focusable = focusable;
  }
  setAlwaysOnTop(): void {}
  setVisibleOnAllWorkspaces(): void {}
  focus = () => this.keyboard.push("taken");
  blur = () => this.keyboard.push("given back");
  isVisible = () => this.visible;
  isDestroyed = () => this.destroyed;
  showInactive(): void {
    this.visible = true;
  }
  show = () => this.showInactive();
  hide(): void {
    this.visible = false;
  }
  minimize = () => this.hide();
  restore(): void {}
  isMinimized = () => false;
  close = () => this.destroy();
  destroy(): void {
    // No event goes out here; a test that needs one emits it itself.
    this.destroyed = true;
    this.visible = false;
  }
}

/** A desktop with one display of 1920 × 1080 under a task bar of 40, and a cursor that goes where a test puts it. */
export class DeskStub {
  readonly windows: WindowStub[] = [];
  cursor?: Point;
  screens: Display[] = [
    {
      id: 1,
      bounds: { x: 0, y: 0, width: 1920, height: 1080 },
      workArea: { x: 0, y: 0, width: 1920, height: 1040 },
      scaleFactor: 1,
    },
  ];
  readonly userData: string;
  private displaysChanged = () => {};
  readonly shortcuts = new Map<string, () => void>();

  constructor(userData?: string) {
    // Vitest's hook works only while a test runs, so a stub without a folder of its own has to be
    // made inside one.
    this.userData = userData ?? temporaryFolder(onTestFinished);
  }

  /** Only what the panels ask of a desktop. */
  readonly shell = {
    info: { platform: "darwin", systemVersion: "24.0" },
    folder: () => this.userData,
    displays: () => this.screens,
    onDisplaysChanged: (listener: () => void) => {
      this.displaysChanged = listener;
      return () => {};
    },
    cursorPosition: () => this.cursor,
    // Map.set returns the map, so this is always true; a key registered again gets the new
    // handler.
    registerShortcut: (key: string, pressed: () => void) => Boolean(this.shortcuts.set(key, pressed)),
    unregisterShortcut: (key: string) => this.shortcuts.delete(key),
    createWindow: (options: WindowOptions) => {
      const window = new WindowStub(options);
      this.windows.push(window);
      return window as unknown as ShellWindow;
    },
  } as unknown as Shell;

  get window(): WindowStub {
    // The newest window; undefined, despite the type, before the first one is made.
    return this.windows.at(-1)!;
  }

  useScreens(...screens: Display[]): void {
    // Swapped before the listener runs, so that it finds the new screens when it asks for the
    // displays.
    this.screens = screens;
    this.displaysChanged();
  }
}
