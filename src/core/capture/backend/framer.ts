const MAX_LINE_BYTES = 32 * 1024 * 1024;

/** Cuts a stream of text into lines and holds back what no line feed has ended yet. */
export class JsonLineFramer {
  private held: string[] = [];
  private heldBytes = 0;

  constructor(private readonly maxLineLength = MAX_LINE_BYTES) {}

  reset(): void {
    this.held = [];
    this.heldBytes = 0;
  }

  /** The lines that this chunk finished; throws when what is left would be longer than any line may be. */
  push(chunk: string): string[] {
    const pieces = chunk.split("\n");
    const rest = pieces.pop()!;
    if (pieces.length > 0) {
      pieces[0] = this.held.join("") + pieces[0];
      this.reset();
    }
    if (rest !== "") {
      this.held.push(rest);
      this.heldBytes += Buffer.byteLength(rest);
    }
    if (this.heldBytes > this.maxLineLength) {
      this.reset();
      throw new Error(
        `The native helper sent more than ${this.maxLineLength} bytes without a newline; the protocol stream was reset.`,
      );
    }
    return pieces.map((line) => line.trim()).filter((line) => line !== "");
  }
}
