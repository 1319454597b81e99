import { join } from "node:path";
import type { CaptureStatus } from "#contract/capture.ts";
import { IPC, IPC_ACCOUNT } from "#contract/desktopApi.ts";
import { type Logger, withTimeLimit } from "#core/common/index.ts";
import { currentPlatformFacts, mainWindowChrome, reloadAfterCrash } from "#core/panels/index.ts";
import type { BridgeDefinition, RequestHandler, Shell, ShellWindow, Unsubscribe } from "#desktop/shell.ts";
import { isExternallyOpenable, openExternalSafely } from "./externalLinks.ts";

/** The page's only road to the core: one method per request, and the listeners of what the core pushes. */
const PAGE_BRIDGE: BridgeDefinition = {
  velmora: Object.fromEntries(
    Object.entries(IPC).map(([key, channel]) =>
      key === "event" ? ["onEvent", { subscribe: channel }] : [key, { request: channel }],
    ),
  ),
  velmoraAccount: {
    command: { request: IPC_ACCOUNT.command },
    onAccountEvent: { subscribe: IPC_ACCOUNT.event },
  },
};

/** The page is drawn for this much room and more. */
const SMALLEST = { width: 1180, height: 780 };
const LIKED = { width: 1680, height: 1050 };
const PAGE_PATIENCE_MS = 1000;

/**
 * The window with the application's page, and the one place that decides whether it shows. The user may close it; it
 * is made anew when it is wanted again.
 */
export class MainWindow {
  private window: ShellWindow | undefined;
  private showWhenReady: Unsubscribe | undefined;
  /** Before the desktop is ready there is no window, and once the application ends, nobody would answer its page. */
  private opened = false;
  private isRecording = false;
  /** An interrupted session has brought the window back; it leaves again when the session goes on. */
  private isBackForNow = false;
  private readonly answers = new Map<string, RequestHandler>();
  /** To be called once everything is built that answers the page. It loads meanwhile, and its requests wait. */
  beginToAnswer!: () => void;
  private readonly answering = new Promise<void>((begin) => {
    this.beginToAnswer = begin;
  });

  constructor(
    private readonly shell: Shell,
    private readonly logger: Logger,
    /** The development page server, when the page comes from there. */
    private readonly pageServer: string | undefined,
  ) {}

  /** The window, unless it does not exist now. */
  get current(): ShellWindow | undefined {
    return this.window?.isDestroyed() ? undefined : this.window;
  }

  open(): void {
    this.opened = true;
    const { platform, systemVersion, pageFolder } = this.shell.info;
    // A laptop that enlarges everything may have less room than the page likes; its buttons must stay on the screen.
    const room = this.shell.displays()[0]?.workArea ?? LIKED;
    const window = this.shell.createWindow({
      title: "Velmora",
      width: Math.min(LIKED.width, room.width),
      height: Math.min(LIKED.height, room.height),
      minWidth: Math.min(SMALLEST.width, room.width),
      minHeight: Math.min(SMALLEST.height, room.height),
      ...(platform === "win32" && { icon: join(pageFolder, "brand", "velmora-mark-32.png") }),
      ...mainWindowChrome(currentPlatformFacts(platform, systemVersion)).windowOptions,
      bridge: PAGE_BRIDGE,
    });
    this.window = window;
    this.showWhenReady = window.on("ready-to-show", () => window.show());
    window.on("load-failed", (error) => this.logger.error("page_load_failed", { error }));
    window.on("closed", () => {
      if (this.window === window) this.window = undefined;
      // Without a tray nothing would bring the window back.
      if (platform !== "darwin" && !this.shell.createTray) this.shell.quit();
    });
    window.onOpenRequest((address) => this.openOutside(address));
    window.onNavigate((address) => this.judgeNavigation(window, address));
    for (const channel of [...Object.values(IPC), IPC_ACCOUNT.command])
      window.handle(channel, (...request) => this.answer(channel, request));
    reloadAfterCrash(window, "main", () => this.load(window));
    this.load(window);
  }

  /** From now on nothing shows the window. */
  retire(): void {
    this.opened = false;
  }

  private load(window: ShellWindow): void {
    const loaded = this.pageServer ? window.loadUrl(this.pageServer) : window.loadPage("index.html");
    // The window's "load-failed" event tells why.
    loaded.catch(() => {});
  }

  show(): void {
    if (!this.opened) return;
    const window = this.current;
    if (!window) {
      this.open();
      return;
    }
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
  }

  /** The ids of the clips whose recordings the page shows. One that does not answer shows none. */
  async shownClips(): Promise<readonly string[]> {
    const answer = this.current?.run("globalThis.velmoraShownClips");
    const shown = await withTimeLimit(Promise.resolve(answer), PAGE_PATIENCE_MS, "late").catch(() => []);
    return Array.isArray(shown) ? shown : [];
  }

  /** Leaves the screen to the chart that is recorded now. */
  leaveScreen(): void {
    this.standBack(this.shell.info.platform === "win32" ? "minimize" : "hide");
    // On macOS an application keeps the keyboard without a window, and the trading platform's keys would do nothing.
    this.shell.giveKeyboardBack?.();
  }

  /**
   * Shows the window at the end of a session, whoever ended it; on macOS only the page's own request to stop does so.
   * When a lost capture helper goes on by itself, the window leaves again, as it may cover the chart that is recorded.
   */
  followSession({ phase }: CaptureStatus): void {
    const isRecording = phase !== "idle" && phase !== "error";
    if (this.isRecording && !isRecording && this.shell.info.platform !== "darwin") {
      this.isBackForNow = phase === "error" && !this.current?.isVisible();
      this.show();
    } else if (this.isBackForNow && phase !== "error" && phase !== "arming") {
      this.isBackForNow = false;
      if (isRecording) this.leaveScreen();
    }
    this.isRecording = isRecording;
  }

  /** Keeps out of the way of something that needs the whole screen. */
  async hiddenDuring<T>(work: () => Promise<T>): Promise<T> {
    const wasVisible = this.current?.isVisible();
    if (wasVisible) this.standBack("hide");
    try {
      return await work();
    } finally {
      if (wasVisible && this.current) this.show();
    }
  }

  /** Answers the page's requests on `channel`, also in windows opened later. */
  handle(channel: string, handler: RequestHandler): Unsubscribe {
    this.answers.set(channel, handler);
    return () => this.answers.delete(channel);
  }

  private async answer(channel: string, request: Parameters<RequestHandler>): Promise<unknown> {
    await this.answering;
    const handler = this.answers.get(channel);
    if (!handler) throw new Error(`No handler registered for "${channel}".`);
    return handler(...request);
  }

  /** Takes the window off the screen, and keeps one that has not been drawn yet from appearing. */
  private standBack(how: "hide" | "minimize"): void {
    this.showWhenReady?.();
    if (this.current?.isVisible()) this.current[how]();
  }

  private openOutside(address: string): void {
    const scheme = URL.canParse(address) ? new URL(address).protocol : "unknown";
    if (scheme === "https:") openExternalSafely(this.shell, address, this.logger);
    else this.logger.warn("window_open_blocked", { scheme });
  }

  private judgeNavigation(window: ShellWindow, address: string): "allow" | "deny" {
    if (address === window.url() || (this.pageServer && address.startsWith(this.pageServer))) return "allow";
    if (isExternallyOpenable(address)) openExternalSafely(this.shell, address, this.logger);
    return "deny";
  }
}
