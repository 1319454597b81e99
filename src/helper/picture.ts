import { encodeJpeg } from "./jpeg.ts";

export interface Size {
  width: number;
  height: number;
}

/** Red, green, blue and one unused byte for each pixel, row by row from the top. Never changed once made. */
export interface Picture extends Size {
  pixels: Uint8Array;
}

export const sameSize = (a: Size, b: Size): boolean => a.width === b.width && a.height === b.height;

export function toJpeg(picture: Picture, maxWidth = picture.width): Size & { jpegBase64: string } {
  const small = picture.width > maxWidth ? shrink(picture, maxWidth) : picture;
  return { width: small.width, height: small.height, jpegBase64: encodeJpeg(small).toString("base64") };
}

/** Each pixel is the mean of those it replaces, so that a chart's thin lines stay. */
function shrink(source: Picture, width: number): Picture {
  const step = source.width / width;
  const height = Math.max(1, Math.floor(source.height / step));
  const pixels = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    const top = Math.floor(y * step);
    const bottom = Math.min(source.height, Math.floor((y + 1) * step));
    for (let x = 0; x < width; x++) {
      const left = Math.floor(x * step);
      const right = Math.floor((x + 1) * step);
      let red = 0;
      let green = 0;
      let blue = 0;
      for (let row = top; row < bottom; row++)
        for (let at = (row * source.width + left) * 4; at < (row * source.width + right) * 4; at += 4) {
          red += source.pixels[at]!;
          green += source.pixels[at + 1]!;
          blue += source.pixels[at + 2]!;
        }
      const count = (bottom - top) * (right - left);
      const to = (y * width + x) * 4;
      pixels[to] = red / count;
      pixels[to + 1] = green / count;
      pixels[to + 2] = blue / count;
    }
  }
  return { width, height, pixels };
}
