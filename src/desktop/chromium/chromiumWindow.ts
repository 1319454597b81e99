import type { PageFiles } from "../common/pageFiles.ts";
import { PageWindow } from "../common/pageWindow.ts";
import type { Bounds, RoundedBounds, ShellWindow, Unsubscribe, WindowOptions } from "../shell.ts";
import type { XDesktop } from "../x11/xDesktop.ts";
import type { Browser, OpenedPage } from "./browser.ts";
import type { DevtoolsEvent } from "./devtoolsPipe.ts";
import { Frames, type FrameTree } from "./frames.ts";
import { isBlank } from "./loopbackServer.ts";
import {
  BRIDGE_BINDING,
  BRIDGE_RECEIVER,
  bridgeScript,
  MEDIA_DETOUR,
  type PageMessage,
  pack,
  unpack,
} from "./pageBridge.ts";
import { Surface } from "./surface.ts";

const LOAD_WAIT_MS = 30_000;
/** Chromium's debugging pipe takes 0.2 s for a million letters, and ends on a hundred times as many. */
const MOST_BY_PIPE = 100_000;

/** What a window needs of the shell it belongs to. */
export interface WindowHost {
  /** The Chromium for this window; it may end once the window is closed. */
  browser: Promise<Browser>;
  /** The display that shows the windows, when there is one that can be asked. */
  display(): XDesktop | undefined;
  mediaSchemes: string[];
  /** Keeps a long message, and answers the address from which the page fetches it. */
  leave(text: string): string;
  files: PageFiles;
  /** The page has loaded and fallen quiet. */
  settled(): void;
  focused(window: ChromiumWindow): void;
  closed(window: ChromiumWindow): void;
}

let lastWindowId = 0;

export class ChromiumWindow extends PageWindow implements ShellWindow {
  readonly id = ++lastWindowId;
  private readonly frames = new Frames(async () => {
    const { browser, sessionId } = await this.opened;
    return browser.send("Page.getFrameTree", {}, sessionId);
  });
  private readonly opened: Promise<OpenedPage & { browser: Browser }>;
  /** Settles when the page has its bridge and reports its events. Its scripts and every command wait for that. */
  readonly connected: Promise<void>;
  private browser?: Browser;
  private targetId?: string;
  private stopFollowing: Unsubscribe = () => {};
  private loads = 0;
  private sentAhead = false;
  private interruptLoad: (reason: Error) => void = () => {};
  /** Navigations that the application itself has ordered and Chromium has not answered yet. */
  private navigating = 0;
  private readonly surface: Surface;
  private readyToShow = false;
  private focusedNow = false;
  private destroyed = false;

  constructor(
    private readonly host: WindowHost,
    private readonly options: WindowOptions,
  ) {
    super(host.files);
    this.surface = new Surface(options);
    this.opened = this.open();
    this.connected = this.connect().catch((error: Error) => {
      if (!this.sentAhead || !error.message.endsWith("Target crashed")) throw error;
      // The commands died with the page's process. Sent again, they wait for the one that the next load brings.
      return this.connect();
    });
    // The first window is on the screen already. A later one is adopted once its page answers, as only then Chromium is
    // done with it.
    this.opened
      .then(async ({ browser, ...page }) => {
        if (!page.first) await Promise.all([this.connected, this.surface.conceal(page, host.display())]);
        if (!options.hiddenPage) await this.surface.adopt(browser, page, host.display());
      })
      .catch(() => {});
    this.connected.catch((error: Error) => {
      if (this.destroyed) return;
      this.events.emit("load-failed", error.message);
      this.finish();
    });
  }

  private async open() {
    const { options } = this;
    const browser = await this.host.browser;
    this.browser = browser;
    const first = options.frame === false ? undefined : browser.takeFirstPage();
    const opened = await (first ?? browser.openWindow(options));
    const { sessionId, targetId } = opened;
    this.targetId = targetId;
    this.stopFollowing = browser.on((event) => {
      if (event.sessionId === sessionId) this.follow(event);
      else if (event.method === "Target.detachedFromTarget" && event.params.sessionId === sessionId)
        this.finish();
    });
    return { ...opened, browser };
  }

  /**
   * Gives the page its bridge, and has Chromium report the page's events. The page may have loaded already: then it
   * gets the bridge at once, and its address is asked for.
   */
  private async connect(): Promise<void> {
    const { browser, sessionId } = await this.opened;
    const send = <T>(method: string, params?: object) => browser.send<T>(method, params, sessionId);
    const source = bridgeScript(this.options.bridge ?? {}, this.host.mediaSchemes);
    const [, { frameTree }] = await Promise.all([
      send("Page.enable"),
      send<FrameTree>("Page.getFrameTree"),
      send("Runtime.enable"),
      // Keeping stacks for a debugger makes a script's first run slower by half.
      send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      send("Inspector.enable"),
      send("Runtime.addBinding", { name: BRIDGE_BINDING }),
      send("Page.addScriptToEvaluateOnNewDocument", { source, runImmediately: true }),
    ]);
    if (!this.frames.url) this.frames.navigated(frameTree.frame);
    send("Page.setLifecycleEventsEnabled", { enabled: true }).catch(() => {});
  }

