import type { Rect } from "#model/geometry.ts";

const [WIDTH, HEIGHT] = [320, 180];
const GRID = [
  ...[30, 60, 90, 120, 150].map((y) => `M0 ${y}H292`),
  ...[48, 96, 144, 192, 240].map((x) => `M${x} 0V${HEIGHT}`),
].join("");
const PRICE =
  "M0 147c18-5 27-12 40-12s24 9 36 9 18-23 32-23 24 7 37 5 23-29 36-31 22 10 35 8 23-38 35-45 25-16 41-24";
const AXIS = [15, 45, 75, 105, 135, 165].map((y) => `M299 ${y}h14`).join("");

/** A part of an abstract chart, with an entry, an exit and its price axis at the right. */
export const ChartFrame = ({ shown }: { shown: Rect }) => (
  <svg
    viewBox={`${shown.x * WIDTH} ${shown.y * HEIGHT} ${shown.width * WIDTH} ${shown.height * HEIGHT}`}
    preserveAspectRatio="none"
    role="img"
    aria-label="Abstract placeholder for the clip's chart"
  >
    <path d={GRID} stroke="var(--vl-border)" />
    <path d={`${PRICE}V${HEIGHT}H0z`} fill="var(--vl-success)" opacity={0.1} />
    <path d={PRICE} fill="none" stroke="var(--vl-success)" strokeWidth={1.5} />
    <path d={`M292 0V${HEIGHT}`} stroke="var(--vl-border-strong)" />
    <path d={AXIS} stroke="var(--vl-text-faint)" strokeWidth={3} />
    <Marker x={76} y={144} color="var(--vl-info)" />
    <Marker x={251} y={58} color="var(--vl-success)" />
  </svg>
);

/** The dot is a line's round end, which stays round however the chart is stretched. */
const Marker = ({ x, y, color }: { x: number; y: number; color: string }) => (
  <g stroke={color}>
    <path d={`M${x} 0V${HEIGHT}`} strokeDasharray="3 3" opacity={0.6} />
    <path d={`M${x} ${y}h0`} strokeWidth={8} strokeLinecap="round" />
  </g>
);
