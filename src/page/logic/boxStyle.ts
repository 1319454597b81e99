import type { Rect } from "#model/geometry.ts";

export const percent = (fraction: number) => `${fraction * 100}%`;

/**
 * Places a box on a canvas that is a size container. Its corners are rounded as the export rounds them: by a share
 * of the shorter side, and from one half on to the ellipse that fills the box.
 */
export function boxStyle({ x, y, width, height }: Rect, radius = 0) {
  const corner = `min(${width * radius * 100}cqw, ${height * radius * 100}cqh)`;
  return {
    left: percent(x),
    top: percent(y),
    width: percent(width),
    height: percent(height),
    ...(radius > 0 && { borderRadius: radius >= 0.5 ? "50%" : corner }),
  };
}
