import type { DesktopNotice } from "#contract/desktopApi.ts";
import { panelWindowChrome } from "#core/panels/index.ts";
import type { Display, Point, Shell, ShellWindow } from "#desktop/shell.ts";
import { CARD_MARGIN, CARD_RADIUS, OPEN_LINK, renderNoticeHtml } from "./cornerCard.ts";

const SIZE = { width: 422, height: 212 };
/** From the work area's right and bottom edge to the window's top left corner. */
const OFFSET = { x: 438, y: 224 };
const CLOSE_AFTER_MS = 8000;
const CLOSE_AFTER_WITH_ACTION_MS = 12_000;

export type CornerNotice = Omit<DesktopNotice, "clipId"> & {
  /** Runs when the user clicks "Open clip ↗". */
  open?: () => void;
};

/**
 * A card in the corner of the screen for what the core has to say while the main window is out of the way. It
 * closes by itself, takes no keyboard focus and never shows up in recordings.
 */
export class CornerWindow {
  private window: ShellWindow | undefined;
  private timer: NodeJS.Timeout | undefined;
  private current: CornerNotice | undefined;
  /** Moves on with every notice and every close: a card that finishes loading later is stale. */
  private sequence = 0;

  constructor(private readonly shell: Shell) {}

  /** Shows the notice in place of the one before. A warning or an error is only replaced by another one. */
  show(notice: CornerNotice): void {
    if (this.window && isTrouble(this.current) && !isTrouble(notice)) return;
    this.current = notice;
    const shown = ++this.sequence;
    clearTimeout(this.timer);
    if (!this.window || this.window.isDestroyed()) this.window = this.create();
    const window = this.window;
    window.loadDocument(renderNoticeHtml(notice)).then(
      () => {
        if (shown !== this.sequence || window.isDestroyed()) return;
        window.showInactive();
        this.timer = setTimeout(
          () => this.close(),
          notice.open ? CLOSE_AFTER_WITH_ACTION_MS : CLOSE_AFTER_MS,
        );
        this.timer.unref();
      },
      () => {
        if (shown === this.sequence) this.close();
      },
    );
  }

  close(): void {
    clearTimeout(this.timer);
    this.sequence++;
    const window = this.window;
    this.window = undefined;
    if (window && !window.isDestroyed()) window.close();
  }

  private create(): ShellWindow {
    const { workArea } = displayNear(this.shell.displays(), this.shell.cursorPosition());
    const window = this.shell.createWindow({
      title: "Velmora",
      ...SIZE,
      x: Math.round(workArea.x + workArea.width - OFFSET.x),
      y: Math.round(workArea.y + workArea.height - OFFSET.y),
      frame: false,
      transparent: true,
      hasShadow: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      focusable: false,
      acceptFirstMouse: true,
      alwaysOnTop: true,
      skipTaskbar: true,
      backgroundThrottling: false,
      ...panelWindowChrome(this.shell.info),
    });
    window.setContentProtection(true);
    window.setShape?.([
      {
        x: CARD_MARGIN,
        y: CARD_MARGIN,
        width: SIZE.width - 2 * CARD_MARGIN,
        height: SIZE.height - 2 * CARD_MARGIN,
        radius: CARD_RADIUS,
      },
    ]);
    window.onNavigate((address) => {
      if (address === OPEN_LINK) this.current?.open?.();
      this.close();
      return "deny";
    });
    window.on("closed", () => {
      if (this.window === window) this.window = undefined;
    });
    return window;
  }
}

const isTrouble = (notice: CornerNotice | undefined): boolean =>
  notice?.level === "warning" || notice?.level === "error";

function displayNear(displays: Display[], point: Point = { x: 0, y: 0 }): Display {
  const distance = ({ bounds }: Display) =>
    Math.hypot(
      Math.max(bounds.x - point.x, 0, point.x - (bounds.x + bounds.width)),
      Math.max(bounds.y - point.y, 0, point.y - (bounds.y + bounds.height)),
    );
  return displays.toSorted((one, other) => distance(one) - distance(other))[0]!;
}
