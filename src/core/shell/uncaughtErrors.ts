import { describeError } from "#core/common/index.ts";
import type { Shutdown } from "./shutdown.ts";

/** An error that nobody expected ends the application in order, so a recording is not lost. */
export function endOnUncaughtErrors(shutdown: Shutdown, logFile: string): void {
  const end = (error: unknown) => {
    console.error("[core] uncaught error:", error);
    const advice = "Velmora met an error and has stopped capturing. Start it again to go on.";
    shutdown.fail(`${advice}\n\n${describeError(error)}\n\nThe details are in ${logFile}`);
  };
  // Printing fails once the terminal that the application was started from is closed, which is no reason to end.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  process.on("uncaughtException", end);
  process.on("unhandledRejection", end);
}
