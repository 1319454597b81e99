import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { inspect } from "node:util";
import { describeError } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";
import type { Shutdown } from "./shutdown.ts";

/** An error that nobody expected is written down and ends the application in order, so a recording is not lost. */
export function endOnUncaughtErrors(shell: Shell, shutdown: Shutdown): void {
  const end = (error: unknown) => {
    console.error("[core] uncaught error:", error);
    const file = writeDown(shell.folder("logs"), error);
    const advice = "Velmora met an error and has stopped capturing. Start it again to go on.";
    const details = file ? `\n\nThe details are in ${file}` : "";
    shutdown.fail(`${advice}\n\n${describeError(error)}${details}`);
  };
  // Whoever read what the application prints may have ended, such as a terminal.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  process.on("uncaughtException", end);
  process.on("unhandledRejection", end);
}

/** Nobody sees the console of an installed build. */
function writeDown(folder: string, error: unknown): string | undefined {
  const file = join(folder, "errors.log");
  try {
    mkdirSync(folder, { recursive: true });
    appendFileSync(file, `${new Date().toISOString()} ${inspect(error)}\n`);
    return file;
  } catch {
    return undefined;
  }
}
