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

export const sameSize = (a: Size, b: Size): boolean =>
  a.width === b.width && a.height === b.height && a.scale === b.scale;
