import { parentPort } from "node:worker_threads";
import { readChart, type ScanRequest } from "../reader/readChart.ts";
import { startTesseract } from "../reader/text/tesseract.ts";
import { TextReader } from "../reader/text/textReader.ts";

/** Charts are read in a thread of their own, so that reading never delays a frame. */
const reader = startTesseract().then((recognize) => new TextReader(recognize));
parentPort?.on("message", async (request: ScanRequest) =>
  parentPort?.postMessage(readChart(request, await reader)),
);
