import { writeFile } from "node:fs/promises";
import { join } from "node:path";

/** Systems limit the length of a command line; a long graph goes through a file. */
const LONGEST_INLINE_GRAPH = 8_000;
export const GRAPH_FILE_OPTION = "-filter_complex_script";

/** Collects the inputs and nodes of one ffmpeg run and gives every stream a label of its own. */
export class FilterGraph {
  private readonly inputArguments: string[] = [];
  private readonly nodes: string[] = [];
  private inputs = 0;
  private labels = 0;

  constructor(
    readonly files: WorkFiles,
    /** Threads that decode each input; ffmpeg's own choice when absent. */
    private readonly decoderThreads?: number,
  ) {}

  /** Opens a file, with options such as a seek before it, and answers the number that its streams go by. */
  input(path: string, options: readonly string[] = []): number {
    const threads = this.decoderThreads ? ["-threads", String(this.decoderThreads)] : [];
    this.inputArguments.push(...threads, ...options, "-i", path);
    return this.inputs++;
  }

  /** Sends the sources through a chain of filters; the answer names the result. */
  chain(sources: readonly string[], filters: readonly string[]): string {
    return this.split(sources, filters, 1)[0]!;
  }

  /** Copies a stream for several readers. */
  copies(source: string, count: number, filter: "split" | "asplit" = "split"): string[] {
    return count === 1 ? [source] : this.split([source], [`${filter}=${count}`], count);
  }

  private split(sources: readonly string[], filters: readonly string[], outputs: number): string[] {
    const results = Array.from({ length: outputs }, () => `s${this.labels++}`);
    const [from, to] = [sources, results].map((labels) => labels.map((label) => `[${label}]`).join(""));
    this.nodes.push(`${from}${filters.join(",") || "null"}${to}`);
    return results;
  }

  /** The arguments before those of the output. Completes once every file that the graph reads is written. */
  async arguments(): Promise<string[]> {
    const text = this.nodes.join(";");
    const graph =
      text.length > LONGEST_INLINE_GRAPH
        ? [GRAPH_FILE_OPTION, this.files.addNumbered("graph", ".txt", text)]
        : ["-filter_complex", text];
    await this.files.ready();
    return ["-copyts", ...this.inputArguments, ...graph];
  }
}

type FileContent = Uint8Array | string;

/** Files that ffmpeg reads beside the footage, such as masks. They have to be written before it starts. */
export class WorkFiles {
  private readonly written = new Map<string, Promise<void>>();

  constructor(private readonly folder: string) {}

  pathOf(name: string): string {
    return join(this.folder, name);
  }

  /** The path of the named file; its content is made only once. */
  add(name: string, content: () => FileContent | Promise<FileContent>): string {
    const path = this.pathOf(name);
    if (!this.written.has(path)) {
      const writing = Promise.resolve(content()).then((whole) => writeFile(path, whole));
      writing.catch(() => {});
      this.written.set(path, writing);
    }
    return path;
  }

  /** The path of a new file with this content. */
  addNumbered(name: string, extension: string, content: FileContent | Promise<FileContent>): string {
    return this.add(`${name}-${this.written.size}${extension}`, () => content);
  }

  /** Completes when every file added so far is written. */
  async ready(): Promise<void> {
    await Promise.all(this.written.values());
  }
}
