import type { Bounds, Point, RoundedBounds } from "../shell.ts";
import { XConnection } from "./connection.ts";

const CHANGE_WINDOW_ATTRIBUTES = 2;
const MAP_WINDOW = 8;
const UNMAP_WINDOW = 10;
const CONFIGURE_WINDOW = 12;
const QUERY_TREE = 15;
const INTERN_ATOM = 16;
const CHANGE_PROPERTY = 18;
const GET_PROPERTY = 20;
const SEND_EVENT = 25;
const GRAB_KEY = 33;
const UNGRAB_KEY = 34;
const QUERY_POINTER = 38;
const SET_INPUT_FOCUS = 42;
const QUERY_EXTENSION = 98;
const GET_KEYBOARD_MAPPING = 101;

const KEY_PRESS_EVENT = 2;
const UNMAP_NOTIFY_EVENT = 18;
const MAP_NOTIFY_EVENT = 19;
const CLIENT_MESSAGE_EVENT = 33;
const SENT_EVENT = 0x80;

const ANY_TYPE = 0;
const ATOM_TYPE = 4;
const CARDINAL_TYPE = 6;
const WM_HINTS = 35;
const WM_NORMAL_HINTS = 40;
const WM_SIZE_HINTS = 41;
const WM_CLASS = 67;
const SHAPE_RECTANGLES = 1;
const SHAPE_MASK = 2;
const SHAPE_SELECT_INPUT = 6;
const SHAPE_BOUNDING = 0;
const SHAPE_INPUT = 2;
const TO_WINDOW_MANAGER = 0x18_0000;
const TREE_DEPTH = 4;
/** Caps Lock and Num Lock change nothing about a shortcut. */
const LOCKS = [0, 2, 16, 18];

const ATOMS = [
  "_NET_WM_NAME",
  "_NET_WM_STATE",
  "_NET_WM_STATE_ABOVE",
  "_NET_WM_STATE_SKIP_TASKBAR",
  "_NET_WM_STATE_SKIP_PAGER",
  "_NET_WM_USER_TIME",
  "_NET_WM_WINDOW_TYPE",
  "_NET_WM_WINDOW_TYPE_UTILITY",
  "_MOTIF_WM_HINTS",
  "WM_PROTOCOLS",
  "WM_DELETE_WINDOW",
] as const;
type AtomName = (typeof ATOMS)[number];

export type WindowState = "ABOVE" | "SKIP_TASKBAR" | "SKIP_PAGER";

function words(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) buffer.writeInt32LE(value | 0, index * 4);
  return buffer;
}

/**
 * What the application asks of the display itself, because Chromium offers no way to it: where the pointer is, and
 * windows without frames that float, stay out of the task bar, take no focus or let clicks through.
 */
export class XDesktop {
  private readonly atoms = new Map<AtomName, number>();
  private readonly keycodes = new Map<number, number>();
  private readonly shortcuts = new Map<number, () => void>();
  private connection!: XConnection;
  private shape?: number;
  private shapeEvent?: number;
  private readonly shapes = new Map<number, RoundedBounds[]>();
  /** Windows that are to stay off the screen, whatever Chromium does with them while it opens them. */
  private readonly hidden = new Set<number>();
  private pointer?: Point;
  private pointerAsked = false;

  private constructor(private readonly scale: () => number) {}

  /** The application measures in points, the display in pixels: `scale` of them to a point. */
  static async open(display: string, scale: () => number): Promise<XDesktop> {
    const desktop = new XDesktop(scale);
    desktop.connection = await XConnection.open(display, (event) => desktop.hear(event));
    await Promise.all([
      ...ATOMS.map((name) => desktop.learnAtom(name)),
      desktop.learnShape(),
      desktop.learnKeys(),
      desktop.askPointer(),
    ]);
    return desktop;
  }

  private async learnAtom(name: AtomName): Promise<void> {
    const head = Buffer.alloc(4);
    head.writeUInt16LE(name.length, 0);
    const reply = await this.connection.ask(INTERN_ATOM, 0, Buffer.concat([head, Buffer.from(name)]));
    this.atoms.set(name, reply.readUInt32LE(8));
  }

