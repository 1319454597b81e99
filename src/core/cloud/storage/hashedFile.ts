import { createHash, type Hash } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import { describeError } from "#core/common/index.ts";
import { throwIfAborted, UploadError } from "./uploadError.ts";

/** Hashing pauses after this much, so that uploads and the page's requests are not held up. */
const SLICE_BYTES = 512 * 1024;

/** A file on its way to storage, and the SHA-256 of exactly those of its bytes that storage has acknowledged. */
export class HashedFile {
  private hash = createHash("sha256");
  private hashedUpTo = 0;
  /** One is being sent while the other is filled. */
  private readonly buffers: Buffer[];
  private ahead: { start: number; chunk: Promise<Buffer> } | undefined;

  private constructor(
    private readonly handle: FileHandle,
    private readonly size: number,
    chunkSize: number,
    private readonly signal: AbortSignal,
  ) {
    this.buffers = [0, 1].map(() => Buffer.allocUnsafe(Math.min(chunkSize, size)));
  }

  static async open(path: string, size: number, chunkSize: number, signal: AbortSignal): Promise<HashedFile> {
    const handle = await open(path, "r").catch(failLocally("opened"));
    try {
      const actual = (await handle.stat().catch(failLocally("read"))).size;
      if (actual === size) return new HashedFile(handle, size, chunkSize, signal);
      throw new UploadError(
        "size_mismatch",
        `The clip file is ${actual} bytes but the upload session expects ${size}.`,
      );
    } catch (error) {
      await handle.close();
      throw error;
    }
  }

  /** `send` answers how much of the file storage holds. Meanwhile its chunk is hashed and the next one read. */
  async sendChunk(start: number, send: (chunk: Buffer) => Promise<number>): Promise<number> {
    const chunk = await this.chunkAt(start);
    const end = start + chunk.length;
    this.ahead = { start: end, chunk: this.read(end) };
    // A failure to read ahead is reported only when that chunk is needed.
    this.ahead.chunk.catch(() => {});
    const [held, hash] = await Promise.all([send(chunk), hashed(this.hash.copy(), chunk)]);
    if (held >= end) {
      this.hash = hash;
      this.hashedUpTo = end;
    } else if (held > start) await this.accept(chunk.subarray(0, held - start));
    await this.hashUpTo(held);
    return held;
  }

  /** Catches up with what storage holds; starts over when storage has lost bytes. */
  async hashUpTo(held: number): Promise<void> {
    if (held < this.hashedUpTo) {
      this.hash = createHash("sha256");
      this.hashedUpTo = 0;
    }
    while (this.hashedUpTo < held) {
      throwIfAborted(this.signal);
      await this.accept((await this.chunkAt(this.hashedUpTo)).subarray(0, held - this.hashedUpTo));
    }
  }

  digest(): string {
    return this.hash.digest("hex");
  }

  async close(): Promise<void> {
    await this.handle.close().catch(() => {});
  }

  private async accept(nextBytes: Buffer): Promise<void> {
    await hashed(this.hash, nextBytes);
    this.hashedUpTo += nextBytes.length;
  }

  private async chunkAt(start: number): Promise<Buffer> {
    const { ahead } = this;
    this.ahead = undefined;
    if (ahead?.start === start) return ahead.chunk;
    await ahead?.chunk.catch(() => {});
    return this.read(start);
  }

  /** Valid until the read after the next. Fails at the end of the file. */
  private async read(start: number): Promise<Buffer> {
    const chunk = this.buffers.reverse()[0]!.subarray(0, this.size - start);
    let filled = 0;
    do {
      const { bytesRead } = await this.handle
        .read(chunk, filled, chunk.length - filled, start + filled)
        .catch(failLocally("read"));
      if (bytesRead === 0)
        throw new UploadError("size_mismatch", "The clip file ended before the expected size.");
      filled += bytesRead;
    } while (filled < chunk.length);
    return chunk;
  }
}

async function hashed(hash: Hash, bytes: Buffer): Promise<Hash> {
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    await setImmediate();
    hash.update(bytes.subarray(start, start + SLICE_BYTES));
  }
  return hash;
}

/** The message reaches the page, so the file's path, which system errors end with, is left out. */
const failLocally =
  (verb: "opened" | "read") =>
  (cause: unknown): never => {
    const reason = describeError(cause).replace(/, \w+ '.*'$/s, "");
    throw new UploadError("local_io", `The clip file could not be ${verb}: ${reason}`, { cause });
  };
