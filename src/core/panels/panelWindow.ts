import type { Bounds, Point, Shell, ShellWindow } from "#desktop/shell.ts";
import { panelWindowChrome } from "./windowChrome.ts";

/** What the status pill and the region picker have in common: a window over the chart that never takes the focus. */

export const POINTER_POLL_MS = 16;
/** After this time a drag whose end was never told ends by itself. */
export const DRAG_MAX_MS = 20_000;

export interface PanelSetup {
  /** Whose guided tour the panel shows; without an account there is none. */
  tutorialAccountId: () => string | undefined;
  /** Whether screen recordings show the panel. */
  captureEnabled: boolean;
}

export interface PanelOptions {
  title: string;
  bounds: Bounds;
  movable: boolean;
  hiddenInMissionControl?: boolean;
  /** Whether screen recordings show the panel. */
  captureEnabled: boolean;
  /** Prefix of a console line of the page → who hears the rest of it. */
  lines: Record<string, (body: string) => void>;
}

export class PanelWindow {
  readonly window: ShellWindow;
  private takesPointer = false;

  constructor(
    private readonly shell: Shell,
    { title, bounds, movable, hiddenInMissionControl, captureEnabled, lines }: PanelOptions,
  ) {
    this.window = shell.createWindow({
      title,
      ...bounds,
      movable,
      frame: false,
      transparent: true,
      hasShadow: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      closable: false,
      focusable: false,
      acceptFirstMouse: true,
      skipTaskbar: true,
      hiddenInMissionControl,
      alwaysOnTop: true,
      backgroundThrottling: false,
      ...panelWindowChrome(shell.info),
    });
    this.window.setAlwaysOnTop(true, "screen-saver");
    this.window.setContentProtection(!captureEnabled);
    this.window.setIgnoreMouse(true);
    if (shell.info.platform === "darwin") this.window.setVisibleOnAllWorkspaces(true);
    this.window.on("console", (text) => {
      const prefix = Object.keys(lines).find((start) => text.startsWith(start));
      if (prefix) lines[prefix]!(text.slice(prefix.length));
    });
  }

  /** Whether presses reach the panel; otherwise they fall through to what lies beneath. */
  get isPointerInteractive(): boolean {
    return this.takesPointer;
  }

  takePointer(takes: boolean): void {
    if (this.takesPointer === takes) return;
    this.takesPointer = takes;
    this.window.setIgnoreMouse(!takes);
  }

  /** The system's cursor, measured from the window's corner; absent where the system does not tell. */
  cursor(): Point | undefined {
    const cursor = this.shell.cursorPosition();
    if (!cursor) return undefined;
    const { x, y } = this.window.bounds();
    return { x: cursor.x - x, y: cursor.y - y };
  }
}

/** Remembers when a panel was last pressed. macOS reports such a press as if the trader wanted the main window. */
export class LastInteraction {
  private at = 0;

  note(): void {
    this.at = Date.now();
  }

  isWithin(milliseconds: number): boolean {
    return Date.now() - this.at <= milliseconds;
  }
}

export const holds = ({ x, y, width, height }: Bounds, point: Point): boolean =>
  width > 0 && height > 0 && point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height;
