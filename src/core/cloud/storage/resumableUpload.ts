import { createHash } from "node:crypto";
import { type FileHandle, open } from "node:fs/promises";
import {
  type Clock,
  describeError,
  isNodeError,
  isoNow,
  type Logger,
  type Sleep,
  silentLogger,
  systemClock,
  systemSleep,
} from "#core/common/index.ts";
import { putToStorage, type StorageAnswer, type StoragePut } from "./putToStorage.ts";
import { throwIfAborted, UploadError, uploadPaused } from "./uploadError.ts";

const RESUMABLE_CHUNK_UNIT = 256 * 1024;
const DEFAULT_CHUNK_SIZE = 8 * 1024 * 1024;
const MAX_ATTEMPTS = 5;
/** A name that does not resolve will not do so a second later. */
const MAX_ATTEMPTS_UNRESOLVED = 2;
const BASE_DELAY_MS = 500;
/** Chunk answers that take the upload no further than it has been, before storage counts as stuck. */
const MAX_ANSWERS_WITHOUT_PROGRESS = 5;

export interface ResumableUploadOptions {
  sessionUri: string;
  filePath: string;
  /** The byte count the session was opened for. */
  size: number;
  contentType: string;
  chunkSize?: number | null | undefined;
  put?: StoragePut | undefined;
  sleep?: Sleep | undefined;
  logger?: Logger | undefined;
  clock?: Clock | undefined;
}

export interface UploadProgress {
  bytesSent: number;
  bytesTotal: number;
}

/** Sends one file to one upload session, from wherever storage stopped. */
export class ResumableUpload {
  private readonly chunkSize: number;

  constructor(private readonly options: ResumableUploadOptions) {
    this.chunkSize = normalizeChunkSize(options.chunkSize);
  }

  /** The checksum is that of the file as it was read while it was sent. */
  async run(
    signal: AbortSignal,
    onProgress?: (progress: UploadProgress) => void,
  ): Promise<{ checksumSha256: string; bytes: number }> {
    const { filePath, size } = this.options;
    const handle = await open(filePath, "r").catch(failLocally("opened"));
    try {
      const actual = (await handle.stat().catch(failLocally("read"))).size;
      if (actual !== size)
        throw new UploadError(
          "size_mismatch",
          `The clip file is ${actual} bytes but the upload session expects ${size}.`,
        );
      const file = new HashedFile(handle, Math.min(this.chunkSize, size), signal);
      await this.sendRest(file, signal, (bytesSent) => onProgress?.({ bytesSent, bytesTotal: size }));
      return { checksumSha256: file.digest(), bytes: size };
    } finally {
      await handle.close().catch(() => {});
    }
  }

  private async sendRest(file: HashedFile, signal: AbortSignal, report: (offset: number) => void) {
    const { size } = this.options;
    let offset = Math.min(size, await this.queryOffset(signal));
    let furthest = offset;
    let setbacks = 0;
    await file.hashUpTo(offset);
    report(offset);
    while (offset < size) {
      throwIfAborted(signal);
      const end = Math.min(size, offset + this.chunkSize);
      const chunk = await file.read(offset, end);
      const next = await this.putChunk(chunk, offset, signal);
      setbacks = next > furthest ? 0 : setbacks + Number(next <= offset);
      if (setbacks >= MAX_ANSWERS_WITHOUT_PROGRESS)
        throw new UploadError("transient", "Storage keeps none of the bytes it is sent.", { status: 308 });
      if (next > offset) file.accept(chunk.subarray(0, next - offset));
      await file.hashUpTo(next);
      offset = next;
      furthest = Math.max(furthest, next);
      report(offset);
    }
  }

  private async queryOffset(signal: AbortSignal): Promise<number> {
    const headers = { "Content-Range": `bytes */${this.options.size}`, "Content-Length": "0" };
    return this.offsetAfter(await this.send(headers, undefined, signal), "status query");
  }

  private async putChunk(chunk: Buffer, start: number, signal: AbortSignal): Promise<number> {
    const end = start + chunk.length;
    const headers = {
      "Content-Range": `bytes ${start}-${end - 1}/${this.options.size}`,
      "Content-Length": String(chunk.length),
      "Content-Type": this.options.contentType,
    };
    const answer = await this.send(headers, chunk, signal);
    const next = this.offsetAfter(answer, `chunk ${start}-${end - 1}`);
    if (answer.status === 308 && next > end)
      throw new UploadError("rejected", "Storage acknowledged more bytes than were sent.");
    return next;
  }

