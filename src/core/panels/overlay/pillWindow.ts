import type { OverlayDrag } from "#contract/panels.ts";
import type { Bounds, Point, Shell, Unsubscribe } from "#desktop/shell.ts";
import {
  DRAG_MAX_MS,
  holds,
  LastInteraction,
  type PanelOptions,
  PanelWindow,
  POINTER_POLL_MS,
} from "../panelWindow.ts";
import {
  clampOverlayIntoView,
  defaultOverlayPosition,
  displayAreas,
  isOverlayReachable,
  readOverlayPosition,
  wholeInView,
  writeOverlayPosition,
} from "./placement.ts";

const PILL_HEIGHT = 40;
const POPOVER_RADIUS = 14;
/** Stays clear around the pill, for its shadow. */
const BLEED = 12;
const WIDTH = 856 + 2 * BLEED;
const COLLAPSED_SIZE = 34 + 2 * BLEED;
const HEIGHTS = { pill: 64, settings: 336, levels: 312, tour: 336 };
const SAVE_DELAY_MS = 400;
/**
 * How often the cursor is looked for while the window lets clicks through by itself. Notices appear on the display where
 * it was last seen.
 */
const UNHURRIED_POLL_MS = 1000;

/** What the window has room for: the pill alone, or with one of its popovers below it. */
export type PillContent = keyof typeof HEIGHTS;

interface PillDrag {
  /** The point of the window that stays under the pointer. */
  grab: Point;
  /** Where the cursor was before the press. A display that answers late still tells that place, and it must not count. */
  staleCursor?: Point;
  startedAt: number;
}

/** The pill's window: where it stands, how large it is, and when it takes the pointer. */
export class PillWindow {
  readonly interaction = new LastInteraction();
  private readonly panel: PanelWindow;
  private poll?: NodeJS.Timeout;
  private readonly stopWatchingDisplays: Unsubscribe;
  private saveTimer?: NodeJS.Timeout;
  private pointerRects: Bounds[] = [];
  private drag?: PillDrag;
  isCollapsed: boolean;
  /** Where the small pill was before it unfolded, until the large one is dragged. */
  private foldsTo?: Point;
  /** The top that the pill goes back to when its popover closes, unless it is dragged. */
  private liftedFrom?: number;

  constructor(
    private readonly shell: Shell,
    private readonly positionFile: string,
    options: Omit<PanelOptions, "bounds" | "movable" | "title">,
  ) {
    const { at, collapsed } = readOverlayPosition(positionFile);
    this.isCollapsed = collapsed;
    const size = sizeOf("pill", collapsed);
    const areas = this.areas();
    const start = at && isOverlayReachable({ ...at, ...size }, areas) ? at : this.defaultPosition(size.width);
    this.panel = new PanelWindow(shell, {
      ...options,
      title: "Velmora Status",
      bounds: { ...start, ...size },
      movable: true,
      hiddenInMissionControl: true,
    });
    this.panel.window.on("moved", () => this.saveSoon());
    this.stopWatchingDisplays = shell.onDisplaysChanged(() => {
      if (this.ensureReachable()) this.save();
    });
  }

  get window() {
    return this.panel.window;
  }
  get isDragging(): boolean {
    return this.drag !== undefined;
  }
  get isPointerInteractive(): boolean {
    return this.panel.isPointerInteractive;
  }

  show(): void {
    if (this.window.isVisible()) return;
    this.window.showInactive();
    this.followPointer();
  }

  hide(): void {
    this.endDrag();
    clearTimeout(this.poll);
    this.panel.takePointer(false);
    this.window.hide();
  }

  /**
   * Makes the pill small, or large again. The large one has room for all that it may come to show, so that its buttons
   * stay where they are.
   */
  fold(collapsed: boolean): void {
    const { x, y } = this.window.bounds();
    const at = { x, y: this.liftedFrom ?? y };
    const size = sizeOf("pill", collapsed);
    const to = collapsed ? (this.foldsTo ?? at) : wholeInView({ ...at, ...size }, this.areas());
    this.isCollapsed = collapsed;
    this.foldsTo = collapsed ? undefined : at;
    this.liftedFrom = undefined;
    this.window.setBounds({ ...to, ...size });
  }

  /** Gives the window the room that its content needs, and lifts it where that would hang below the screen. */
  fit(content: PillContent): void {
    const { x, y } = this.window.bounds();
    const size = sizeOf(content, this.isCollapsed);
    const from = this.liftedFrom ?? y;
    const top = content === "pill" ? from : wholeInView({ x, y: from, ...size }, this.areas()).y;
    this.liftedFrom = content === "tour" || top === from ? undefined : from;
    this.window.setBounds({ x, y: top, ...size });
  }

  /** Takes in where the page draws something. Only there are presses meant for the pill. */
  setPointerRects(rects: Bounds[]): void {
    this.pointerRects = rects;
    this.window.setShape?.(rects.map((rect) => ({ ...rect, radius: radiusOf(rect) })));
    if (this.window.isVisible()) this.followPointer();
    if (!this.drag && this.ensureReachable()) this.save();
  }