  private async learnShape(): Promise<void> {
    const head = Buffer.alloc(4);
    head.writeUInt16LE(5, 0);
    const reply = await this.connection.ask(QUERY_EXTENSION, 0, Buffer.concat([head, Buffer.from("SHAPE")]));
    if (!reply.readUInt8(8)) return;
    this.shape = reply.readUInt8(9);
    this.shapeEvent = reply.readUInt8(10);
  }

  private atom(name: AtomName): number {
    return this.atoms.get(name) ?? 0;
  }

  /** Where the pointer was when last asked; each call asks again for the next one. */
  cursorPosition(): Point | undefined {
    if (!this.pointerAsked) this.askPointer().catch(() => {});
    return this.pointer && { x: this.pointer.x / this.scale(), y: this.pointer.y / this.scale() };
  }

  private async askPointer(): Promise<void> {
    this.pointerAsked = true;
    try {
      const reply = await this.connection.ask(QUERY_POINTER, 0, words(this.connection.root));
      this.pointer = { x: reply.readInt16LE(16), y: reply.readInt16LE(18) };
    } finally {
      this.pointerAsked = false;
    }
  }

  /** The window whose title or class name holds this text. */
  async findWindow(
    text: string,
    within = this.connection.root,
    depth = TREE_DEPTH,
  ): Promise<number | undefined> {
    const tree = await this.connection.ask(QUERY_TREE, 0, words(within));
    const children = Array.from({ length: tree.readUInt16LE(16) }, (_, index) =>
      tree.readUInt32LE(32 + index * 4),
    );
    const found = await Promise.all(
      children.map(async (child) => {
        if ((await this.names(child).catch(() => [])).some((name) => name.includes(text))) return child;
        return depth > 1 ? this.findWindow(text, child, depth - 1).catch(() => undefined) : undefined;
      }),
    );
    return found.find((window) => window !== undefined);
  }

  private names(window: number): Promise<string[]> {
    return Promise.all(
      [this.atom("_NET_WM_NAME"), WM_CLASS].map(async (property) => {
        const reply = await this.connection.ask(GET_PROPERTY, 0, words(window, property, ANY_TYPE, 0, 256));
        return reply.toString("utf8", 32, 32 + reply.readUInt32LE(16));
      }),
    );
  }

  private setProperty(window: number, property: number, type: number, values: number[]): void {
    const body = Buffer.concat([words(window, property, type, 32, values.length), words(...values)]);
    this.connection.tell(CHANGE_PROPERTY, 0, body);
  }

  map(window: number): void {
    this.hidden.delete(window);
    this.connection.tell(MAP_WINDOW, 0, words(window));
  }

  /** Takes the window off the screen. The second message tells a window manager that it is withdrawn, not minimised. */
  unmap(window: number): void {
    const EVENT_MASK = 0x800;
    const STRUCTURE_NOTIFY = 0x2_0000;
    if (!this.hidden.has(window))
      this.connection.tell(CHANGE_WINDOW_ATTRIBUTES, 0, words(window, EVENT_MASK, STRUCTURE_NOTIFY));
    this.hidden.add(window);
    this.connection.tell(UNMAP_WINDOW, 0, words(window));
    const event = Buffer.alloc(32);
    event.writeUInt8(UNMAP_NOTIFY_EVENT, 0);
    event.writeUInt32LE(this.connection.root, 4);
    event.writeUInt32LE(window, 8);
    this.sendToManager(event);
  }

  raise(window: number): void {
    const STACK_MODE = 0x40;
    this.connection.tell(CONFIGURE_WINDOW, 0, words(window, STACK_MODE, 0));
  }

