import type { Canvas } from "@napi-rs/canvas";

/**
 * The moment a frame was drawn, as a row of small squares in its lower left corner: one bit each, the highest
 * first, counting hundredths of a second. It survives video compression, so a test can tell from any frame of a
 * recording when the frame was taken.
 */
const BITS = 32;
const SQUARE = 8;
const TICK_MS = 10;
const DARK = "#131722";
const LIT = "#454a57";
const LIT_ABOVE = 48;

export function drawClockMark(frame: Canvas, now: number): void {
  const context = frame.getContext("2d");
  const ticks = Math.floor(now / TICK_MS) % 2 ** BITS;
  for (let bit = 0; bit < BITS; bit++) {
    context.fillStyle = Math.floor(ticks / 2 ** (BITS - 1 - bit)) % 2 ? LIT : DARK;
    context.fillRect(bit * SQUARE, frame.height - SQUARE, SQUARE, SQUARE);
  }
}

/** Reads when a frame of the last 200 days was drawn, in epoch milliseconds. `brightness` goes from 0 to 255. */
export function readClockMark(brightness: (x: number, y: number) => number, frameHeight: number): number {
  let ticks = 0;
  for (let bit = 0; bit < BITS; bit++)
    ticks = ticks * 2 + (brightness(bit * SQUARE + SQUARE / 2, frameHeight - SQUARE / 2) > LIT_ABOVE ? 1 : 0);
  const round = 2 ** BITS * TICK_MS;
  return ticks * TICK_MS + Math.round((Date.now() - ticks * TICK_MS) / round) * round;
}
