import type { Size } from "#model/geometry.ts";
import type { FilterGraph } from "./filterGraph.ts";
import { escapeFilterArgument } from "./filterText.ts";

/**
 * Rounds a picture's corners: a radius of half the shorter side or more draws the ellipse that fills the box. The
 * mask is a picture made once; a formula per pixel and frame would cost more than the whole export.
 */
export function roundCorners(
  graph: FilterGraph,
  picture: string,
  size: Size,
  radius: number,
  fit: "cover" | "contain" = "cover",
): string {
  if (!(radius > 0)) return picture;
  const name = `corners-${size.width}x${size.height}-${radius}.pgm`;
  const path = graph.files.add(name, () => cornerMask(size, radius));
  const mask = graph.chain([], [`movie=filename=${escapeFilterArgument(path)}`, "format=gray"]);
  if (fit === "cover") return graph.chain([picture, mask], ["alphamerge"]);
  // The margins of a contained picture are transparent and have to stay so.
  const [colors, copy] = graph.copies(picture, 2);
  const alpha = graph.chain([graph.chain([copy!], ["alphaextract"]), mask], ["blend=all_mode=darken"]);
  return graph.chain([colors!, alpha], ["alphamerge"]);
}

/** A portable graymap, white inside the rounded shape, with soft edges. */
export function cornerMask({ width, height }: Size, radius: number): Uint8Array {
  const [halfWidth, halfHeight] = [width / 2, height / 2];
  const corner = Math.max(1, Math.min(0.5, radius) * Math.min(width, height));
  const [radiusX, radiusY] = radius >= 0.5 ? [halfWidth, halfHeight] : [corner, corner];
  const header = Buffer.from(`P5\n${width} ${height}\n255\n`, "ascii");
  const mask = Buffer.alloc(header.length + width * height, 255);
  header.copy(mask);
  for (let y = 0; y < height; y++) {
    const down = Math.max(0, Math.abs(y + 0.5 - halfHeight) - (halfHeight - radiusY)) / radiusY;
    if (down === 0) continue;
    for (let x = 0; x < width; x++) {
      const across = Math.max(0, Math.abs(x + 0.5 - halfWidth) - (halfWidth - radiusX)) / radiusX;
      const distance = Math.hypot(across, down);
      if (across === 0 && distance < 1) continue;
      // Pixels between the outline and this one, along the shape's own slope.
      const outside = ((distance - 1) * distance) / Math.hypot(across / radiusX, down / radiusY);
      mask[header.length + y * width + x] = Math.round(255 * Math.min(1, Math.max(0, 0.5 - outside)));
    }
  }
  return mask;
}
