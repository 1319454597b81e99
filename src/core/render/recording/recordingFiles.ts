import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";
import { describeError } from "#core/common/index.ts";
import { RenderFailure } from "../renderFailure.ts";

/** Some bytes of a file, or all of them. */
export interface FilePart {
  path: string;
  from?: number;
  to?: number;
}

export interface RecordedFile {
  initializationPath: string;
  media: FilePart[];
}

/** Writes each run as one playable file, byte behind byte, and names the files in order. */
export async function writeRuns(runs: readonly RecordedFile[], workingDirectory: string): Promise<string[]> {
  const paths: string[] = [];
  for (const [index, { initializationPath, media }] of runs.entries()) {
    const path = join(workingDirectory, `group-${String(index).padStart(3, "0")}.mp4`);
    await concatenate([{ path: initializationPath }, ...media], path).catch((error: unknown) => {
      throw new RenderFailure(
        "materialize",
        `Could not assemble recording group ${index}: ${describeError(error)}`,
      );
    });
    paths.push(path);
  }
  return paths;
}

const COPY_BLOCK_BYTES = 8 * 1024 * 1024;

async function concatenate(sources: readonly FilePart[], destination: string): Promise<void> {
  const block = Buffer.allocUnsafe(COPY_BLOCK_BYTES);
  const file = await open(destination, "w");
  try {
    for (const source of sources) await append(source, file, block);
  } finally {
    await file.close();
  }
}

async function append({ path, from = 0, to = Infinity }: FilePart, destination: FileHandle, block: Buffer) {
  const file = await open(path);
  try {
    for (let at = from; at < to; ) {
      const { bytesRead } = await file.read(block, 0, Math.min(block.length, to - at), at);
      if (bytesRead === 0) return;
      for (let written = 0; written < bytesRead; )
        written += (await destination.write(block, written, bytesRead - written)).bytesWritten;
      at += bytesRead;
    }
  } finally {
    await file.close();
  }
}
