import { availableParallelism, totalmem } from "node:os";
import type { ExportQuality } from "#model/exporting/exportSettings.ts";
import type { Size } from "#model/geometry.ts";
import { type Piece, waitsForReading } from "../playing/pieces.ts";
import { encoderBytes } from "../programs/encoderMemory.ts";

/** How many processes make an export, and with how many threads. */

/** What a process holds of each pixel of its canvas: the best quality looks ahead over the most frames. */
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
  { platform = process.platform as string, cores = availableParallelism(), memoryBytes = totalmem() } = {},
): number {
  const useful = platform === "linux" ? 2 : Math.min(4, Math.max(2, Math.floor(cores / 3)));
  const affordable = Math.floor(encoderBytes(memoryBytes) / processBytes(encoding));
  return Math.max(1, Math.min(useful, affordable));
}

/**
 * Left alone, every decoder and encoder starts threads for the whole machine, and their memory costs more time than they
 * save. An encoder's threads wait for each other's frames, so with no more than its share of the cores some stand idle;
 * in fast motion the same holds for the decoder.
 */
export function threadsFor(chunk: Piece, processes: number): { decoder: number; encoder: number } {
  const cores = availableParallelism() / processes;
  const encoder = Math.ceil(cores) + 1;
  return { encoder, decoder: waitsForReading(chunk) ? encoder : Math.max(1, Math.floor(cores)) };
}
