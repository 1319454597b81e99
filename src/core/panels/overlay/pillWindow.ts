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
  hasMoved?: boolean;
}

/** The pill's window: where it stands, how large it is, and when it takes the pointer. */
export class PillWindow {
  readonly interaction = new LastInteraction();
  private readonly panel: PanelWindow;
  private poll?: NodeJS.Timeout;
  private readonly stopWatchingDisplays: Unsubscribe;
  private pointerRects: Bounds[] = [];
  private isPointedAt = false;
  private drag?: PillDrag;
  isCollapsed: boolean;
  private content: PillContent = "pill";
  /** Where the trader has put the pill. A place that nobody chose is not kept. */
  private chosen?: Point;
  /** Where the pill belongs now. Its window stands elsewhere only while something of the pill would hang off the screen. */
  private home: Point;
  /** Where the small pill was before it unfolded, until the large one is dragged. */
  private foldsTo?: Point;

  constructor(
    private readonly shell: Shell,
    private readonly positionFile: string,
    options: Omit<PanelOptions, "bounds" | "movable" | "title">,
  ) {
    const { at, collapsed } = readOverlayPosition(positionFile);
    this.isCollapsed = collapsed;
    this.chosen = at;
    this.home = this.ownPlace() ?? this.defaultPosition();
    this.panel = new PanelWindow(shell, {
      ...options,
      title: "Velmora Status",
      bounds: { ...this.home, ...this.size },
      movable: true,
      hiddenInMissionControl: true,
    });
    this.stopWatchingDisplays = shell.onDisplaysChanged(() => {
      this.home = this.ownPlace() ?? this.home;
      this.place();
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
   * Makes the pill small, or large again, with the next `fit`. The large one has room for all that it may come to show, so
   * that its buttons stay where they are.
   */
  fold(collapsed: boolean): void {
    const { home } = this;
    this.isCollapsed = collapsed;
    const large = { ...home, ...sizeOf("pill", false) };
    this.home = collapsed ? (this.foldsTo ?? home) : wholeInView(large, this.areas());
    this.foldsTo = collapsed ? undefined : home;
    if (this.chosen === home) this.chosen = this.home;
  }

  /** Gives the window the room that its content needs. */
  fit(content: PillContent): void {
    this.content = content;
    this.place();
  }

  /** Takes in where the page draws something. Only there are presses meant for the pill. */
  setPointerRects(rects: Bounds[]): void {
    this.pointerRects = rects;
    this.window.setShape?.(rects.map((rect) => ({ ...rect, radius: radiusOf(rect) })));
    if (this.window.isVisible()) this.followPointer();
    // No button slides under the pointer: a pill that is pointed at moves once that is over.
    if (!this.drag && !this.isPointedAt) this.place();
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
    this.chosen = this.foldsTo = undefined;
    this.home = this.defaultPosition();
    this.place();
    this.save();
  }

  save(): void {
    writeOverlayPosition(this.positionFile, { at: this.chosen, collapsed: this.isCollapsed });
  }

  destroy(): void {
    this.stopWatchingDisplays();
    clearTimeout(this.poll);
    this.drag = undefined;
    if (!this.window.isDestroyed()) this.window.destroy();
  }

  private areas(): Bounds[] {
    return displayAreas(this.shell.displays());
  }

  private get size() {
    return sizeOf(this.content, this.isCollapsed);
  }

  private defaultPosition(): Point {
    const [primary] = this.areas();
    return defaultOverlayPosition(primary ?? { x: 0, y: 0, width: 0, height: 0 }, this.size.width);
  }

  /** Where the pill stands when nothing is in its way; none while the display on which the trader put it is away. */
  private ownPlace(): Point | undefined {
    const { chosen } = this;
    if (!chosen) return this.defaultPosition();
    return isOverlayReachable({ ...chosen, ...this.size }, this.areas()) ? chosen : undefined;
  }

  /** Puts the window where the pill belongs, or as near to that as all of the pill can be seen. */
  private place(): void {
    if (this.window.isDestroyed()) return;
    this.window.setBounds({ ...wholeInView(this.drawn, this.areas()), ...this.size });
  }

  /** What the page draws, and its shadow, where the pill belongs. The clear part of the window beside it may hang off. */
  private get drawn(): Bounds {
    const { width, height } = this.size;
    const drawnTo = Math.max(BLEED, ...this.pointerRects.map((rect) => rect.x + rect.width));
    return { ...this.home, width: Math.min(width, drawnTo + BLEED), height };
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
    const wasPointedAt = this.isPointedAt;
    this.isPointedAt = cursor !== undefined && this.pointerRects.some((rect) => holds(rect, cursor));
    this.panel.takePointer(this.drag !== undefined || this.isCut || this.isPointedAt);
    if (wasPointedAt && !this.isPointedAt && !this.drag) this.place();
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
    if (to.x === x && to.y === y) return;
    this.drag.hasMoved = true;
    this.home = to;
    this.foldsTo = undefined;
    this.window.setPosition(to.x, to.y);
  }

  private endDrag(): void {
    if (!this.drag) return;
    const { hasMoved } = this.drag;
    this.interaction.note();
    this.drag = undefined;
    if (!hasMoved) return;
    this.home = this.chosen = clampOverlayIntoView(this.drawn, this.areas());
    this.place();
    this.save();
  }
}

/** The pill's ends are round, its popovers have round corners. */
const radiusOf = ({ height }: Bounds): number => (height <= PILL_HEIGHT ? height / 2 : POPOVER_RADIUS);

const sizeOf = (content: PillContent, collapsed: boolean) =>
  collapsed ? { width: COLLAPSED_SIZE, height: COLLAPSED_SIZE } : { width: WIDTH, height: HEIGHTS[content] };
