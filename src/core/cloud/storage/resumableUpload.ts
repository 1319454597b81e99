/*
 * Asks storage how much of a file it already holds, then sends the rest chunk by chunk. The offset
 * in each answer decides where the next chunk starts, so the upload can go backwards as well as
 * forwards. Status queries and chunks share one request path, which repeats passing failures,
 * while other refusals end the run as an UploadError. The open file keeps its checksum in step
 * with the acknowledged offset, so the digest is taken only after the loop has reached the full
 * size.
 */
import { verdictOf } from "#core/account/index.ts";
import {
  type Clock,
  describeError,
  exponentialBackoff,
  isNodeError,
  isoNow,
  type Logger,
  repeat,
  type Sleep,
  silentLogger,
  systemClock,
} from "#core/common/index.ts";
import { HashedFile } from "./hashedFile.ts";
import { putToStorage, type StorageAnswer, type StoragePut } from "./putToStorage.ts";
import { refusal, throwIfAborted, UploadError, uploadPaused } from "./uploadError.ts";

const RESUMABLE_CHUNK_UNIT = 256 * 1024;
const DEFAULT_CHUNK_SIZE = 8 * 1024 * 1024;
/**
 * Counts the first try too, so at most four pauses lie between them.
 */
const MAX_ATTEMPTS = 5;
const MAX_ATTEMPTS_UNRESOLVED = 2;
const pauseMs = exponentialBackoff(500, 30_000);
/** Chunk answers that take the upload no further than it has been, before storage counts as stuck. */
const MAX_ANSWERS_WITHOUT_PROGRESS = 5;

export interface ResumableUploadOptions {
  sessionUri: string;
  filePath: string;
  /** The byte count the session was opened for. */
  size: number;
  contentType: string;
  /**
   * Rounded down to a multiple of 256 KiB, but never below one; null or undefined means 8 MiB.
   */
  chunkSize?: number | null | undefined;
  put?: StoragePut | undefined;
  sleep?: Sleep | undefined;
  logger?: Logger | undefined;
  clock?: Clock | undefined;
}

export interface UploadProgress {
  /**
   * What storage holds, including bytes from an earlier run. It can be lower than in the report
   * before, once storage has lost bytes.
   */
  bytesSent: number;
  bytesTotal: number;
}

/** Sends one file to one upload session, from wherever storage stopped. */
export class ResumableUpload {
  constructor(private readonly options: ResumableUploadOptions) {}

  /** The checksum is that of the file as it was read while it was sent. */
  async run(
    signal: AbortSignal,
    onProgress?: (progress: UploadProgress) => void,
  ): Promise<{ checksumSha256: string; bytes: number }> {
    const { filePath, size, chunkSize } = this.options;
    const file = await HashedFile.open(filePath, size, normalizeChunkSize(chunkSize), signal);
    try {
      await this.sendRest(file, signal, (bytesSent) => onProgress?.({ bytesSent, bytesTotal: size }));
      return { checksumSha256: file.digest(), bytes: size };
    } finally {
      await file.close();
    }
  }

  private async sendRest(file: HashedFile, signal: AbortSignal, report: (offset: number) => void) {
    const { size } = this.options;
    let offset = await this.queryOffset(signal);
    let furthest = offset;
    let setbacks = 0;
    // Bytes sent in an earlier run are read from disk again, because the checksum must cover them
    // too.
    await file.hashUpTo(offset);
    report(offset);
    while (offset < size) {
      throwIfAborted(signal);
      const start = offset;
      const next = await file.sendChunk(start, (chunk) => this.putChunk(chunk, start, signal));
      // Only an offset beyond the furthest one clears the count. Going from 262144 to 0 adds one,
      // and returning to 262144 adds nothing but clears nothing either; otherwise storage that
      // takes and loses the same chunk would keep the loop running.
      setbacks = next > furthest ? 0 : setbacks + Number(next <= offset);
      if (setbacks >= MAX_ANSWERS_WITHOUT_PROGRESS)
        throw new UploadError("session_expired", "Storage keeps none of the bytes it is sent.", {
          status: 308,
        });
      offset = next;
      furthest = Math.max(furthest, next);
      if (next >= start) report(next);
    }
  }

  private async queryOffset(signal: AbortSignal): Promise<number> {
    // The asterisk in place of a range, with no body, asks for the state of the session without
    // sending any of the file.
    const headers = { "Content-Range": `bytes */${this.options.size}`, "Content-Length": "0" };
    return this.offsetAfter(await this.send(headers, undefined, signal), "status query");
  }

