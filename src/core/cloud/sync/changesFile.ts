import { randomUUID } from "node:crypto";
import { parseJson, readFileOrNull, removeFile, writeFileAt } from "#core/common/index.ts";

/** Smaller files are written whole. */
const SMALL_BYTES = 256 * 1024;

type Change = readonly [key: string, entry: unknown];

/**
 * Beside a file that has become too large to be written for each change: a line for each entry that has changed since.
 * The first line names the writing that they belong to. To any other they would not apply, as when a backup was
 * copied over the file.
 */
export class ChangesFile {
  /** The large file as it was last written here. */
  private whole: { name: string; bytes: number } | undefined;
  private bytes = 0;

  constructor(private readonly path: string) {}

  /** What has changed since the writing of this name, the last change of each entry last. */
  async read(name: string | undefined): Promise<Change[]> {
    const content = name ? await readFileOrNull(this.path) : undefined;
    const lines = content?.toString("utf8").split("\n").slice(0, -1) ?? [];
    const [first, ...changes] = lines.flatMap((line) => [parseJson(line)] as Change[]);
    return content && String(first) === name ? changes.filter((change) => change) : [];
  }

  static newName = (): string => randomUUID();

  /** The large file has been written under this name. */
  async begin(name: string, bytes: number): Promise<void> {
    await removeFile(this.path);
    this.whole = { name, bytes };
    this.bytes = 0;
  }

  /** Once the changes take a quarter of its room, the large file is to be written anew. */
  get hasRoom(): boolean {
    return this.whole !== undefined && this.whole.bytes > SMALL_BYTES && this.bytes < this.whole.bytes / 4;
  }

  /** The large file, which is so long now, holds everything. */
  isSpare(wholeBytes: number): boolean {
    return this.bytes === 0 && wholeBytes === (this.whole?.bytes ?? 0);
  }

  async add(changes: readonly Change[]): Promise<void> {
    const lines = [...(this.bytes === 0 ? [this.whole!.name] : []), ...changes];
    const text = Buffer.from(lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
    await writeFileAt(this.path, this.bytes, text);
    this.bytes += text.length;
  }
}