  private offsetAfter({ status, range }: StorageAnswer, label: string): number {
    if (status === 200 || status === 201) return this.options.size;
    if (status === 308) return nextOffsetFromRange(range);
    throw classify(status, label);
  }

  /** One request, repeated while its failure is a passing one. */
  private async send(
    headers: Record<string, string> & { "Content-Range": string },
    body: Buffer | undefined,
    signal: AbortSignal,
  ): Promise<StorageAnswer> {
    const { put = putToStorage, sleep = systemSleep, logger = silentLogger, clock } = this.options;
    const range = headers["Content-Range"];
    let attempts = MAX_ATTEMPTS;
    for (let attempt = 1; ; attempt++) {
      throwIfAborted(signal);
      let failure: UploadError;
      let facts: { status: number } | { reason: string };
      try {
        const answer = await put(this.options.sessionUri, { headers, body, signal });
        if (!isPassing(answer.status)) return answer;
        facts = { status: answer.status };
        failure = classify(answer.status, range);
      } catch (error) {
        if (signal.aborted) throw uploadPaused(error);
        const cause = (error instanceof Error && error.cause) || error;
        if (isNodeError(cause, "ENOTFOUND") || isNodeError(cause, "EAI_AGAIN"))
          attempts = MAX_ATTEMPTS_UNRESOLVED;
        facts = { reason: describeError(cause) };
        failure = new UploadError("transient", `Storage could not be reached: ${facts.reason}`, { cause });
      }
      logger.info("upload_chunk_retry", { attempt, range, ...facts, at: isoNow(clock ?? systemClock) });
      if (attempt >= attempts) throw failure;
      await sleep(BASE_DELAY_MS * 2 ** (attempt - 1), signal).catch((error) => {
        throw uploadPaused(error);
      });
    }
  }
}

/** Reads a file through one buffer, and keeps the SHA-256 of the bytes that storage has acknowledged. */
class HashedFile {
  private readonly buffer: Buffer;
  private hash = createHash("sha256");
  private hashedUpTo = 0;

  constructor(
    private readonly handle: FileHandle,
    bufferBytes: number,
    private readonly signal: AbortSignal,
  ) {
    this.buffer = Buffer.allocUnsafe(bufferBytes);
  }

  /** Valid until the next read. */
  async read(start: number, end: number): Promise<Buffer> {
    const length = end - start;
    for (let filled = 0; filled < length; ) {
      const { bytesRead } = await this.handle
        .read(this.buffer, filled, length - filled, start + filled)
        .catch(failLocally("read"));
      if (bytesRead === 0)
        throw new UploadError("size_mismatch", "The clip file ended before the expected size.");
      filled += bytesRead;
    }
    return this.buffer.subarray(0, length);
  }

  accept(nextBytes: Buffer): void {
    this.hash.update(nextBytes);
    this.hashedUpTo += nextBytes.length;
  }

  /** Catches up with what storage holds; starts over when storage has lost bytes. */
  async hashUpTo(offset: number): Promise<void> {
    if (offset < this.hashedUpTo) {
      this.hash = createHash("sha256");
      this.hashedUpTo = 0;
    }
    while (this.hashedUpTo < offset) {
      throwIfAborted(this.signal);
      this.accept(await this.read(this.hashedUpTo, Math.min(offset, this.hashedUpTo + this.buffer.length)));
    }
  }

  digest(): string {
    return this.hash.digest("hex");
  }
}

export function normalizeChunkSize(requested?: number | null): number {
  const units = Math.floor((requested ?? DEFAULT_CHUNK_SIZE) / RESUMABLE_CHUNK_UNIT);
  return Math.max(1, units) * RESUMABLE_CHUNK_UNIT;
}

function nextOffsetFromRange(range: string | undefined): number {
  const last = /bytes=\d+-(\d+)/.exec(range ?? "")?.[1];
  return last === undefined ? 0 : Number(last) + 1;
}

const isPassing = (status: number) => status >= 500 || status === 429 || status === 408;

function classify(status: number, label: string): UploadError {
  if (status === 404 || status === 410)
    return new UploadError("session_expired", `The upload session is no longer valid (${label}).`, {
      status,
    });
  if (isPassing(status))
    return new UploadError("transient", `Storage answered ${status} (${label}).`, { status });
  return new UploadError("rejected", `Storage refused the upload with ${status} (${label}).`, { status });
}

/** The message reaches the page, so the file's path, which system errors end with, is left out. */
const failLocally =
  (verb: "opened" | "read") =>
  (cause: unknown): never => {
    const reason = describeError(cause).replace(/, \w+ '.*'$/s, "");
    throw new UploadError("local_io", `The clip file could not be ${verb}: ${reason}`, { cause });
  };
