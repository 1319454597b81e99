import { XConnection } from "#desktop/x11/connection.ts";

const QUERY_POINTER = 38;
const QUERY_EXTENSION = 98;
const FAKE_INPUT = 2;
const KEY_PRESSED = 2;
const KEY_RELEASED = 3;
const PRESSED = 4;
const RELEASED = 5;
const MOVED = 6;
const LEFT_BUTTON = 1;

/** The one pointer of a display, moved and pressed as by a hand: a press reaches whatever lies beneath. */
export class RealPointer {
  private constructor(
    private readonly desktop: XConnection,
    private readonly testExtension: number,
  ) {}

  static async open(display: string): Promise<RealPointer> {
    const desktop = await XConnection.open(display, () => {});
    const name = Buffer.from("\x05\0\0\0XTEST");
    return new RealPointer(desktop, (await desktop.ask(QUERY_EXTENSION, 0, name)).readUInt8(9));
  }

  moveTo(x: number, y: number): void {
    this.fake(MOVED, 0, x, y);
  }
  press(button = LEFT_BUTTON): void {
    this.fake(PRESSED, button);
  }
  release(button = LEFT_BUTTON): void {
    this.fake(RELEASED, button);
  }

  /** A key of the display's keyboard, for the window that has the focus. */
  strike(keycode: number): void {
    this.fake(KEY_PRESSED, keycode);
    this.fake(KEY_RELEASED, keycode);
  }

  /** The window that a press would reach now; 0 is the desktop itself. */
  async windowBeneath(): Promise<number> {
    const root = Buffer.alloc(4);
    root.writeUInt32LE(this.desktop.root);
    return (await this.desktop.ask(QUERY_POINTER, 0, root)).readUInt32LE(12);
  }

  private fake(type: number, button: number, x = 0, y = 0): void {
    const event = Buffer.alloc(32);
    event.writeUInt8(type, 0);
    event.writeUInt8(button, 1);
    event.writeInt16LE(x, 20);
    event.writeInt16LE(y, 22);
    this.desktop.tell(this.testExtension, FAKE_INPUT, event);
  }
}
