import { copyFile, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import {
  describeError,
  exists,
  fileStamp,
  isNodeError,
  type Logger,
  moveFile,
  readFileOrNull,
  SerialQueue,
  writeFileAtomic,
} from "../../common/index.ts";

export interface StoreFileOptions {
  writeAttempts?: number;
  retryDelayMilliseconds?: number;
  logger?: Logger;
}

/** How the store's own sentences speak of the file. */
interface Wording {
  /** Such as "state file". */
  file: string;
  /** Such as "clips". */
  content: string;
  /** One entry of the file, such as "clip record". */
  entry: string;
}

export interface FailedReading {
  type: "failed";
  error: string;
  quarantinePath?: string;
}
export type StoreReading<Content = unknown> =
  { type: "missing" } | { type: "read"; value: Content } | FailedReading;

/** With the pauses between them, five seconds: a virus scanner or a backup may hold the file at the start. */
const READ_ATTEMPTS = 42;
/** A temporary file is named as the store's file, followed by the process's id, the attempt and "tmp". */
const TEMPORARY_ENDING = /^\.\d+\.\d+\.tmp$/;

/**
 * The file of a store that lives in memory. Writes never overlap, and none replaces a file that could neither be read
 * nor moved aside.
 */
export class StoreFile {
  /** The file could not be opened, but may be intact. */
  isUnread = false;
  private readonly lane = new SerialQueue();
  private waitingWrite: Promise<void> | undefined;
  private readonly attempts: number;
  private readonly retryDelay: number;
  private temporaryFiles = 0;
  /** The next write would replace a file that could not be read. */
  private originalAtRisk = false;
  private losesContent = false;

  constructor(
    readonly path: string,
    private readonly wording: Wording,
    private readonly logger: Logger,
    options: StoreFileOptions,
  ) {
    this.attempts = Math.max(1, options.writeAttempts ?? 3);
    this.retryDelay = Math.max(0, options.retryDelayMilliseconds ?? 120);
  }

  async readBytes(): Promise<StoreReading<Buffer>> {
    let bytes: Buffer | null;
    try {
      bytes = await this.onceReadable(() => readFileOrNull(this.path));
    } catch (error) {
      this.originalAtRisk = this.isUnread = true;
      const message = `Velmora could not read ${this.path}: ${describeError(error)}`;
      this.report(message);
      return { type: "failed", error: message };
    }
    if (!bytes) return { type: "missing" };
    await this.removeKilledWrites();
    return { type: "read", value: bytes };
  }

  /** Tries to read for a while. */
  onceReadable<T>(read: () => Promise<T>): Promise<T> {
    return this.withRetries(READ_ATTEMPTS, read);
  }

  async readJson(): Promise<StoreReading> {
    const reading = await this.readBytes();
    if (reading.type !== "read") return reading;
    try {
      // The decoder drops the byte-order mark that some editors put in front.
      return { type: "read", value: JSON.parse(new TextDecoder().decode(reading.value)) };
    } catch (error) {
      return this.quarantine(`${this.path} is not valid JSON: ${describeError(error)}`);
    }
  }

  /** Moves the damaged file aside, never deleting it. */
  async quarantine(fault: string): Promise<FailedReading> {
    this.originalAtRisk = true;
    const quarantinePath = await this.moveAside();
    const error = quarantinePath
      ? `${fault} The file was preserved at ${quarantinePath}; no ${this.wording.content} were deleted.`
      : `${fault} The file could not be moved aside, so nothing was written over it.`;
    this.report(error);
    return { type: "failed", error, quarantinePath };
  }

  /** Has the next write, which drops a part of the file, keep a copy of it first. */
  keepOriginal(): void {
    this.losesContent = true;
  }

  /**
   * Copies unreadable entries, as they were stored, into a file of their own, since the next write drops them from the
   * store's file. Answers no path when that failed: then the store must go on writing them.
   */
  async preserveRejected(entries: readonly unknown[]): Promise<{ error: string; path?: string }> {
    const path = `${this.path}.rejected-${fileStamp()}.json`;
    const { entry } = this.wording;
    try {
      await writeFileAtomic(path, `${JSON.stringify(entries, null, 2)}\n`);
    } catch (failure) {
      const error = `Velmora could not preserve unreadable ${entry}s: ${describeError(failure)}`;
      this.report(error);
      return { error };
    }
    const error = `Velmora could not read ${entries.length} stored ${entry}(s); they were preserved at ${path}.`;
    this.report(error);
    return { error, path };
  }

  /** Replaces the whole file, in one step, by what `serialise` gives when its turn comes. */
  write(serialise: () => string): Promise<void> {
    return this.save(async () => {
      this.temporaryFiles += 1;
      const temporary = `${this.path}.${process.pid}.${this.temporaryFiles}.tmp`;
      await writeFileAtomic(this.path, serialise(), undefined, temporary);
    });
  }

  /**
   * Queues `work`, which saves all that has changed when its turn comes. So one that has not begun yet answers everyone
   * who asks for one meanwhile.
   */
  save(work: () => Promise<void>): Promise<void> {
    this.waitingWrite ??= this.lane.run(async () => {
      this.waitingWrite = undefined;
      try {
        await this.secureOriginal();
        await this.withRetries(this.attempts, work);
      } catch (error) {
        const message = `Velmora could not write ${this.path}: ${describeError(error)}`;
        this.report(message);
        throw new Error(message, { cause: error });
      }
    });
    return this.waitingWrite;
  }

  /** Every write queued so far has ended, well or not. */
  settled(): Promise<void> {
    return this.lane.run(async () => {});
  }

  /** `message` is a whole sentence. */
  report(message: string): void {
    this.logger.error(message);
  }

  private async secureOriginal(): Promise<void> {
    if (this.losesContent && (await exists(this.path))) {
      const kept = `${this.path}.original-${fileStamp()}.json`;
      await copyFile(this.path, kept);
      this.losesContent = false;
      this.report(`${this.path} held something that cannot be read. It was preserved at ${kept}.`);
    }
    if (!this.originalAtRisk) return;
    if (this.isUnread && (await readFileOrNull(this.path).catch(() => null)))
      throw new Error(
        `it can be read again and stays as it is. Restart Velmora to get your ${this.wording.content} back.`,
      );
    const aside = await this.moveAside();
    if (!aside)
      throw new Error("the file there could be neither read nor moved aside, so nothing was written over it");
    this.report(`Velmora could not read ${this.path}. The file was preserved at ${aside}.`);
  }

  private async moveAside(): Promise<string | undefined> {
    const aside = `${this.path}.corrupt-${fileStamp()}.json`;
    try {
      await moveFile(this.path, aside);
    } catch (error) {
      if (!isNodeError(error, "ENOENT")) {
        const { file } = this.wording;
        this.report(`Velmora could not preserve the damaged ${file}: ${describeError(error)}`);
        return undefined;
      }
    }
    this.originalAtRisk = this.isUnread = false;
    return aside;
  }

  /** A process that is killed while it writes leaves a file as large as this one. */
  private async removeKilledWrites(): Promise<void> {
    const [folder, name] = [dirname(this.path), basename(this.path)];
    const names = await readdir(folder).catch(() => []);
    const killed = names.filter(
      (other) => other.startsWith(name) && TEMPORARY_ENDING.test(other.slice(name.length)),
    );
    await Promise.allSettled(killed.map((other) => rm(join(folder, other))));
  }

  private async withRetries<T>(attempts: number, action: () => Promise<T>): Promise<T> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await action();
      } catch (error) {
        if (attempt >= attempts) throw error;
        if (this.retryDelay > 0) await pause(this.retryDelay);
      }
    }
  }
}