  /** One command of the debugging protocol to this window's page. */
  async command<T = unknown>(method: string, params?: object): Promise<T> {
    await this.connected;
    const { browser, sessionId } = await this.opened;
    return browser.send<T>(method, params, sessionId);
  }

  /** For commands whose failure means only that the window is gone. */
  private tell(method: string, params?: object): void {
    this.command(method, params).catch(() => {});
  }

  private follow(event: DevtoolsEvent): void {
    this.frames.follow(event);
    const { method, params } = event;
    switch (method) {
      case "Runtime.bindingCalled":
        if (params.name !== BRIDGE_BINDING) return;
        try {
          this.hear(JSON.parse(params.payload as string) as PageMessage, params.executionContextId as number);
        } catch (error) {
          console.warn(`[window] A message of the page was dropped: ${(error as Error).message}`);
        }
        return;
      case "Runtime.consoleAPICalled":
        this.events.emit("console", consoleText(params.args as RemoteValue[]));
        return;
      case "Page.lifecycleEvent":
        if (this.isFrame(params.frameId as string) && !isBlank(this.frames.url))
          this.reached(params.name as string);
        return;
      case "Page.frameRequestedNavigation":
        // Only addresses for other programs: those that Chromium loads itself are decided when it asks for them.
        if (!/^(https?|file):/.test(params.url as string)) this.decide(params.url as string);
        return;
      case "Inspector.targetCrashed":
        this.events.emit("crashed", "The page's process ended.");
    }
  }

  private reached(stage: string): void {
    if (!this.readyToShow && (stage === "firstPaint" || stage === "load")) {
      this.readyToShow = true;
      this.events.emit("ready-to-show");
    }
    if (stage === "networkAlmostIdle") this.host.settled();
    if (stage !== "load") return;
    // Going back would lead to the blank document, and Chromium would ask nobody about that.
    this.tell("Page.resetNavigationHistory");
    this.events.emit("load-finished");
  }

  private hear(message: PageMessage, contextId: number): void {
    switch (message.type) {
      case "request":
        void this.answer(message, contextId);
        return;
      case "send":
        this.receivers.emit(message.channel, ...(unpack(message.args) as unknown[]));
        return;
      case "open":
        this.openRequested(message.url);
        return;
      case "navigate":
        this.decide(message.url);
        return;
      case "focus":
        this.focusChanged(message.focused);
        return;
      case "visibility":
        this.surface.lookWhetherMinimized();
    }
  }

  private async answer(request: Extract<PageMessage, { type: "request" }>, contextId: number): Promise<void> {
    let outcome: [ok: boolean, value: unknown];
    try {
      const args = unpack(request.args) as unknown[];
      const result = await this.answerRequest(request.channel, this.frames.sender(contextId), args);
      outcome = [true, pack(result)];
    } catch (error) {
      outcome = [false, error instanceof Error ? error.message : String(error)];
    }
    this.callPage("answer", [Number(request.id), ...outcome], contextId);
  }

  private callPage(method: "answer" | "push", values: unknown[], contextId?: number): void {
    const run = (call: string) =>
      this.tell("Runtime.evaluate", { contextId, expression: `${BRIDGE_RECEIVER}.${call}` });
    const text = JSON.stringify(values).slice(1, -1);
    if (text.length <= MOST_BY_PIPE) run(`${method}(${text})`);
    else run(`collect("${method}", "${MEDIA_DETOUR}${encodeURIComponent(this.host.leave(`[${text}]`))}")`);
  }

  private focusChanged(focused: boolean): void {
    if (this.focusedNow === focused) return;
    this.focusedNow = focused;
    if (!focused) return;
    this.events.emit("focus");
    this.host.focused(this);
  }

  async loadUrl(url: string): Promise<void> {
    const load = ++this.loads;
    try {
      await this.navigate(url);
    } catch (error) {
      // A window that was closed while it loaded has nothing more to tell.
      if (this.destroyed) return;
      if (load === this.loads) this.events.emit("load-failed", (error as Error).message);
      throw error;
    }
  }

