import { clamp } from "#model/clamp.ts";
import type { RgbaColor } from "#model/colors.ts";
import type { Fit, Size } from "#model/geometry.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { escapeFilterArgument } from "../programs/filterText.ts";
import { solidFrame } from "./paint.ts";

/**
 * Rounded corners and the borders that follow them. The shapes are pictures made once; a formula per pixel and frame
 * would cost more than the whole export.
 */

/** Makes the corners transparent. A radius of half the shorter side or more draws the ellipse that fills the box. */
export function roundCorners(
  graph: FilterGraph,
  picture: string,
  size: Size,
  radius: number,
  fit: Fit = "cover",
): string {
  if (!(radius > 0)) return picture;
  const mask = shapeStream(graph, `corners-${radius}`, size, (x, y) => coverage(size, radius, x, y));
  if (fit !== "contain") return graph.chain([picture, mask], ["alphamerge"]);
  // The margins of a contained picture are transparent and have to stay so.
  const [colors, copy] = graph.copies(picture, 2);
  const alpha = graph.chain([graph.chain([copy!], ["alphaextract"]), mask], ["blend=all_mode=darken"]);
  return graph.chain([colors!, alpha], ["alphamerge"]);
}

/** Paints a border inside the picture's edge; the corners are still to be rounded. */
export function drawBorder(
  graph: FilterGraph,
  picture: string,
  size: Size,
  radius: number,
  border: { pixels: number; color: RgbaColor },
): string {
  const { pixels, color } = border;
  const inner = { width: size.width - 2 * pixels, height: size.height - 2 * pixels };
  const innerRadius =
    radius >= 0.5 ? radius : innerCorner(size, radius, pixels) / Math.min(inner.width, inner.height);
  const opacity = color.a / 255;
  const ring = shapeStream(graph, `border-${radius}-${pixels}-${color.a}`, size, (x, y) =>
    inner.width > 0 && inner.height > 0
      ? opacity * (1 - coverage(inner, innerRadius, x - pixels, y - pixels))
      : opacity,
  );
  const painted = graph.chain([graph.chain([], solidFrame(color, size, 1, "yuv444p")), ring], ["alphamerge"]);
  return graph.chain([picture, painted], ["overlay=format=yuv420"]);
}

const innerCorner = (size: Size, radius: number, pixels: number) =>
  Math.max(0, radius * Math.min(size.width, size.height) - pixels);

/** How much of the pixel at x, y lies inside the rounded box, 0 to 1: edges are soft. */
function coverage({ width, height }: Size, radius: number, x: number, y: number): number {
  const [halfWidth, halfHeight] = [width / 2, height / 2];
  const [fromMiddleX, fromMiddleY] = [Math.abs(x + 0.5 - halfWidth), Math.abs(y + 0.5 - halfHeight)];
  if (fromMiddleX > halfWidth || fromMiddleY > halfHeight) return 0;
  const corner = radius * Math.min(width, height);
  const [radiusX, radiusY] = radius >= 0.5 ? [halfWidth, halfHeight] : [corner, corner];
  const across = Math.max(0, fromMiddleX - (halfWidth - radiusX)) / radiusX;
  const down = Math.max(0, fromMiddleY - (halfHeight - radiusY)) / radiusY;
  // Much faster than Math.hypot.
  const distance = Math.sqrt(across ** 2 + down ** 2);
  // The pixel lies inside, or at a straight side.
  if (!(distance > 0) || across === 0 || down === 0) return 1;
  const pixelsOutside = ((distance - 1) * distance) / Math.hypot(across / radiusX, down / radiusY);
  return clamp(0.5 - pixelsOutside, 0, 1);
}

/** A grey picture of a shape that is alike in its four corners, as a still stream. Its file is written once. */
function shapeStream(
  graph: FilterGraph,
  name: string,
  { width, height }: Size,
  shape: (x: number, y: number) => number,
): string {
  const path = graph.files.add(`${name}-${width}x${height}.pgm`, () => {
    const header = Buffer.from(`P5\n${width} ${height}\n255\n`, "ascii");
    const [columns, rows] = [Math.ceil(width / 2), Math.ceil(height / 2)];
    const greyAt = (x: number, y: number) => Math.round(255 * shape(x, y));
    const middle = greyAt(columns - 1, rows - 1);
    const picture = Buffer.alloc(width * height, middle);
    for (let y = 0; y < rows; y++) {
      const row = picture.subarray(y * width, (y + 1) * width);
      // Once a pixel is as grey as the middle, so are all that lie between the two.
      for (let x = 0; x < columns; x++) {
        const grey = greyAt(x, y);
        if (grey === middle) break;
        row[x] = grey;
        row[width - 1 - x] = grey;
      }
      row.copy(picture, (height - 1 - y) * width);
    }
    return Buffer.concat([header, picture]);
  });
  // ffmpeg's usual reader of pictures takes a "%d" in a folder's name for a number to fill in.
  return graph.chain([], [`movie=filename=${escapeFilterArgument(path)}:f=pgm_pipe`, "format=gray"]);
}
