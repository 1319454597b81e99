import type { Bounds, RoundedBounds, WindowOptions } from "../shell.ts";
import type { WindowState, XDesktop } from "../x11/xDesktop.ts";
import type { Browser, OpenedPage } from "./browser.ts";

/** A window that is not found on the display stays a plain one for good, so a busy machine is given its time. */
const FIND_WAIT_MS = 20_000;
const LOOK_AGAIN_MS = 10;

interface ChromiumWindowInfo {
  windowId: number;
  bounds: { left?: number; top?: number; windowState?: string };
}

/** A window on the X display that Chromium opened for a page. */
interface DisplayWindow {
  desktop: XDesktop;
  id: number;
}

async function findOnDisplay(desktop: XDesktop, mark: string): Promise<DisplayWindow | undefined> {
  for (const end = Date.now() + FIND_WAIT_MS; Date.now() < end; ) {
    const id = await desktop.findWindow(mark);
    if (id !== undefined) return { desktop, id };
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
  return undefined;
}

/**
 * The window around a page: where it stands and how the desktop treats it. What it is told is carried out in order,
 * once the window exists. `bounds` and `isVisible` answer at once as if it were done.
 */
export class Surface {
  bounds: Bounds;
  /** Until the application places it, the window stands where the desktop puts it. */
  private placed: boolean;
  private visible: boolean;
  private minimized = false;
  private onTop: boolean;
  private clickThrough = false;
  private work: Promise<unknown>;
  private browser?: Browser;
  private sessionId?: string;
  private window?: DisplayWindow;

  constructor(private readonly options: WindowOptions) {
    const { x = 0, y = 0, width, height } = options;
    this.bounds = { x, y, width, height };
    this.placed = options.x !== undefined;
    this.visible = options.show ?? false;
    this.onTop = options.alwaysOnTop ?? false;
    this.work = new Promise<void>((resolve) => {
      this.begin = resolve;
    });
  }
  private begin: () => void = () => {};

  /**
   * Hides a new window until `adopt` has made it ready: Chromium shows it at once, empty and as large as the first one.
   */
  async conceal({ mark }: OpenedPage, desktop: XDesktop | undefined): Promise<void> {
    this.window = desktop && (await findOnDisplay(desktop, mark));
    this.window?.desktop.setShape(this.window.id, []);
  }

  /** Takes over the window that Chromium opened for the page. */
  async adopt(browser: Browser, page: OpenedPage, desktop: XDesktop | undefined): Promise<void> {
    this.browser = browser;
    this.sessionId = page.sessionId;
    this.window ??= desktop && (await findOnDisplay(desktop, page.mark));
    if (this.window) this.dress(this.window, page.first);
    this.enqueue(() => this.place());
    this.begin();
  }

  private dress({ desktop, id }: DisplayWindow, first: boolean): void {
    const { frame, focusable, minWidth = 0, minHeight = 0 } = this.options;
    // The first window is on the screen from the start, so that something shows while the page is on its way.
    if (!this.visible && !first) desktop.unmap(id);
    if (!first) desktop.clearShape(id);
    if (minWidth || minHeight) desktop.setMinimumSize(id, minWidth, minHeight);
    if (frame === false) desktop.removeFrame(id);
    if (focusable === false) desktop.setFocusable(id, false);
    for (const state of this.states) desktop.changeState(id, state, true);
    if (!this.visible) desktop.setStates(id, this.states);
  }

  private get states(): WindowState[] {
    const states: WindowState[] = this.options.skipTaskbar ? ["SKIP_TASKBAR", "SKIP_PAGER"] : [];
    return this.onTop ? ["ABOVE", ...states] : states;
  }

  private enqueue(act: () => unknown): void {
    // A window that has gone meanwhile needs nothing more.
    this.work = this.work.then(act).catch(() => {});
  }

  private onDisplay(act: (desktop: XDesktop, id: number) => void): void {
    this.enqueue(() => this.window && act(this.window.desktop, this.window.id));
  }

  private async place(): Promise<void> {
    const { x, y, width, height } = this.bounds;
    const windowId = await this.windowId();
    if (this.placed)
      await this.browser?.send("Browser.setWindowBounds", { windowId, bounds: { left: x, top: y } });
    await this.browser
      ?.send("Browser.setContentsSize", { windowId, width, height })
      .catch(() => this.emulateSize(this.bounds));
    if (!this.placed) await this.lookWhere();
  }

  /**
   * In a headless Chromium only the first window's contents can be resized. The page of another is told that it has
   * this size, and that it is in view.
   */
  private async emulateSize({ width, height }: Bounds): Promise<void> {
    const metrics = { width, height, deviceScaleFactor: 0, mobile: false };
    await this.browser?.send("Emulation.setFocusEmulationEnabled", { enabled: true }, this.sessionId);
    await this.browser?.send("Emulation.setDeviceMetricsOverride", metrics, this.sessionId);
  }

  private async lookWhere(): Promise<void> {
    const { bounds } = await this.askWindow();
    this.bounds = { ...this.bounds, x: bounds.left ?? 0, y: bounds.top ?? 0 };
  }

  private async windowId(): Promise<number> {
    return (await this.askWindow()).windowId;
  }

  private askWindow(): Promise<ChromiumWindowInfo> {
    if (!this.browser) throw new Error("There is no window yet.");
    // Asked by its session: a headless Chromium crashes when it is asked for the window of a page that has gone.
    return this.browser.send<ChromiumWindowInfo>("Browser.getWindowForTarget", {}, this.sessionId);
  }

  private async setState(windowState: "minimized" | "normal"): Promise<void> {
    const windowId = await this.windowId();
    await this.browser?.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
  }

  isVisible(): boolean {
    return this.visible && !this.minimized;
  }

  isMinimized(): boolean {
    return this.minimized;
  }

  show(): void {
    if (this.minimized) this.restore();
    if (this.visible) return;
    this.visible = true;
    this.onDisplay((desktop, id) => {
      desktop.map(id);
      // A window manager forgets a window's states when it is hidden.
      for (const state of this.states) desktop.changeState(id, state, true);
      if (this.onTop) desktop.raise(id);
    });
    this.enqueue(() => this.place());
  }

  hide(): void {
    if (!this.visible) return;
    this.visible = false;
    // The user may have moved the window, which is to come back where it was.
    this.enqueue(async () => {
      await this.lookWhere();
      this.placed = true;
    });
    this.onDisplay((desktop, id) => desktop.unmap(id));
  }

  minimize(): void {
    this.minimized = true;
    this.enqueue(() => this.setState("minimized"));
  }

  /** The user minimises and restores without telling the application. */
  lookWhetherMinimized(): void {
    this.enqueue(async () => {
      const { bounds } = await this.askWindow();
      this.minimized = this.visible && bounds.windowState === "minimized";
    });
  }

  restore(): void {
    if (!this.minimized) return;
    this.minimized = false;
    this.enqueue(() => this.setState("normal"));
  }

  setBounds(bounds: Bounds): void {
    this.bounds = { ...bounds };
    this.placed = true;
    this.enqueue(() => this.place());
  }

  blur(): void {
    this.onDisplay((desktop) => desktop.dropFocus());
  }

  setFocusable(focusable: boolean): void {
    this.onDisplay((desktop, id) => desktop.setFocusable(id, focusable));
  }

  setClickThrough(through: boolean): void {
    if (this.clickThrough === through) return;
    this.clickThrough = through;
    this.onDisplay((desktop, id) => desktop.setClickThrough(id, through));
  }

  setAlwaysOnTop(onTop: boolean): void {
    this.onTop = onTop;
    this.onDisplay((desktop, id) => desktop.changeState(id, "ABOVE", onTop));
  }

  setShape(parts: RoundedBounds[]): void {
    this.onDisplay((desktop, id) => desktop.setShape(id, parts));
  }
}
