import type { Rect } from "#model/geometry.ts";

export const percent = (fraction: number) => `${fraction * 100}%`;

/**
 * Places a box on its canvas, an element with `container-type: size`. The corners are rounded as an export rounds them:
 * `radius` is a share of the shorter side, and from one half on the box becomes an ellipse.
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
