export interface Size {
  width: number;
  height: number;
  /** Pixels for each point of the screen. Absent: 1. */
  scale?: number;
}

/** Red, green, blue and one unused byte for each pixel, row by row from the top. Never changed once made. */
export interface Picture extends Size {
  pixels: Uint8Array;
}

/** Whether the system had nothing to show, as Windows behind a locked screen. The darkest chart still has letters. */
export const isBlack = ({ pixels }: Picture): boolean =>
  pixels[0] === 0 &&
  pixels[1] === 0 &&
  pixels[2] === 0 &&
  Buffer.compare(pixels.subarray(4), pixels.subarray(0, -4)) === 0;

export const sameSize = (a: Size, b: Size): boolean =>
  a.width === b.width && a.height === b.height && a.scale === b.scale;
