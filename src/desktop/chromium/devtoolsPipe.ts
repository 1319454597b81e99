/*
 * Exchanges JSON messages with Chromium, each ended by a zero byte. `send` numbers a request and
 * parks its promise in `waiting`; `read` cuts the input into messages, and `dispatch` settles the
 * promise whose number comes back or hands a message without a number to `onEvent`. Once a stream
 * fails or the input closes, `close` rejects what still waits, and `send` refuses further
 * requests.
 */
import type { Readable, Writable } from "node:stream";

export interface DevtoolsEvent {
  method: string;
  params: Record<string, unknown>;
  sessionId?: string;
}

interface Waiting {
  method: string;
  sessionId?: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Chromium's debugging protocol over two inherited pipes: no port is open, nobody else can connect. */
export class DevtoolsPipe {
  private lastId = 0;
  private readonly waiting = new Map<number, Waiting>();
  private readonly partial: Buffer[] = [];
  private closed = false;

  constructor(
    private readonly output: Writable,
    input: Readable,
    private readonly onEvent: (event: DevtoolsEvent) => void,
  ) {
    input.on("data", (data: Buffer) => this.read(data));
    input.on("error", () => this.close());
    input.on("close", () => this.close());
    output.on("error", () => this.close());
  }

  send<T = unknown>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    if (this.closed) return Promise.reject(new Error(`${method}: Chromium has ended.`));
    const id = ++this.lastId;
    return new Promise<T>((resolve, reject) => {
      this.waiting.set(id, { method, sessionId, resolve: (result) => resolve(result as T), reject });
      // JSON escapes a zero character inside a string, so the raw one at the end can only mean the
      // end of the message.
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  close(): void {
    this.closed = true;
    for (const { method, reject } of this.waiting.values())
      reject(new Error(`${method}: Chromium has ended.`));
    this.waiting.clear();
  }

  /** Chromium never answers what a closed page was still asked. */
  private giveUp(closedSession: unknown): void {
    for (const [id, { method, sessionId, reject }] of this.waiting) {
      if (sessionId !== closedSession) continue;
      this.waiting.delete(id);
      reject(new Error(`${method}: The window was closed.`));
    }
  }

  private read(data: Buffer): void {
    let start = 0;
    // A chunk may hold several messages or part of one. Of `{"a":1}\0{"b"`, the first 7 bytes are
    // dispatched, `start` becomes 8 and the last 4 bytes wait in `partial`. Joining bytes before
    // decoding keeps a character whole that two chunks share.
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      this.partial.push(data.subarray(start, end));
      this.dispatch(Buffer.concat(this.partial).toString("utf8"));
      this.partial.length = 0;
      start = end + 1;
    }
    if (start < data.length) this.partial.push(data.subarray(start));
  }

  private dispatch(text: string): void {
    const message = JSON.parse(text) as DevtoolsEvent & {
      id?: number;
      result?: unknown;
      error?: { message: string };
    };
    if (message.id === undefined) {
      this.onEvent(message);
      if (message.method === "Target.detachedFromTarget") this.giveUp(message.params.sessionId);
      return;
    }
    // An answer to a request that was already given up finds no entry and is dropped.
    const waiting = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
    else waiting?.resolve(message.result);
  }
}
