import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import type { JsonObject, NativeRequest } from "#contract/helperProtocol.ts";

/** The helper's end of the line protocol. */
export class Connection {
  constructor(
    private readonly input: Readable,
    private readonly output: Writable,
  ) {
    output.on("error", () => {});
  }

  /** Answers every request with what `handle` resolves to; ends when the core closes its side. */
  async serve(handle: (command: string, payload: JsonObject) => Promise<JsonObject>): Promise<void> {
    this.input.on("error", () => this.input.destroy());
    const lines = createInterface({ input: this.input, crlfDelay: Number.POSITIVE_INFINITY });
    lines.on("line", (line) => void this.answer(line, handle));
    await new Promise<void>((resolve) => lines.on("close", resolve));
  }

  event(event: string, result: JsonObject): void {
    this.writeLine(JSON.stringify({ type: "event", event, result }));
  }

  writeLine(line: string): void {
    if (this.output.writable) this.output.write(`${line}\n`);
  }

  private async answer(
    line: string,
    handle: (command: string, payload: JsonObject) => Promise<JsonObject>,
  ): Promise<void> {
    let request: NativeRequest;
    try {
      request = JSON.parse(line) as NativeRequest;
    } catch {
      this.event("protocol-error", { message: "A request was not valid JSON." });
      return;
    }
    const { id, command, payload } = request;
    try {
      this.writeLine(
        JSON.stringify({ type: "response", id, ok: true, result: await handle(command, payload) }),
      );
    } catch (error) {
      this.writeLine(JSON.stringify({ type: "response", id, ok: false, error: (error as Error).message }));
    }
  }
}
