import { accessSync, constants } from "node:fs";
import { join } from "node:path";

const PROGRAMS = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome"];
/** Where packages put the program itself; the command on the search path is often a slow script around it. */
const PROGRAM_PATHS = ["/usr/lib/chromium/chromium", "/usr/lib/chromium-browser/chromium-browser"];

export const CHROMIUM_MISSING =
  "Velmora needs Chromium to show its windows, and none was found. Install the package chromium and start Velmora again.";

export function findChromium(): string | undefined {
  const { VELMORA_CHROMIUM: named, PATH } = process.env;
  const searchPath = (PATH ?? "").split(":").filter(Boolean);
  const candidates = named
    ? [named]
    : [...PROGRAM_PATHS, ...PROGRAMS.flatMap((program) => searchPath.map((folder) => join(folder, program)))];
  return candidates.find(isProgram);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
