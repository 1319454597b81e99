import { existsSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { Worker } from "node:worker_threads";
import { gunzipSync } from "node:zlib";

/** Everything that the helper loads or runs from outside its own code is found here. */

const require = createRequire(import.meta.url);

/** Only the Windows core names the encoder. An installed macOS helper lies in the resources' folder "native". */
export function ffmpegPath(): string {
  const installed = join(dirname(process.execPath), "../../../../bin/ffmpeg");
  return process.execPath.includes("VelmoraMacHelper.app") && existsSync(installed) ? installed : "ffmpeg";
}

/** A native addon. */
export const loadScreenshots = (): typeof import("node-screenshots") => require("node-screenshots");

/** The little that is used of the engine. */
interface TesseractEngine {
  FS: { writeFile(path: string, data: Uint8Array): void; unlink(path: string): void };
  TessBaseAPI: new () => {
    Init(folder: null, language: string, engine: number): number;
    SetVariable(name: string, value: string): void;
    SetImageFile(orientation: number, angle: number): number;
    GetUTF8Text(): string;
    MeanTextConf(): number;
  };
}

/** The script holds its WebAssembly. */
export async function loadTextRecognition(): Promise<{ engine: TesseractEngine; english: Uint8Array }> {
  const start = require("tesseract.js-core/tesseract-core-simd-lstm.wasm.js");
  const data = require.resolve("@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz");
  // The standard output belongs to the protocol.
  const engine = await start({ print: () => {}, printErr: () => {} });
  return { engine, english: gunzipSync(readFileSync(data)) };
}

/** The built `watching/readerMain.ts`. */
export const startReaderThread = (): Worker => new Worker(join(import.meta.dirname, "chart-reader.js"));
