import { availableParallelism, totalmem } from "node:os";
import type { ExportQuality } from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { type Piece, waitsForReading } from "../playing/pieces.ts";
import { encoderBytes } from "../programs/encoderMemory.ts";

/** How many processes make an export, and with how many threads. */

/** The memory of a process for each pixel of its canvas. At the best quality the encoder holds the most frames. */
const BYTES_PER_PIXEL: Record<ExportQuality, number> = { fast: 150, balanced: 150, high: 260 };

interface Encoding {
  canvas: Size;
  quality: ExportQuality;
}

export const processBytes = ({ canvas, quality }: Encoding): number =>
  canvas.width * canvas.height * BYTES_PER_PIXEL[quality];

/** Several processes with few threads each use a machine better than one with many. */
export function chunkProcesses(
  encoding: Encoding,
  { cores = availableParallelism(), memoryBytes = totalmem() } = {},
): number {
  const useful = Math.min(4, Math.max(2, Math.round(cores / 3)));
  const affordable = Math.floor(encoderBytes(memoryBytes) / processBytes(encoding));
  return Math.max(1, Math.min(useful, affordable));
}

/**
 * By itself every decoder and encoder would start a thread for each core, and so many only slow each other down. An
 * encoder gets one more than its share of the cores, as its threads wait for each other; a decoder does too where the
 * edit plays fast.
 */
export function threadsFor(chunk: Piece, processes: number): { decoder: number; encoder: number } {
  const cores = availableParallelism() / processes;
  const encoder = Math.ceil(cores) + 1;
  return { encoder, decoder: waitsForReading(chunk) ? encoder : Math.max(1, Math.floor(cores)) };
}