  private async putChunk(chunk: Buffer, start: number, signal: AbortSignal): Promise<number> {
    // One past the last byte, while the header names the last byte itself: a first chunk of 262144
    // bytes goes as 0-262143.
    const end = start + chunk.length;
    const headers = {
      "Content-Range": `bytes ${start}-${end - 1}/${this.options.size}`,
      "Content-Length": String(chunk.length),
      "Content-Type": this.options.contentType,
    };
    const answer = await this.send(headers, chunk, signal);
    const next = this.offsetAfter(answer, `chunk ${start}-${end - 1}`);
    // Taking such an offset would skip bytes that were never sent. A 200 or 201 is exempt, since
    // it yields the full size even when this chunk ends earlier.
    if (answer.status === 308 && next > end) throw refusal("Storage acknowledged more bytes than were sent.");
    return next;
  }

  private offsetAfter(answer: StorageAnswer, label: string): number {
    if (answer.status === 200 || answer.status === 201) return this.options.size;
    if (answer.status === 308) return nextOffsetFromRange(answer.range);
    throw classify(answer, label);
  }

  /** One request, repeated while its failure is a passing one. */
  private async send(
    headers: Record<string, string> & { "Content-Range": string },
    body: Buffer | undefined,
    signal: AbortSignal,
  ): Promise<StorageAnswer> {
    const { put = putToStorage, sleep, logger = silentLogger, clock = systemClock } = this.options;
    const range = headers["Content-Range"];
    let attempt = 0;
    // Read anew through the tries function, so a failed name lookup can lower it while the request
    // is being repeated.
    let attempts = MAX_ATTEMPTS;
    const ask = async () => {
      throwIfAborted(signal);
      attempt++;
      const answer = await put(this.options.sessionUri, { headers, body, signal }).catch((thrown) => {
        // A request cut off by the signal counts as a pause and not as a network failure, and is
        // not logged as a retry.
        if (signal.aborted) throw uploadPaused(thrown);
        // The code and the message are taken from the inner error where there is one, as a wrapper
        // need not carry them.
        const cause = (thrown instanceof Error && thrown.cause) || thrown;
        const reason = describeError(cause);
        // A name that does not resolve will not do so a second later.
        if (isNodeError(cause, "ENOTFOUND") || isNodeError(cause, "EAI_AGAIN"))
          attempts = MAX_ATTEMPTS_UNRESOLVED;
        logger.info("upload_chunk_retry", { attempt, range, reason, at: isoNow(clock) });
        throw new UploadError("transient", `Storage could not be reached: ${reason}`, { cause });
      });
      // Refusals are returned as well, so that they are not repeated; offsetAfter turns them into
      // errors.
      if (!isUnavailable(answer.status)) return answer;
      logger.info("upload_chunk_retry", { attempt, range, status: answer.status, at: isoNow(clock) });
      throw classify(answer, range);
    };
    try {
      return await repeat(ask, { tries: () => attempts, pauseMs }, { signal, sleep });
    } catch (error) {
      // Covers an abort during the wait between two tries, too.
      throw signal.aborted ? uploadPaused(error) : error;
    }
  }
}

export function normalizeChunkSize(requested?: number | null): number {
  // A request for 1,000,000 bytes gives 3 units, or 786,432 bytes. Zero is not replaced by the
  // default and ends up as one unit.
  const units = Math.floor((requested ?? DEFAULT_CHUNK_SIZE) / RESUMABLE_CHUNK_UNIT);
  return Math.max(1, units) * RESUMABLE_CHUNK_UNIT;
}

function nextOffsetFromRange(range: string | undefined): number {
  const last = /bytes=\d+-(\d+)/.exec(range ?? "")?.[1];
  // Without a range storage holds nothing, so sending starts at 0. A range of 0-99 means 100
  // bytes, and byte 100 comes next.
  return last === undefined ? 0 : Number(last) + 1;
}

const isUnavailable = (status: number) => verdictOf("internal", status) === "away";

/**
 * The label only tells the message which request failed; the kind depends on the status alone.
 */
function classify({ status }: StorageAnswer, label: string): UploadError {
  switch (verdictOf("internal", status)) {
    case "never":
      return new UploadError("session_expired", `The upload session is no longer valid (${label}).`, {
        status,
      });
    case "away":
      return new UploadError("transient", `Storage answered ${status} (${label}).`, { status });
    default:
      return new UploadError("rejected", `Storage refused the upload with ${status} (${label}).`, { status });
  }
}
