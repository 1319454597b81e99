import { clamp } from "./clamp.ts";

/** Reads the colours that users type and layouts store, and writes them for ffmpeg and for style sheets. */
export interface RgbaColor {
  /** Whole numbers 0 to 255; an alpha of 255 is opaque. */
  r: number;
  g: number;
  b: number;
  a: number;
}

const opaque = (r: number, g: number, b: number): RgbaColor => ({ r, g, b, a: 255 });

export const WHITE = opaque(255, 255, 255);
export const BLACK = opaque(0, 0, 0);

const NAMED_COLORS: Readonly<Record<string, RgbaColor>> = {
  black: BLACK,
  white: WHITE,
  red: opaque(255, 0, 0),
  green: opaque(0, 128, 0),
  lime: opaque(0, 255, 0),
  blue: opaque(0, 0, 255),
  yellow: opaque(255, 255, 0),
  orange: opaque(255, 165, 0),
  gray: opaque(128, 128, 128),
  grey: opaque(128, 128, 128),
  transparent: { r: 0, g: 0, b: 0, a: 0 },
  "var(--primary)": opaque(255, 69, 58),
  "var(--success)": opaque(50, 215, 75),
  "var(--warning)": opaque(255, 179, 64),
};

const HEX = /^#?(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/;
const CHANNEL = "\\s*(\\d{1,3})\\s*";
const FUNCTIONAL = new RegExp(`^rgba?\\(${CHANNEL},${CHANNEL},${CHANNEL}(?:,\\s*(0?\\.\\d+|[01])\\s*)?\\)$`);

/** Answers nothing for a value that is no known colour. */
export function parseCssColor(value: unknown): RgbaColor | undefined {
  if (typeof value !== "string") return undefined;
  const text = value.trim().toLowerCase();
  if (Object.hasOwn(NAMED_COLORS, text)) return NAMED_COLORS[text];
  if (HEX.test(text)) {
    const digits = text.replace("#", "");
    const pairs = digits.length <= 4 ? [...digits].map((digit) => digit + digit) : digits.match(/../g)!;
    const [r, g, b, a = 255] = pairs.map((pair) => Number.parseInt(pair, 16));
    return { r: r!, g: g!, b: b!, a };
  }
  const parts = FUNCTIONAL.exec(text);
  if (!parts) return undefined;
  const channel = (index: number) => Math.min(255, Number(parts[index]));
  const a = parts[4] === undefined ? 255 : Math.round(Number(parts[4]) * 255);
  return { r: channel(1), g: channel(2), b: channel(3), a };
}

export const hexByte = (component: number) =>
  clamp(Math.round(component), 0, 255).toString(16).padStart(2, "0").toUpperCase();

export const toCssColor = ({ r, g, b, a }: RgbaColor): string => `#${[r, g, b, a].map(hexByte).join("")}`;
