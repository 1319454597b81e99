import { parentPort } from "node:worker_threads";
import { readChart, type ScanRequest } from "../reader/readChart.ts";
import { recognize } from "../reader/text/recognize.ts";
import { TextReader } from "../reader/text/textReader.ts";

/** Charts are read in a thread of their own, so that reading never delays a frame. */
const reader = new TextReader(recognize);
parentPort?.on("message", (request: ScanRequest) => parentPort?.postMessage(readChart(request, reader)));
