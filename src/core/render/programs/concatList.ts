import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { filterNumber } from "./filterText.ts";
import { PROTOCOLS, RECORDINGS } from "./knownFormats.ts";
import { assertSafeAbsolutePath } from "./mediaPaths.ts";

/** Lists of files that ffmpeg reads as one. */

/** The input options of such a list. */
export const CONCAT_INPUT_ARGUMENTS = ["-f", "concat", "-safe", "0", ...PROTOCOLS] as const;

export const concatList = (lines: readonly string[]): string => `ffconcat version 1.0\n${lines.join("\n")}\n`;

/** The options that follow it are those of this file. */
export const concatFileLine = (path: string, formats = RECORDINGS): string =>
  `file ${quotedAddress({ path })}\noption format_whitelist ${formats}`;

/** Some bytes of a file, or all of them. */
export interface FilePart {
  path: string;
  from?: number;
  to?: number;
}

function quotedAddress({ path, from, to }: FilePart): string {
  assertSafeAbsolutePath(path, "Segment path");
  const part = to === undefined ? "" : `subfile,,start,${from ?? 0},end,${to},,:`;
  return `'${part}${addressOf(resolve(path)).replaceAll("'", "'\\''")}'`;
}

/**
 * A file of this kind names others, whose bytes are read one behind the other in its place. Each run of the application
 * has an extension of its own, so that no other file can pass for one.
 */
export const BYTE_LIST_EXTENSION = `.parts-${randomUUID()}`;

/** Has ffmpeg read these bytes where they lie, as if they were one file. Answers its path. */
export async function openAsOne(parts: readonly FilePart[], workingDirectory: string): Promise<string> {
  const path = join(workingDirectory, `${randomUUID()}${BYTE_LIST_EXTENSION}`);
  await writeFile(path, parts.map(quotedAddress).join("\n"));
  return path;
}

/** What ffmpeg is told to open. */
export const addressOf = (path: string): string =>
  path.endsWith(BYTE_LIST_EXTENSION) ? `concatf:${path}` : path;

export interface ConcatEntry {
  path: string;
  /** How long the file lasts on the joined clock. Without it the file's own time stamps decide. */
  durationSeconds?: number;
}

/** Whole files, one behind the other. */
export function buildConcatManifest(entries: readonly ConcatEntry[], formats?: string): string {
  if (entries.length === 0) throw new TypeError("At least one media segment path is required");
  const seen = new Set<string>();
  return concatList(
    entries.flatMap(({ path, durationSeconds }) => {
      const line = concatFileLine(path, formats);
      if (seen.has(line)) throw new TypeError(`Duplicate segment path: ${path}`);
      seen.add(line);
      return durationSeconds ? [line, `duration ${filterNumber(durationSeconds)}`] : [line];
    }),
  );
}
