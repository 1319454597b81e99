import { resolve } from "node:path";
import { filterNumber } from "./filterText.ts";
import { assertSafeAbsolutePath } from "./mediaPaths.ts";

/** Lists of files that ffmpeg reads as one. */

/** The input options of such a list. */
export const CONCAT_INPUT_ARGUMENTS = ["-f", "concat", "-safe", "0"] as const;

export const concatList = (lines: readonly string[]): string => `ffconcat version 1.0\n${lines.join("\n")}\n`;

export function concatFileLine(path: string): string {
  assertSafeAbsolutePath(path, "Segment path");
  return `file '${resolve(path).replaceAll("'", "'\\''")}'`;
}

export interface ConcatEntry {
  path: string;
  /** How long the file lasts on the joined clock. Without it the file's own time stamps decide. */
  durationSeconds?: number;
}

/** Whole files, one behind the other. */
export function buildConcatManifest(entries: readonly ConcatEntry[]): string {
  if (entries.length === 0) throw new TypeError("At least one media segment path is required");
  const seen = new Set<string>();
  return concatList(
    entries.flatMap(({ path, durationSeconds }) => {
      const line = concatFileLine(path);
      if (seen.has(line)) throw new TypeError(`Duplicate segment path: ${path}`);
      seen.add(line);
      return durationSeconds ? [line, `duration ${filterNumber(durationSeconds)}`] : [line];
    }),
  );
}
