import { app, type BrowserWindow } from "electron";
import type { PageFiles } from "../common/pageFiles.ts";
import { PageWindow } from "../common/pageWindow.ts";
import type { Bounds, ShellWindow, Unsubscribe, WindowOptions } from "../shell.ts";
import { outcomeOf, PUSH, REQUEST, SEND, withoutAbsentFields } from "./bridgeMessages.ts";

/** A load that another one replaced, or a navigation that was denied. */
const ABORTED = -3;

/**
 * Has no `setShape`, as its windows can be transparent. If it had, the status pill would rely on that, and no longer
 * let clicks through.
 */
export class ElectronWindow extends PageWindow implements ShellWindow {
  readonly id: number;
  /** As last set. What Windows answers at a scale such as 150 % would grow by a rounding error with every move. */
  private placed: Bounds;
  private isToHide = false;

  constructor(
    private readonly window: BrowserWindow,
    private readonly options: WindowOptions,
    files: PageFiles,
  ) {
    super(files);
    this.id = window.id;
    this.placed = { ...window.getContentBounds(), width: options.width, height: options.height };
    // Windows makes a new window no larger than the work area, and measures it at the primary display's scale.
    const { x, y } = options;
    if (x !== undefined && y !== undefined) this.setBounds({ ...this.placed, x, y });
    this.followWindow();
    this.followPage();
    this.answerPage();
  }

  /** Electron throws at every use of a window that is gone. */
  get native(): BrowserWindow | undefined {
    return this.window.isDestroyed() ? undefined : this.window;
  }

  private get page() {
    if (!this.native) throw new Error("The window was closed.");
    return this.native.webContents;
  }

  private followWindow(): void {
    const { window, events } = this;
    window.on("ready-to-show", () => events.emit("ready-to-show"));
    window.on("focus", () => events.emit("focus"));
    window.on("closed", () => events.emit("closed"));
    // When the user logs off, Windows asks the windows, never the application, and waits until that has ended.
    window.on("query-session-end", (event) => {
      event.preventDefault();
      app.quit();
    });
    window.on("session-end", () => app.quit());
  }

  private followPage(): void {
    const { page, events } = this;
    page.on("did-finish-load", () => {
      // Going back would lead to a document that is no longer kept, and "will-navigate" is not asked about it.
      page.navigationHistory.clear();
      events.emit("load-finished");
    });
    page.on("did-fail-load", (_, code, reason, _url, isMainFrame) => {
      if (isMainFrame && code !== ABORTED) events.emit("load-failed", reason);
    });
    page.on("render-process-gone", (_, { reason }) => events.emit("crashed", reason));
    page.on("console-message", ({ message }) => events.emit("console", message));
    page.on("will-navigate", (event) => {
      if (this.decide(event.url) === "deny") event.preventDefault();
    });
    page.setWindowOpenHandler(({ url }) => {
      this.openRequested(url);
      return { action: "deny" };
    });
  }

  private answerPage(): void {
    const { ipc } = this.page;
    ipc.handle(REQUEST, ({ senderFrame }, channel: string, ...args: unknown[]) =>
      outcomeOf(() => {
        const frame = senderFrame ? { url: senderFrame.url, topLevel: !senderFrame.parent } : undefined;
        return this.answerRequest(channel, frame, args.map(withoutAbsentFields));
      }),
    );
    ipc.on(SEND, async (_, channel: string, ...args: unknown[]) => {
      const outcome = await outcomeOf(() => this.receivers.emit(channel, ...args.map(withoutAbsentFields)));
      if ("error" in outcome) console.warn(`[window] A message of the page was dropped: ${outcome.error}`);
    });
  }

  async loadUrl(url: string): Promise<void> {
    await this.native?.loadURL(url).catch((error) => {
      if (this.native) throw error;
    });
  }
  url = () => this.native?.webContents.getURL() ?? "";

  send(channel: string, payload: unknown): void {
    const page = this.native?.webContents;
    if (page && !page.isDestroyed() && !page.isCrashed())
      page.send(PUSH, channel, withoutAbsentFields(payload));
  }
  /** Electron waits for ever for the answer of a page that has gone. */
  run(script: string, { userGesture = false } = {}): Promise<unknown> {
    let stops: Unsubscribe[] = [];
    return new Promise((resolve, reject) => {
      const giveUp = () => reject(new Error("The page has ended."));
      stops = [this.on("closed", giveUp), this.on("crashed", giveUp)];
      this.page.executeJavaScript(script, userGesture).then(resolve, reject);
    }).finally(() => {
      for (const stop of stops) stop();
    });
  }

  /** One command of the debugging protocol to this window's page. */
  async command(method: string, params?: object): Promise<unknown> {
    if (!this.page.debugger.isAttached()) this.page.debugger.attach();
    return this.page.debugger.sendCommand(method, params);
  }

  show(): void {
    this.isToHide = false;
    this.native?.show();
  }
  showInactive = () => this.native?.showInactive();
  hide(): void {
    const { native } = this;
    if (!native?.isFullScreen()) {
      native?.hide();
      return;
    }
    // Hidden in full screen, a window would leave a black screen behind. To leave full screen takes macOS a second.
    this.isToHide = true;
    native.once("leave-full-screen", () => this.isToHide && native.hide());
    native.setFullScreen(false);
  }
  focus = () => this.native?.focus();
  blur = () => this.native?.blur();
  minimize = () => this.native?.minimize();
  restore = () => this.native?.restore();
  close = () => this.native?.close();
  destroy = () => this.native?.destroy();
  isVisible = () => this.native?.isVisible() === true && !this.isMinimized();
  isMinimized = () => this.native?.isMinimized() ?? false;
  isDestroyed = () => !this.native;

  bounds = () => this.native?.getContentBounds() ?? this.placed;
  setBounds({ x, y, width, height }: Bounds): void {
    // Electron throws at a fraction.
    this.placed = {
      x: Math.round(x),
      y: Math.round(y),
      width: Math.round(width),
      height: Math.round(height),
    };
    this.native?.setContentBounds(this.placed);
  }
  setPosition(x: number, y: number): void {
    this.setBounds({ ...(this.options.resizable === false ? this.placed : this.bounds()), x, y });
  }
  setFocusable(focusable: boolean): void {
    this.native?.setFocusable(focusable);
    // Windows puts a window that becomes focusable into the task bar.
    this.native?.setSkipTaskbar(this.options.skipTaskbar ?? false);
  }
  /**
   * On macOS the page still hears of the pointer's moves, and so when it leaves. On Windows that would need a hook that
   * slows down every program.
   */
  setIgnoreMouse = (ignore: boolean) =>
    this.native?.setIgnoreMouseEvents(ignore, { forward: process.platform === "darwin" });
  setAlwaysOnTop = (onTop: boolean, level?: "floating" | "screen-saver") =>
    this.native?.setAlwaysOnTop(onTop, level);
  setContentProtection = (hidden: boolean) => this.native?.setContentProtection(hidden);
  setVisibleOnAllWorkspaces(visible: boolean): void {
    // Changing the type of the process would hide the windows and the Dock icon for a moment.
    this.native?.setVisibleOnAllWorkspaces(visible, {
      visibleOnFullScreen: true,
      skipTransformProcessType: true,
    });
  }
}
