import type { RgbaColor } from "#model/colors.ts";
import type { Size } from "#model/geometry.ts";
import type { Piece } from "../playing/pieces.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";

/** Brings a chosen colour into the picture unchanged. The picture is BT.709, and ffmpeg paints in BT.601. */

/** How much red and blue add to the brightness. */
const BT709 = { red: 0.2126, blue: 0.0722 };
const BT601 = { red: 0.299, blue: 0.114 };

/** Brightness 0 to 255, and the two differences from it around 0. */
function toBt709({ r, g, b }: RgbaColor) {
  const y = BT709.red * r + (1 - BT709.red - BT709.blue) * g + BT709.blue * b;
  return { y, u: (b - y) / (2 - 2 * BT709.blue), v: (r - y) / (2 - 2 * BT709.red) };
}

/** One frame of one colour. An odd width or height needs "yuv444p", which stores a colour for every pixel. */
export function solidFrame(color: RgbaColor, size: Size, frameRate: number, format: "yuv420p" | "yuv444p") {
  const { y, u, v } = toBt709(color);
  const level = (zero: number, span: number, value: number) => Math.round(zero + (span * value) / 255);
  return [
    `color=s=${size.width}x${size.height}:r=${frameRate}`,
    `format=${format}`,
    "trim=end_frame=1",
    `lutyuv=y=${level(16, 219, y)}:u=${level(128, 224, u)}:v=${level(128, 224, v)}`,
    "setparams=colorspace=bt709:range=tv",
  ];
}

export const drawCanvas = (graph: FilterGraph, color: RgbaColor, size: Size, piece: Piece): string =>
  graph.chain(
    [],
    [
      ...solidFrame(color, size, piece.frameRate, "yuv420p"),
      `loop=loop=${piece.frames - 1}:size=1`,
      `setpts=N+${piece.firstFrame}`,
    ],
  );

/** How texts in these colours are drawn. */
export interface Ink {
  /** What the drawing filter is to be told for a colour. */
  mix(color: RgbaColor): RgbaColor;
  /** The drawing filter together with those it needs before and after it. */
  around(filter: string): string;
}

/**
 * For most colours there is another one that comes out as the wanted colour when it is painted in BT.601. For the
 * purest there is none: then the picture is converted to BT.601 and back, which takes longer.
 */
export function inkFor(colors: readonly (RgbaColor | undefined)[]): Ink {
  const haveTwins = colors.every((color) => {
    if (!color?.a) return true;
    const { r, g, b } = twinOf(color);
    return [r, g, b].every((part) => part > -1 && part < 256);
  });
  // Newer releases of ffmpeg paint in the colour space that the picture is marked with.
  const as601 = (filter: string) => `setparams=colorspace=smpte170m,${filter},setparams=colorspace=bt709`;
  return haveTwins
    ? { mix: twinOf, around: as601 }
    : {
        mix: (color) => color,
        around: (filter) => as601(`colormatrix=bt709:bt601,${filter},colormatrix=bt601:bt709`),
      };
}

function twinOf(color: RgbaColor): RgbaColor {
  const { y, u, v } = toBt709(color);
  const [r, b] = [y + (2 - 2 * BT601.red) * v, y + (2 - 2 * BT601.blue) * u];
  return { r, g: (y - BT601.red * r - BT601.blue * b) / (1 - BT601.red - BT601.blue), b, a: color.a };
}
