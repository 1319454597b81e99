import type { Image, Monitor, Window } from "node-screenshots";
import type { SourceOwner } from "#contract/helperProtocol.ts";
import { type Desktop, type Source, type SourceEntry, SourceGone } from "../desktop.ts";
import type { Picture } from "../picture.ts";
import { loadScreenshots } from "../runtime.ts";
import { hasScreenGrant, isTrusted, raiseWindow } from "./systemCalls.ts";

/** Menu bar items, tool tips and the like are windows too. */
const MIN_WINDOW_SIDE = 80;
/** More often a window is asked for its width alone: some systems list all windows to answer a question about one. */
const FACTS_LIFETIME_MS = 250;

/** The screens and windows of this computer. It only looks at them. */
export class SystemDesktop implements Desktop {
  readonly platform = process.platform;
  private isGranted = process.platform !== "darwin";

  /** Not asked again once granted: the system takes a grant away only when the process starts anew. */
  async mayRecord(): Promise<boolean> {
    this.isGranted ||= await hasScreenGrant("check");
    return this.isGranted;
  }

  async mayControl(): Promise<boolean> {
    return this.platform === "darwin" && isTrusted();
  }

  askToRecord(): Promise<boolean> {
    return this.isGranted ? this.mayRecord() : hasScreenGrant("ask");
  }

  list(): SourceEntry[] {
    const others = windows()
      .flatMap((window) => attempt(() => windowEntry(window)) ?? [])
      .filter(({ appName }) => appName?.toLowerCase() !== "velmora")
      .filter(({ width, height, isOnScreen }) => !isOnScreen || Math.min(width, height) >= MIN_WINDOW_SIDE);
    return [...others, ...screens().map(screenEntry)];
  }

  open(sourceId: string, owner: SourceOwner = {}): Source {
    const screen = screens().find((each) => `screen:${each.id()}` === sourceId);
    if (screen) {
      const name = nameOf(screen);
      const take = () => pictureOf(screen, "The display cannot be recorded", () => screen.scaleFactor());
      return { name: () => name, take };
    }
    const window = windows().find((each) => `window:${each.id()}` === sourceId && belongsTo(each, owner));
    if (window) return new WindowSource(window);
    throw new Error("The chosen window or display is no longer there. Choose it again.");
  }

  activate(sourceId: string): Promise<{ raised: boolean; detail: string }> {
    return raiseWindow(Number(/^window:(\d+)$/.exec(sourceId)?.[1]));
  }
}

class WindowSource implements Source {
  private readonly id: number;
  private readonly owner: SourceOwner;
  private title = "";
  private trouble: Error | undefined;
  /** In points, as it was last told. */
  private width = Infinity;
  private checkedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly window: Window) {
    this.id = window.id();
    this.owner = ownerOf(window);
  }

  get appName(): string | undefined {
    return this.owner.appName;
  }

  /** Always read anew, as it tells which chart the next picture shows. */
  name(): string {
    this.check();
    if (!this.trouble) this.title = attempt(() => this.window.title()) || this.title;
    return this.title;
  }

  /**
   * While a window goes to another screen or size, nobody knows whether the picture shows it before or after that. The
   * larger scale is the safe one, as a region then leaves out more.
   */
  async take(): Promise<Picture> {
    this.check();
    if (this.trouble) throw this.trouble;
    const before = this.width;
    return pictureOf(this.window, "The window cannot be recorded", (image) => {
      this.width = pointsAcross(this.window);
      return image.width / Math.min(before, this.width);
    });
  }

  private check(): void {
    if (performance.now() - this.checkedAt < FACTS_LIFETIME_MS) return;
    this.checkedAt = performance.now();
    const isThere = windows().some(
      (window) => attempt(() => window.id()) === this.id && belongsTo(window, this.owner),
    );
    if (!isThere) {
      this.trouble = new SourceGone(isRunning(this.owner) ? "window" : "program");
      return;
    }
    this.trouble = attempt(() => this.window.isMinimized())
      ? new Error("The recorded window is minimised. It can be recorded again once it is restored.")
      : undefined;
    this.width = attempt(() => pointsAcross(this.window)) ?? this.width;
  }
}

const screens = (): Monitor[] => loadScreenshots().Monitor.all();
/** An X display without a window manager has no list of windows. */
const windows = (): Window[] => attempt(() => loadScreenshots().Window.all()) ?? [];

/** A window may close between any two questions about it. */
function attempt<T>(ask: () => T): T | undefined {
  try {
    return ask();
  } catch {
    return undefined;
  }
}

const boundsOf = (source: Monitor | Window) => ({
  x: source.x(),
  y: source.y(),
  width: source.width(),
  height: source.height(),
});

/** macOS tells points. The display that it names may only touch the window, and have another scale than the picture. */
const pointsAcross = (window: Window): number =>
  window.width() / (process.platform === "win32" ? window.currentMonitor().scaleFactor() : 1);

/** The system cannot name every display, such as that of a remote session. */
const nameOf = (screen: Monitor): string => attempt(() => screen.name()) || "Display";

function screenEntry(screen: Monitor): SourceEntry {
  return {
    id: `screen:${screen.id()}`,
    name: nameOf(screen),
    displayId: screen.id(),
    isCapturable: true,
    ...boundsOf(screen),
  };
}

/** Some programs tell Windows no name. */
const ownerOf = (window: Window): SourceOwner => ({
  processId: attempt(() => window.pid()),
  appName: attempt(() => window.appName()) || undefined,
});

function isRunning({ processId }: SourceOwner): boolean {
  try {
    return processId === undefined || process.kill(processId, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH";
  }
}

/** Once a window is closed, the system may give its number to another program's. What is not known counts as the same. */
function belongsTo(window: Window, { processId, appName }: SourceOwner): boolean {
  const owner = ownerOf(window);
  return (processId ?? owner.processId) === owner.processId && (appName ?? owner.appName) === owner.appName;
}

function windowEntry(window: Window): SourceEntry {
  const owner = ownerOf(window);
  const isOnScreen = !window.isMinimized();
  return {
    id: `window:${window.id()}`,
    // macOS tells no titles before the user has allowed recording the screen.
    name: attempt(() => window.title()) || (owner.appName ?? ""),
    ...owner,
    displayId: attempt(() => window.currentMonitor().id()),
    isCapturable: isOnScreen,
    isOnScreen,
    isActive: attempt(() => window.isFocused()),
    ...boundsOf(window),
  };
}

async function pictureOf(
  source: { captureImage(): Promise<Image> },
  failure: string,
  scaleOf: (image: Image) => number,
): Promise<Picture> {
  try {
    const image = await source.captureImage();
    if (Math.min(image.width, image.height) < 2) throw new Error("it has no size");
    return { width: image.width, height: image.height, scale: scaleOf(image), pixels: await image.toRaw() };
  } catch (error) {
    throw new Error(`${failure}: ${(error as Error).message}`);
  }
}