  followDrag({ phase, x, y }: OverlayDrag): void {
    if (this.window.isDestroyed()) return;
    this.interaction.note();
    switch (phase) {
      case "start": {
        const staleCursor = this.isCut ? this.panel.cursor() : undefined;
        this.drag = { grab: { x, y }, staleCursor, startedAt: Date.now() };
        this.followPointer();
        return;
      }
      case "move":
        // The page measures from where its window was. The window has moved since, so the pill would be thrown off.
        if (!this.panel.cursor()) this.dragTo({ x, y });
        return;
      case "end":
        // Looks once more: the cursor may have moved between the last look and the release.
        this.keepUp(this.panel.cursor());
        this.endDrag();
    }
  }

  resetPosition(): void {
    this.settleAt(this.defaultPosition(this.window.bounds().width));
    this.save();
  }

  save(): void {
    clearTimeout(this.saveTimer);
    if (this.window.isDestroyed()) return;
    const { x, y } = this.window.bounds();
    writeOverlayPosition(this.positionFile, { x, y: this.liftedFrom ?? y }, this.isCollapsed);
  }

  destroy(): void {
    this.stopWatchingDisplays();
    clearTimeout(this.saveTimer);
    clearTimeout(this.poll);
    this.drag = undefined;
    if (!this.window.isDestroyed()) this.window.destroy();
  }

  /** How far to the right its page draws. */
  private drawnTo(): number {
    return Math.max(BLEED, ...this.pointerRects.map(({ x, width }) => x + width));
  }

  private areas(): Bounds[] {
    return displayAreas(this.shell.displays());
  }

  private defaultPosition(width: number): Point {
    const [primary] = this.areas();
    return defaultOverlayPosition(primary ?? { x: 0, y: 0, width: 0, height: 0 }, width);
  }

  /**
   * Moves the window back into reach, and tells whether it had to. The clear part beside the pill does not count, as
   * nobody can take hold of it.
   */
  private ensureReachable(): boolean {
    if (this.window.isDestroyed()) return false;
    const areas = this.areas();
    const bounds = this.window.bounds();
    if (this.pointerRects.length > 0) bounds.width = Math.min(bounds.width, this.drawnTo() + BLEED);
    if (areas.length === 0 || isOverlayReachable(bounds, areas)) return false;
    const to = clampOverlayIntoView(bounds, areas);
    if (to.x === bounds.x && to.y === bounds.y) return false;
    this.settleAt(to);
    return true;
  }

  /** Moves the pill for good: neither a popover that closes nor a fold takes it back to an earlier place. */
  private settleAt({ x, y }: Point): void {
    this.foldsTo = this.liftedFrom = undefined;
    this.window.setPosition(x, y);
  }

  private saveSoon(): void {
    clearTimeout(this.saveTimer);
    this.saveTimer = setTimeout(() => {
      if (this.drag) return this.saveSoon();
      this.ensureReachable();
      this.save();
    }, SAVE_DELAY_MS);
    this.saveTimer.unref();
  }

  /** Whether the window is cut down to what its page draws. All other clicks then fall through by themselves. */
  private get isCut(): boolean {
    return this.window.setShape !== undefined && this.pointerRects.length > 0;
  }

  /** Asks the system's cursor, not the page, so that even the first press reaches the pill. */
  private followPointer(): void {
    if (this.window.isDestroyed()) return;
    const cursor = this.panel.cursor();
    if (this.drag && Date.now() - this.drag.startedAt > DRAG_MAX_MS) this.endDrag();
    if (this.drag) {
      this.interaction.note();
      this.keepUp(cursor);
    }
    const isOverPill = cursor !== undefined && this.pointerRects.some((rect) => holds(rect, cursor));
    this.panel.takePointer(this.drag !== undefined || this.isCut || isOverPill);
    clearTimeout(this.poll);
    const lookAgainMs = this.isCut && !this.drag ? UNHURRIED_POLL_MS : POINTER_POLL_MS;
    this.poll = setTimeout(() => this.followPointer(), lookAgainMs);
    this.poll.unref();
  }

  private keepUp(cursor: Point | undefined): void {
    const stale = this.drag?.staleCursor;
    if (!this.drag || !cursor || (cursor.x === stale?.x && cursor.y === stale.y)) return;
    this.drag.staleCursor = undefined;
    this.dragTo(cursor);
  }

  /** Moves the window until the grabbed point lies under the pointer. */
  private dragTo(pointer: Point): void {
    if (!this.drag) return;
    const { grab } = this.drag;
    const { x, y } = this.window.bounds();
    const to = { x: Math.round(x + pointer.x - grab.x), y: Math.round(y + pointer.y - grab.y) };
    if (to.x !== x || to.y !== y) this.settleAt(to);
  }

  private endDrag(): void {
    if (!this.drag) return;
    this.interaction.note();
    this.drag = undefined;
    this.ensureReachable();
    this.save();
  }
}

/** The pill's ends are round, its popovers have round corners. */
const radiusOf = ({ height }: Bounds): number => (height <= PILL_HEIGHT ? height / 2 : POPOVER_RADIUS);

const sizeOf = (content: PillContent, collapsed: boolean) =>
  collapsed ? { width: COLLAPSED_SIZE, height: COLLAPSED_SIZE } : { width: WIDTH, height: HEIGHTS[content] };
