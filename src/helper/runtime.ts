import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { Worker } from "node:worker_threads";

/** Everything that the helper loads or runs from outside its own code is found here. */

const require = createRequire(import.meta.url);

/**
 * The ffmpeg to use when "startCapture" names none, as only the Windows core does. An installed macOS helper lies in
 * "native" among the application's resources, and ffmpeg beside it in "bin".
 */
export function ffmpegPath(): string {
  const installed = join(dirname(process.execPath), "../../../../bin/ffmpeg");
  return process.execPath.includes("VelmoraMacHelper.app") && existsSync(installed) ? installed : "ffmpeg";
}

/** A native addon cannot be bundled, so it is loaded from its package. */
export const loadScreenshots = (): typeof import("node-screenshots") => require("node-screenshots");

/** The built `watching/readerMain.ts`. */
export const startReaderThread = (): Worker => new Worker(join(import.meta.dirname, "chart-reader.js"));
