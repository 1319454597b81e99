/*
 * Speaks the X11 wire protocol over one socket: finds the session's cookie, greets the server,
 * reads its setup reply, then frames requests and sorts what comes back. `open` creates the
 * connection only after a complete setup reply, because the constructor reads the root window and
 * keycodes from it. `write` counts requests, and `read` uses that count to find the promise that
 * `ask` left waiting, while events go to `onEvent`. When the socket closes, `end` rejects whatever
 * still waits.
 */
import { readFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { homedir, hostname } from "node:os";
import { join } from "node:path";

const AUTHORITY_NAME = "MIT-MAGIC-COOKIE-1";
const ERROR = 0;
const REPLY = 1;
const GENERIC_EVENT = 35;

interface Address {
  host: string;
  display: string;
}

function parseDisplay(name: string): Address | undefined {
  // ":0" gives an empty host and display "0"; "box:10.0" gives "box" and "10", without the screen
  // number.
  const match = /^([^:]*):(\d+)(?:\.\d+)?$/.exec(name);
  return match ? { host: match[1] ?? "", display: match[2] ?? "0" } : undefined;
}

/** One client connection to the X server that shows the windows. Numbers travel in little-endian order. */
export class XConnection {
  readonly root: number;
  readonly keycodes: { first: number; last: number };
  private sequence = 0;
  private data: Buffer;
  private readonly waiting = new Map<number, { resolve(reply: Buffer): void; reject(error: Error): void }>();

  private constructor(
    private readonly socket: Socket,
    setup: Buffer,
    rest: Buffer,
    private readonly onEvent: (event: Buffer) => void,
  ) {
    const vendorLength = setup.readUInt16LE(24);
    const formats = setup.readUInt8(29);
    // The first screen, which begins with its root window, follows 40 fixed bytes, the padded
    // vendor name and 8 bytes per format. A 20-byte vendor and 7 formats put it at 40 + 20 + 56 =
    // 116.
    this.root = setup.readUInt32LE(40 + padded(vendorLength) + formats * 8);
    this.keycodes = { first: setup.readUInt8(34), last: setup.readUInt8(35) };
    this.data = rest;
    socket.on("data", (data: Buffer) => this.read(data));
    socket.on("close", () => this.end());
    // An idle connection alone does not keep the process running.
    socket.unref();
  }

  static async open(name: string, onEvent: (event: Buffer) => void): Promise<XConnection> {
    const address = parseDisplay(name);
    if (!address) throw new Error(`"${name}" names no display.`);
    const socket = address.host
      ? connect(6000 + Number(address.display), address.host)
      : connect(`/tmp/.X11-unix/X${address.display}`);
    return new Promise((resolve, reject) => {
      let data = Buffer.alloc(0);
      const receive = (part: Buffer) => {
        data = Buffer.concat([data, part]);
        if (data.length < 8) return;
        // The length field counts four-byte units after the first 8 bytes. Whatever lies beyond
        // belongs to the message stream and is passed on as `rest`.
        const length = 8 + data.readUInt16LE(6) * 4;
        if (data.length < length) return;
        socket.off("data", receive);
        if (data.readUInt8(0) === 1)
          resolve(new XConnection(socket, data.subarray(0, length), data.subarray(length), onEvent));
        else reject(new Error("The display refused the connection."));
      };
      socket.on("data", receive);
      // Stays attached after the promise has settled, so that a later socket error is not thrown
      // as unhandled.
      socket.on("error", reject);
      socket.on("connect", () => socket.write(greeting(address)));
    });
  }

  /** A request without an answer. `data` is the byte that some requests carry in their head. */
  tell(opcode: number, data: number, body: Buffer): void {
    this.write(opcode, data, body);
  }

  ask(opcode: number, data: number, body: Buffer): Promise<Buffer> {
    return new Promise((resolve, reject) => {
      this.waiting.set(this.write(opcode, data, body), { resolve, reject });
    });
  }

  private write(opcode: number, data: number, body: Buffer): number {
    // Requests are measured in four-byte units: a 5-byte body is padded to 8, and the 12 bytes in
    // all are written as 3.
    const request = Buffer.alloc(4 + padded(body.length));
    request.writeUInt8(opcode, 0);
    request.writeUInt8(data, 1);
    request.writeUInt16LE(request.length / 4, 2);
    body.copy(request, 4);
    if (this.socket.writable) this.socket.write(request);
    // Replies carry only the low 16 bits of the server's own count, so requests from `tell` must
    // be counted too. The first is 1, and 65535 is followed by 0.
    this.sequence = (this.sequence + 1) & 0xffff;
    return this.sequence;
  }

  private read(part: Buffer): void {
    this.data = Buffer.concat([this.data, part]);
    while (this.data.length >= 32) {
      const type = this.data.readUInt8(0);
      // Messages have 32 bytes; only these two kinds may add more, again in units of four, so a
      // field of 3 makes 44.
      const extra = type === REPLY || type === GENERIC_EVENT ? this.data.readUInt32LE(4) * 4 : 0;
      if (this.data.length < 32 + extra) return;
      const message = this.data.subarray(0, 32 + extra);
      this.data = this.data.subarray(32 + extra);
      if (type !== REPLY && type !== ERROR) {
        this.onEvent(message);
        continue;
      }
      const sequence = message.readUInt16LE(2);
      // An error caused by `tell` finds no entry here and is dropped.
      const request = this.waiting.get(sequence);
      this.waiting.delete(sequence);
      if (type === REPLY) request?.resolve(message);
      else request?.reject(new Error(`The display refused a request (error ${message.readUInt8(1)}).`));
    }
  }

  private end(): void {
    for (const { reject } of this.waiting.values()) reject(new Error("The display is gone."));
    this.waiting.clear();
  }
}

function padded(length: number): number {
  return (length + 3) & ~3;
}

function greeting(address: Address): Buffer {
  const cookie = authority(address);
  const name = Buffer.from(cookie ? AUTHORITY_NAME : "");
  const secret = cookie ?? Buffer.alloc(0);
  const head = Buffer.alloc(12 + padded(name.length) + padded(secret.length));
  // "l" announces little-endian numbers, which the rest of the connection relies on; 11 is the
  // protocol's major version.
  head.write("l", 0);
  head.writeUInt16LE(11, 2);
  head.writeUInt16LE(name.length, 6);
  head.writeUInt16LE(secret.length, 8);
  name.copy(head, 12);
  secret.copy(head, 12 + padded(name.length));
  return head;
}

/** The cookie that the user's session keeps for this display. */
function authority({ display }: Address): Buffer | undefined {
  let data: Buffer;
  try {
    data = readFileSync(process.env.XAUTHORITY || join(homedir(), ".Xauthority"));
  } catch {
    return undefined;
  }
  const LOCAL = 256;
  const ANY = 65_535;
  let offset = 0;
  // Lengths in this file are big-endian, unlike those on the socket. Each call moves `offset` on,
  // so the four calls below must keep the file's field order.
  const text = () => {
    const length = data.readUInt16BE(offset);
    offset += 2 + length;
    return data.subarray(offset - length, offset);
  };
  while (offset + 2 <= data.length) {
    const family = data.readUInt16BE(offset);
    offset += 2;
    const [host, number, name, cookie] = [text(), text(), text(), text()];
    const here = family === ANY || (family === LOCAL && String(host) === hostname());
    // An entry without a number fits every display.
    if (here && (!number.length || String(number) === display) && String(name) === AUTHORITY_NAME)
      return cookie;
  }
  return undefined;
}
