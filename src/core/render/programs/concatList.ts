import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { filterNumber } from "./filterText.ts";
import { RECORDINGS } from "./knownFormats.ts";
import { assertSafeAbsolutePath } from "./mediaPaths.ts";

/** Lists of files that ffmpeg reads as one. */

/** The input options of such a list. */
export const CONCAT_INPUT_ARGUMENTS = [
  "-f",
  "concat",
  "-safe",
  "0",
  "-protocol_whitelist",
  "file,concatf",
] as const;

export const concatList = (lines: readonly string[]): string => `ffconcat version 1.0\n${lines.join("\n")}\n`;

/** The options that follow it are those of this file. */
export const concatFileLine = (path: string, formats = RECORDINGS): string =>
  `file ${quotedAddress(path)}\noption format_whitelist ${formats}`;

function quotedAddress(path: string): string {
  assertSafeAbsolutePath(path, "Segment path");
  return `'${addressOf(resolve(path)).replaceAll("'", "'\\''")}'`;
}

/**
 * A file of this kind names others, whose bytes are read one behind the other in its place. Each run of the application
 * has an extension of its own, so that no other file can pass for one.
 */
export const BYTE_LIST_EXTENSION = `.parts-${randomUUID()}`;

export const byteList = (paths: readonly string[]): string => paths.map(quotedAddress).join("\n");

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
