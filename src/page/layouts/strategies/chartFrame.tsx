import type { ReactNode } from "react";

const GRID = [
  ...[25.5, 51, 77, 103, 128.5].map((y) => `M0 ${y}H320`),
  ...[53.5, 107, 160, 213.5, 267].map((x) => `M${x} 0V154`),
].join("");
const PRICE =
  "M0 126C20 122 30 116 44 116s26 8 40 8 20-20 35-20 26 6 41 4 25-25 40-27 24 9 39 7 25-33 39-39 28-14 42-18";

/** An abstract chart that fills its place, with an entry, an exit and whatever is laid over it. */
export const ChartFrame = ({ children }: { children?: ReactNode }) => (
  <div className="mock-chart">
    <svg
      viewBox="0 0 320 154"
      preserveAspectRatio="none"
      role="img"
      aria-label="Abstract layout placeholder for the clip's video frame"
    >
      <path d={GRID} stroke="var(--vl-border)" />
      <path d={`${PRICE}V154H0z`} fill="var(--vl-success)" opacity={0.1} />
      <path d={PRICE} fill="none" stroke="var(--vl-success)" strokeWidth={1.5} />
      <Marker x={83} y={124} color="var(--vl-info)" />
      <Marker x={278} y={49} color="var(--vl-success)" />
    </svg>
    {children}
  </div>
);

/** The dot is a line's round end, which stays round however the chart is stretched. */
const Marker = ({ x, y, color }: { x: number; y: number; color: string }) => (
  <g stroke={color}>
    <path d={`M${x} 0V154`} strokeDasharray="3 3" opacity={0.6} />
    <path d={`M${x} ${y}h0`} strokeWidth={8} strokeLinecap="round" />
  </g>
);
