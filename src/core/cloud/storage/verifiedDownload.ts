import { createHash } from "node:crypto";
import { mkdir, open, rm, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { DesktopApiError } from "#core/account/index.ts";
import { moveFile } from "#core/common/index.ts";
import { checksumOfFile } from "./checksums.ts";
import { isWebPage, NOT_STORAGE } from "./putToStorage.ts";

export const SHA256_ANY_CASE = /^[0-9a-f]{64}$/i;

export interface ExpectedFile {
  bytes: number;
  sha256: string;
}

export interface DownloadOptions {
  signal: AbortSignal;
  /** Hears how many bytes have arrived; what it throws ends the download. */
  onProgress?: (bytes: number) => void;
  /** What the user is told. */
  failures: { refused(status: number): string; tooLong: string; damaged: string };
}

export interface RoomForFiles {
  /** Runs work that writes so many bytes to the path, unless the disk lacks room for them. */
  forFile<T>(
    bytes: number,
    path: string,
    signal: AbortSignal,
    work: (signal: AbortSignal) => Promise<T>,
  ): Promise<T>;
}

const partialOf = (path: string) => `${path}.partial`;

/** Runs a download if the disk has room for it. What a killed run has left of the same file must not lack there. */
export async function downloadInRoom(
  room: RoomForFiles,
  ...[bytes, path, signal, download]: Parameters<typeof room.forFile<void>>
): Promise<void> {
  await rm(partialOf(path), { force: true }).catch(() => {});
  return room.forFile(bytes, path, signal, download);
}

/** Streams a file to `path`, where it appears only once its size and SHA-256 are the expected ones. */
export async function downloadVerified(
  url: string,
  path: string,
  expected: ExpectedFile,
  { signal, onProgress, failures }: DownloadOptions,
): Promise<void> {
  const lost = (cause: unknown): never => {
    signal.throwIfAborted();
    throw new DesktopApiError({ code: "network_error", cause });
  };
  const answer = await fetch(url, { signal, redirect: "manual", credentials: "omit" }).catch(lost);
  const body = answer.body?.getReader();
  const partial = partialOf(path);
  try {
    if (answer.ok && isWebPage(answer.headers.get("content-type"))) lost(new Error(NOT_STORAGE));
    if (!answer.ok || !body) throw new Error(failures.refused(answer.status));
    const hash = createHash("sha256");
    let bytes = 0;
    await mkdir(dirname(path), { recursive: true });
    const file = await open(partial, "w");
    try {
      for (;;) {
        const { value: chunk } = await body.read().catch(lost);
        if (!chunk) break;
        bytes += chunk.length;
        if (bytes > expected.bytes) throw new Error(failures.tooLong);
        hash.update(chunk);
        await file.writeFile(chunk);
        onProgress?.(bytes);
      }
      await file.sync();
    } finally {
      await file.close();
    }
    if (bytes !== expected.bytes || hash.digest("hex") !== expected.sha256.toLowerCase())
      throw new Error(failures.damaged);
    signal.throwIfAborted();
    await moveFile(partial, path);
  } catch (error) {
    await Promise.allSettled([body?.cancel(), rm(partial, { force: true })]);
    throw error;
  }
}

/** Whether `path` is a file of this content. One that cannot be read is not. */
export async function holdsFile(
  path: string,
  { bytes, sha256 }: { bytes?: number; sha256: string },
  signal: AbortSignal,
): Promise<boolean> {
  try {
    const file = await stat(path);
    if (!file.isFile() || file.size !== (bytes ?? file.size)) return false;
    return (await checksumOfFile(path, signal)).sha256 === sha256.toLowerCase();
  } catch {
    signal.throwIfAborted();
    return false;
  }
}
