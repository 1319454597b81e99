import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { format, stripVTControlCharacters } from "node:util";

/** For the file and for the one before it: enough for weeks, and small enough to send. */
const MAX_BYTES = 1024 * 1024;
/** Parameters of an address, which stay out of the log: those of the service's storage let anyone read the file. */
const ADDRESS_PARAMETERS = /(https?:\/\/[^\s"'?]+)\?[^\s"']+/g;

/** Writes all that the core says into a file, too, since nobody sees the console of an installed build. */
export function keepLog(folder: string, maxBytes = MAX_BYTES): string {
  const file = join(folder, "velmora.log");
  const write = (level: string, parts: unknown[]) => {
    const text = stripVTControlCharacters(format(...parts)).replace(ADDRESS_PARAMETERS, "$1?…");
    try {
      if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > maxBytes) renameSync(file, `${file}.old`);
      appendFileSync(file, `${new Date().toISOString()} ${level} ${text}\n`);
    } catch {
      // The disk is full. Recordings need its last room more than the log does.
    }
  };
  try {
    mkdirSync(folder, { recursive: true });
  } catch {
    return file;
  }
  for (const level of ["log", "info", "warn", "error"] as const) {
    const say = console[level].bind(console);
    console[level] = (...parts: unknown[]) => {
      say(...parts);
      write(level, parts);
    };
  }
  return file;
}
