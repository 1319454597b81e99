/*
 * Reads one JSON request per line from the input and writes one JSON object per line to the
 * output. Requests are not queued: each goes to the handler as it arrives, so a slow one does not
 * hold up the next, and responses may leave in another order. The id in a response ties it to its
 * request, while events carry none.
 */
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import type { HelperEventName, JsonObject, NativeRequest } from "#contract/helperProtocol.ts";

type Handler = (command: string, payload: JsonObject) => Promise<object>;

/** The helper's end of the line protocol. */
export class Connection {
  constructor(
    private readonly input: Readable,
    private readonly output: Writable,
  ) {
    // An error event without a listener would be thrown and end the process, as when the other end
    // of the pipe has gone.
    output.on("error", () => {});
  }

  /** Answers every request with what `handle` resolves to; ends at "shutdown", or when the core is gone. */
  serve(handle: Handler): Promise<void> {
    const lines = createInterface({ input: this.input, crlfDelay: Number.POSITIVE_INFINITY });
    return new Promise((resolve) => {
      lines.on("close", resolve).on("error", () => resolve());
      lines.on("line", (line) => {
        const request = readRequest(line);
        if (!request) this.event("protocol-error", { message: "A line was no request." });
        else if (request.command === "shutdown") resolve();
        else void this.answer(request, handle);
      });
    });
  }

  event(event: HelperEventName | "hello", result: object): void {
    this.writeLine(JSON.stringify({ type: "event", event, result }));
  }

  private writeLine(line: string): void {
    if (this.output.writable) this.output.write(`${line}\n`);
  }

  /** Resolves when the last line has left. */
  close(): Promise<void> {
    // The callback of an empty write runs only after the writes queued before it.
    return new Promise((resolve) => this.output.write("", () => resolve()));
  }

  private async answer({ id, command, payload }: NativeRequest, handle: Handler): Promise<void> {
    const outcome = await handle(command, payload).then(
      (result) => ({ ok: true, result }),
      (error: Error) => ({ ok: false, error: error.message }),
    );
    this.writeLine(JSON.stringify({ type: "response", id, ...outcome }));
  }
}

function readRequest(line: string): NativeRequest | undefined {
  try {
    // The line `null` parses, but taking it apart throws, so it too ends in the catch.
    const { id, command, payload } = JSON.parse(line);
    return typeof id === "string" && typeof command === "string"
      ? { id, command, payload: payload ?? {} }
      : undefined;
  } catch {
    return undefined;
  }
}