  private async navigate(url: string): Promise<void> {
    this.interruptLoad(new Error("Another page was loaded instead."));
    const { browser, sessionId, first } = await this.opened;
    // The application's page has all its scripts in files, so it can be sent for before its window has a bridge.
    this.sentAhead = first && url === this.host.files.address("index.html");
    if (!this.sentAhead) await this.connected;
    let settle: (error?: Error) => void = () => {};
    const settled = new Promise<Error | undefined>((resolve) => {
      settle = resolve;
    });
    this.interruptLoad = settle;
    const timer = setTimeout(() => settle(new Error("The page did not load in time.")), LOAD_WAIT_MS);
    const loaded = new Set<unknown>();
    let loaderId: string | undefined;
    const stop = browser.on(({ method, params, sessionId: sender }) => {
      if (method === "Target.detachedFromTarget" && params.sessionId === sessionId)
        settle(new Error("The window was closed."));
      if (sender !== sessionId || method !== "Page.lifecycleEvent" || params.name !== "load") return;
      loaded.add(params.loaderId);
      if (params.loaderId === loaderId) settle();
    });
    try {
      this.navigating++;
      const answer = await browser
        .send<{ errorText?: string; loaderId?: string }>("Page.navigate", { url }, sessionId)
        .finally(() => {
          this.navigating--;
        });
      loaderId = answer.loaderId;
      if (answer.errorText) throw new Error(answer.errorText);
      // Without a loader the page only moved within its document.
      if (!loaderId || loaded.has(loaderId)) return;
      const error = await settled;
      if (error) throw error;
    } finally {
      clearTimeout(timer);
      stop();
    }
  }

  url(): string {
    return this.frames.url;
  }

  send(channel: string, payload: unknown): void {
    this.callPage("push", [channel, pack(payload)]);
  }

  async run(script: string, options: { userGesture?: boolean } = {}): Promise<unknown> {
    const answer = await this.command<EvaluateAnswer>("Runtime.evaluate", {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: options.userGesture ?? false,
    });
    if (answer.exceptionDetails) throw new Error(exceptionText(answer.exceptionDetails));
    return answer.result.value;
  }

  show(): void {
    const wasHidden = !this.surface.isVisible();
    this.surface.show();
    this.focus();
    // A page that had the keyboard notices neither that it left the display nor that it is back.
    if (wasHidden && this.focusedNow) this.host.focused(this);
  }
  showInactive(): void {
    this.surface.show();
  }
  hide(): void {
    this.surface.hide();
  }
  focus(): void {
    this.tell("Page.bringToFront");
  }
  blur(): void {
    this.surface.blur();
  }
  minimize(): void {
    this.surface.minimize();
  }
  restore(): void {
    this.surface.restore();
  }
  close(): void {
    this.destroy();
  }
  destroy(): void {
    if (this.destroyed) return;
    this.opened
      .then(({ browser, targetId }) => browser.send("Target.closeTarget", { targetId }))
      .catch(() => {});
    this.finish();
  }

  browserEnded(browser: Browser, reason: string): void {
    if (this.browser !== browser) return;
    if (!this.destroyed) this.events.emit("crashed", reason);
    this.finish();
  }

  private finish(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.stopFollowing();
    this.host.closed(this);
    this.events.emit("closed");
  }

  isVisible(): boolean {
    return !this.destroyed && this.surface.isVisible();
  }
  isMinimized(): boolean {
    return this.surface.isMinimized();
  }
  isDestroyed(): boolean {
    return this.destroyed;
  }
  bounds(): Bounds {
    return { ...this.surface.bounds };
  }
  setBounds(bounds: Bounds): void {
    this.surface.setBounds(bounds);
  }
  setPosition(x: number, y: number): void {
    this.setBounds({ ...this.surface.bounds, x, y });
  }
  setFocusable(focusable: boolean): void {
    this.surface.setFocusable(focusable);
  }
  setIgnoreMouse(ignore: boolean): void {
    this.surface.setClickThrough(ignore);
  }
  setAlwaysOnTop(onTop: boolean): void {
    this.surface.setAlwaysOnTop(onTop);
  }
  /** No Linux desktop can keep a window out of recordings. */
  setContentProtection(): void {}
  /** Only macOS is asked for it. */
  setVisibleOnAllWorkspaces(): void {}
  /** Needed here, as Chromium's windows cannot be transparent. */
  setShape(parts: RoundedBounds[]): void {
    this.surface.setShape(parts);
  }

  /** Gives the window the height that its document needs. */
  async fitHeight(): Promise<void> {
    const script = "[...document.body.children].reduce((sum, { offsetHeight }) => sum + offsetHeight, 0)";
    this.surface.setBounds({ ...this.surface.bounds, height: Number(await this.run(script)) });
  }

  isFrame(frameId: string): boolean {
    return frameId === this.targetId;
  }

  /** Whether this window's page may go there. Where the application itself sends it, it always may. */
  allowsNavigation(frameId: string, url: string): boolean {
    return !this.isFrame(frameId) || this.navigating > 0 || this.decide(url) === "allow";
  }
}

interface RemoteValue {
  value?: unknown;
  description?: string;
  unserializableValue?: string;
}
interface ExceptionDetails {
  text: string;
  exception?: RemoteValue;
}
interface EvaluateAnswer {
  result: RemoteValue;
  exceptionDetails?: ExceptionDetails;
}

function consoleText(args: RemoteValue[]): string {
  return args.map((arg) => String(arg.value ?? arg.unserializableValue ?? arg.description ?? "")).join(" ");
}

function exceptionText({ text, exception }: ExceptionDetails): string {
  if (exception?.value !== undefined) return String(exception.value);
  return exception?.description?.split("\n")[0]?.replace(/^\w*Error: /, "") ?? text;
}