  /**
   * Also has a window's position mean that of its contents. Otherwise the window manager would put the frame there, and
   * the window would sink by the height of its title bar every time it is shown.
   */
  setMinimumSize(window: number, width: number, height: number): void {
    const [MINIMUM_SIZE, GRAVITY, STATIC] = [0x10, 0x200, 10];
    const hints = new Array<number>(18).fill(0);
    hints.splice(0, 1, MINIMUM_SIZE | GRAVITY);
    hints.splice(5, 2, width * this.scale(), height * this.scale());
    hints.splice(17, 1, STATIC);
    this.setProperty(window, WM_NORMAL_HINTS, WM_SIZE_HINTS, hints);
  }

  removeFrame(window: number): void {
    const DECORATIONS = 2;
    const hints = this.atom("_MOTIF_WM_HINTS");
    this.setProperty(window, hints, hints, [DECORATIONS, 0, 0, 0, 0]);
  }

  /** Sets the states in which a window that is not on the screen yet will be shown. */
  setStates(window: number, states: WindowState[]): void {
    const atoms = states.map((state) => this.atom(`_NET_WM_STATE_${state}`));
    this.setProperty(window, this.atom("_NET_WM_STATE"), ATOM_TYPE, atoms);
  }

  /** Changes one state of a window on the screen. */
  changeState(window: number, state: WindowState, on: boolean): void {
    const event = Buffer.alloc(32);
    event.writeUInt8(CLIENT_MESSAGE_EVENT, 0);
    event.writeUInt8(32, 1);
    event.writeUInt32LE(window, 4);
    event.writeUInt32LE(this.atom("_NET_WM_STATE"), 8);
    event.writeUInt32LE(on ? 1 : 0, 12);
    event.writeUInt32LE(this.atom(`_NET_WM_STATE_${state}`), 16);
    this.sendToManager(event);
  }

  private sendToManager(event: Buffer): void {
    const body = Buffer.concat([words(this.connection.root, TO_WINDOW_MANAGER), event]);
    this.connection.tell(SEND_EVENT, 0, body);
  }

  setFocusable(window: number, focusable: boolean): void {
    const INPUT_HINT = 1;
    this.setProperty(window, WM_HINTS, WM_HINTS, [INPUT_HINT, focusable ? 1 : 0, 0, 0, 0, 0, 0, 0, 0]);
    // Without WM_TAKE_FOCUS among its protocols, the window is never given the keyboard.
    if (!focusable)
      this.setProperty(window, this.atom("WM_PROTOCOLS"), ATOM_TYPE, [this.atom("WM_DELETE_WINDOW")]);
    this.setProperty(window, this.atom("_NET_WM_USER_TIME"), CARDINAL_TYPE, [0]);
  }

  /** Leaves the keyboard to whatever the pointer is over, as before the application took it. */
  dropFocus(): void {
    const POINTER_ROOT = 1;
    this.connection.tell(SET_INPUT_FOCUS, POINTER_ROOT, words(POINTER_ROOT, 0));
  }

  /** Lets every click fall through to what lies beneath. */
  setClickThrough(window: number, through: boolean): void {
    if (through) this.tellShape(SHAPE_RECTANGLES, SHAPE_INPUT, words(window, 0));
    else this.tellShape(SHAPE_MASK, SHAPE_INPUT, words(window, 0, 0));
  }

  /** Cuts the window down to these parts: beside them nothing of it is seen or takes clicks. */
  setShape(window: number, parts: RoundedBounds[]): void {
    if (this.shape !== undefined && !this.shapes.has(window))
      this.connection.tell(this.shape, SHAPE_SELECT_INPUT, words(window, 1));
    this.shapes.set(window, parts);
    const rows = parts.flatMap((part) => rowsOf(part, this.scale()));
    const rectangles = Buffer.alloc(rows.length * 8);
    for (const [index, { x, y, width, height }] of rows.entries()) {
      rectangles.writeInt16LE(x, index * 8);
      rectangles.writeInt16LE(y, index * 8 + 2);
      rectangles.writeUInt16LE(width, index * 8 + 4);
      rectangles.writeUInt16LE(height, index * 8 + 6);
    }
    this.tellShape(SHAPE_RECTANGLES, SHAPE_BOUNDING, Buffer.concat([words(window, 0), rectangles]));
  }

  /** Makes the window a whole rectangle again. */
  clearShape(window: number): void {
    const NO_MASK = 0;
    this.shapes.delete(window);
    this.tellShape(SHAPE_MASK, SHAPE_BOUNDING, words(window, 0, NO_MASK));
  }

  private tellShape(request: number, kind: number, body: Buffer): void {
    const SET = 0;
    if (this.shape === undefined) return;
    this.connection.tell(this.shape, request, Buffer.concat([Buffer.from([SET, kind, 0, 0]), body]));
  }

  /** False when the keyboard has no such key. */
  grabKey(keysym: number, pressed: () => void): boolean {
    const keycode = this.keycodes.get(keysym);
    if (!keycode) return false;
    const ASYNCHRONOUS = 1;
    for (const lock of LOCKS) {
      const body = Buffer.alloc(12);
      body.writeUInt32LE(this.connection.root, 0);
      body.writeUInt16LE(lock, 4);
      body.writeUInt8(keycode, 6);
      body.writeUInt8(ASYNCHRONOUS, 7);
      body.writeUInt8(ASYNCHRONOUS, 8);
      this.connection.tell(GRAB_KEY, 0, body);
    }
    this.shortcuts.set(keycode, pressed);
    return true;
  }

  releaseKey(keysym: number): void {
    const keycode = this.keycodes.get(keysym);
    if (!keycode || !this.shortcuts.delete(keycode)) return;
    for (const lock of LOCKS) this.connection.tell(UNGRAB_KEY, keycode, words(this.connection.root, lock));
  }

  private async learnKeys(): Promise<void> {
    const { first, last } = this.connection.keycodes;
    const count = last - first + 1;
    const reply = await this.connection.ask(GET_KEYBOARD_MAPPING, 0, Buffer.from([first, count, 0, 0]));
    const perKey = reply.readUInt8(1);
    for (let key = count - 1; key >= 0; key--)
      this.keycodes.set(reply.readUInt32LE(32 + key * perKey * 4), first + key);
  }

  /** Cuts a window down again, as Chromium makes its windows whole whenever it resizes them. */
  private keepShape(event: Buffer): void {
    const window = event.readUInt32LE(4);
    const parts = this.shapes.get(window);
    const isWhole = event.readUInt8(1) === SHAPE_BOUNDING && event.readUInt8(20) === 0;
    if (parts && isWhole) this.setShape(window, parts);
  }

  private hear(event: Buffer): void {
    const code = event.readUInt8(0) & ~SENT_EVENT;
    if (code === this.shapeEvent) this.keepShape(event);
    if (code === MAP_NOTIFY_EVENT && this.hidden.has(event.readUInt32LE(8)))
      this.unmap(event.readUInt32LE(8));
    if (code === KEY_PRESS_EVENT) this.shortcuts.get(event.readUInt8(1))?.();
  }
}

/** The plain rectangles that make up one with round corners. Where it curves, each is one row of pixels. */
function rowsOf({ radius, ...part }: RoundedBounds, scale: number): Bounds[] {
  const [left, top] = [Math.round(part.x * scale), Math.round(part.y * scale)];
  const [width, height] = [Math.round(part.width * scale), Math.round(part.height * scale)];
  const round = Math.floor(Math.min(radius * scale, width / 2, height / 2));
  const curve = Array.from({ length: round }, (_, row) => {
    const inset = Math.round(round - Math.sqrt(round ** 2 - (round - row - 0.5) ** 2));
    return { x: left + inset, width: width - 2 * inset, height: 1, row };
  });
  return [
    ...curve.map(({ row, ...line }) => ({ ...line, y: top + row })),
    { x: left, y: top + round, width, height: height - 2 * round },
    ...curve.map(({ row, ...line }) => ({ ...line, y: top + height - 1 - row })),
  ].filter((line) => line.height > 0);
}
