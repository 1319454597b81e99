import { createRequire } from "node:module";
import { setImmediate } from "node:timers/promises";
import { createCanvas, GlobalFonts, type SKRSContext2D } from "@napi-rs/canvas";
import type { ChartObservation } from "#contract/capture.ts";
import type { PnlUnit } from "#model/clip.ts";
import type { Picture } from "../../picture.ts";

GlobalFonts.registerFromPath(
  createRequire(import.meta.url).resolve("@fontsource-variable/inter/files/inter-latin-wght-normal.woff2"),
  "Inter",
);

const FACES = [
  "Inter",
  "Liberation Sans",
  "DejaVu Sans",
  "Liberation Mono",
  "DejaVu Sans Mono",
  "Liberation Serif",
];
const THEMES = [
  { ground: "#131722", grid: "#232838", text: "#b2b5be", panel: "#1e222d" },
  { ground: "#000000", grid: "#1c1c1c", text: "#8c8c8c", panel: "#202020" },
  { ground: "#ffffff", grid: "#e6e9ef", text: "#131722", panel: "#f0f3fa" },
  { ground: "#f7f3e8", grid: "#e4dfd0", text: "#5d606b", panel: "#ffffff" },
];
/** `worth`: what one makes in dollars when the price rises by one. */
const MARKETS = [
  { symbol: "NQ1!", price: 21_450, step: 25, decimals: 2, tick: 0.25, worth: 20 },
  { symbol: "EURUSD", price: 1.085, step: 0.0005, decimals: 5, tick: 0.0001, worth: 100_000 },
  { symbol: "AAPL", price: 189, step: 0.5, decimals: 2, tick: 0.01, worth: 1 },
  { symbol: "BTCUSD", price: 97_000, step: 200, decimals: 0, tick: 1, worth: 1 },
];
const DOLLARS: Partial<Record<PnlUnit, number>> = { USD: 1, EUR: 1.08, GBP: 1.27 };
const SIZES = [
  1, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 25, 71, 100, 250, 1000, 15_000, 0.5, 0.01, 0.25, 1.5, 2.75, 0.003,
];
const UNITS: [PnlUnit, string, string, number][] = [
  ["USD", "", " USD", 2],
  ["USD", "$", "", 2],
  ["EUR", "", " EUR", 2],
  ["EUR", "€", "", 2],
  ["GBP", "", " GBP", 2],
  ["GBP", "£", "", 2],
  ["TICKS", "", " ticks", 0],
  ["PIPS", "", " pips", 1],
  ["POINTS", "", " pts", 2],
  ["POINTS", "", " points", 2],
  ["PERCENT", "", "%", 2],
];
/** What a platform lays over its chart, line by line. */
const PANELS = {
  notification: (_: string, price: string) => ["Order executed", `Sell 2 at ${price}, +125.00 USD`],
  alert: (symbol: string, price: string) => [symbol, `${price} +0.13%`],
  ticket: (symbol: string, price: string) => [
    symbol,
    `Buy 2 at ${price}`,
    "Take profit  +500.00 USD",
    "Stop loss  -250.00 USD",
  ],
  strip: (_: string, price: string) => [`Sell 2 at ${price}, +125.00 USD`],
  menu: (symbol: string, price: string) => [
    `Buy 1 ${symbol} @ ${price} limit`,
    `Sell 1 ${symbol} @ ${price} stop`,
  ],
};
const [GREEN, RED, ORANGE] = ["#089981", "#f23645", "#e88a00"];

export interface Truth {
  symbol: string;
  position?: {
    size: number;
    pnl: number;
    unit: PnlUnit;
    entryPrice: number;
    takeProfit?: number;
    stopLoss?: number;
  };
}

/** Something that lies over the chart. `x` and `y` say how far from its left and upper side, from 0 to 1. */
export interface Panel {
  kind: keyof typeof PANELS;
  x: number;
  y: number;
}

export interface Moment {
  /** Counts the moments: with each the market moves, and the P&L. */
  tick?: number;
  /** Which of the day's trades the chart shows: each has a size and a price of its own. */
  trade?: number;
  position?: "open" | "none" | "scrolled-away" | "label-covered" | "line-covered";
  /** How far into the position's row the crosshair stands, from 0 to 1. */
  crosshair?: number;
  /** How many pixels below the position's line the crosshair's own level line runs. */
  crosshairBelow?: number;
  size?: { width: number; height: number };
  panels?: Panel[];
  /** Light colours instead of dark ones, or the other way round. */
  isRecoloured?: boolean;
  /** The chart has another ground than its axis, as in shaded session hours. */
  isShaded?: boolean;
  /** A dialog darkens the whole page. */
  isDarkened?: boolean;
  /** What else lies at the entry price: an alert, a drawing in the position's own colour, or a stop-loss. */
  atEntry?: "alert" | "drawing" | "stop";
}

export function randomFrom(seed: number) {
  let state = Math.imul(seed + 1, 0x9e3779b1);
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let x = Math.imul(state ^ (state >>> 15), state | 1);
    x ^= x + Math.imul(x ^ (x >>> 7), x | 61);
    return ((x ^ (x >>> 14)) >>> 0) / 2 ** 32;
  };
  return { next, pick: <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]! };
}

/** A chart in one of countless looks, among the alerts, drawings and orders that a position can be mistaken for. */
export async function generateChart(
  seed: number,
  moment: Moment = {},
): Promise<{ picture: Picture; truth: Truth }> {
  // Only here can the memory of the charts before this one be freed.
  await setImmediate();
  const { tick = 0, position = "open", trade = 0 } = moment;
  const { next, pick } = randomFrom(seed);
  const [ownTheme, market, face] = [pick(THEMES), pick(MARKETS), pick(FACES)];
  const theme = moment.isRecoloured ? THEMES.at(THEMES.indexOf(ownTheme) - 2)! : ownTheme;
  const scale = pick([1, 1, 1.25, 1.5, 1.75, 2]);
  const { width: pixelsWide, height: pixelsHigh } = moment.size ?? {
    width: 900 * scale,
    height: 560 * scale,
  };
  const [width, height] = [pixelsWide / scale, pixelsHigh / scale];
  const canvas = createCanvas(pixelsWide, pixelsHigh);
  const context = canvas.getContext("2d");
  context.scale(scale, scale);
  context.textBaseline = "middle";
  const plot = { top: 36, right: width - 84, bottom: height - 28 };
  const fontSize = pick([11, 12, 12, 13, 14]) + (face.endsWith("Serif") ? 2 : 0);
  const pen = new Pen(
    context,
    scale,
    `${pick(["", "", "bold "])}${fontSize}px "${face}"`,
    fontSize,
    theme.ground,
    {
      look: pick(["size-filled", "size-filled", "filled", "outlined", "one-cell"] as const),
      padding: pick([5, 6, 8, 10]),
      height: fontSize + pick([6, 8, 10]),
      radius: pick([0, 2, 4]),
      hasCross: next() < 0.6,
      isSizeLast: next() < 0.15,
    },
  );
  const grouped = next() < 0.7;
  const format = (value: number, decimals: number) =>
    Math.abs(value).toLocaleString("en-US", {
      minimumFractionDigits: decimals,
      maximumFractionDigits: Math.max(3, decimals),
      useGrouping: grouped,
    });

  const spacing = pick([36, 48, 64]);
  const zero = height / 2 + next() * 20 + (position === "scrolled-away" ? height : 0);
  const priceAt = (y: number) => market.price + ((zero - y) / spacing) * market.step;
  const priceText = (y: number) => format(Number(priceAt(y).toFixed(market.decimals)), market.decimals);
  const axisFont = `${fontSize}px "${face}"`;
  pen.box(0, 0, width, height, theme.ground);
  if (moment.isShaded) pen.box(0, 0, plot.right, height, "#ff980022");
  for (let y = zero % spacing; y < plot.bottom - 8; y += spacing) {
    if (y < plot.top + 8) continue;
    pen.line(0, plot.right, y, theme.grid);
    pen.text(priceText(y), plot.right + 8, y, theme.text, axisFont);
  }
  for (let x = 60; x < plot.right; x += 110) {
    pen.box(x, plot.top, 1, plot.bottom - plot.top, theme.grid);
    pen.text(`${9 + Math.floor(x / 220)}:30`, x - 14, plot.bottom + 14, theme.text, axisFont);
  }
  pen.line(0, width, plot.bottom, theme.grid);

  const pitch = pick([5, 8, 12]);
  let close = height / 2;
  for (let x = 6; x < plot.right - 40; x += pitch) {
    const open = close;
    close +=
      (next() - 0.5) * 36 +
      (height / 2 - close) * 0.04 +
      (x + pitch >= plot.right - 40 ? (tick * 7) % 23 : 0);
    const colour = close < open ? GREEN : RED;
    pen.box(
      x + Math.floor((pitch - 2) / 2),
      Math.min(open, close) - next() * 12,
      1,
      Math.abs(open - close) + 12 + next() * 10,
      colour,
    );
    pen.box(x, Math.min(open, close), pitch - 2, Math.abs(open - close) + 1, colour);
  }
  pen.box(0, 0, width, plot.top, theme.panel);
  pen.text("Indicators      Alert      Replay", 220, 18, theme.text, axisFont);
  pen.text(
    `${market.symbol}  5m  O ${priceText(200)}  C ${priceText(close)}  +12.50 (+0.06%)`,
    12,
    plot.top + 16,
    theme.text,
    axisFont,
  );
  const tag = (y: number, colour: string) => {
    pen.box(plot.right, y - 9, 84, 18, colour);
    pen.text(priceText(y), plot.right + 8, y, "#ffffff", axisFont);
  };
  pen.line(0, plot.right, close, GREEN, [1, 3]);
  tag(close, GREEN);

  const slots = Array.from({ length: 9 }, (_, slot) => 84 + ((plot.bottom - 104) * slot) / 8 + next() * 8);
  const minus = pick(["−", "-"]);
  const [unit, before, after, decimals] = pick(UNITS);
  const amountText = (value: number) =>
    `${value < 0 ? minus : "+"}${before}${format(value, decimals)}${after}`;
  const anywhere = () => 20 + next() * (plot.right - 330);
  const ownSize = pick(SIZES) * pick([1, -1]);
  const size = trade % 2 ? -ownSize : ownSize;

  const clutter = [
    (y: number) =>
      pen.row([`${market.symbol} Crossing ${priceText(y)}`], anywhere(), y, "#787b86", plot.right, [4, 4]),
    (y: number) =>
      pen.row(
        [String(pick([1, 2, 10])), pick(["Buy Limit", "Sell Stop", "Limit"])],
        anywhere(),
        y,
        pick(["#2962ff", RED]),
        plot.right,
      ),
    (y: number) => pen.row(["Sell 3", `@ ${priceText(y)}`], anywhere(), y, RED, plot.right, [6, 3]),
    (y: number) => pen.row(["2", `${priceText(y)} USD`], anywhere(), y, "#2962ff", plot.right),
    (y: number) => pen.row(["Target: 25.00 (0.12%) 100, Amount: 1250"], anywhere() / 2, y, GREEN, plot.right),
    (y: number) => pen.row(["+1.25%"], anywhere(), y, "#9c27b0", plot.right),
    (y: number) => {
      pen.line(100, plot.right, y, ORANGE);
      pen.text(`0.618 (${priceText(y)})`, 110, y - 9, ORANGE, axisFont);
      tag(y, ORANGE);
    },
  ];
  for (const slot of [0, 2, 6, 8]) if (next() < 0.6) pick(clutter)(slots[slot]!);

  const entryY = slots[3 + ((pick([0, 1, 2]) + trade) % 3)]!;
  const worthOfOne = () => {
    const dollars = DOLLARS[unit];
    if (dollars) return (Math.abs(size) * (Math.abs(size) < 1000 ? market.worth : 1)) / dollars;
    return unit === "PERCENT" ? 100 / priceAt(entryY) : unit === "POINTS" ? 1 : 1 / market.tick;
  };
  /** What the position makes when the price stands at `y`. */
  const amountAt = (y: number) => {
    const value = (priceAt(y) - priceAt(entryY)) * Math.sign(size) * worthOfOne();
    return Number(value.toFixed(decimals)) + 0;
  };
  const pnl = amountAt(close);
  const [above, below] = [slots[1]!, slots[7]!];
  const levels = {
    takeProfit: next() < 0.6 ? amountAt(size > 0 ? above : below) : undefined,
    stopLoss: next() < 0.6 ? amountAt(size > 0 ? below : above) : undefined,
  };
  const left = anywhere();
  const colour = size > 0 ? pick(["#2962ff", "#1e88e5", "#7e57c2"]) : pick([RED, "#2962ff", "#d81b60"]);
  const [namesLevels, isTagged, lineFrom] = [next() < 0.5, next() < 0.5, next() < 0.3 ? left : 0];
  let right = left;
  if (position !== "none" && position !== "scrolled-away") {
    for (const [name, value, y, hue] of [
      ["TP", levels.takeProfit, size > 0 ? above : below, GREEN],
      ["SL", levels.stopLoss, size > 0 ? below : above, pick([ORANGE, RED])],
    ] as const)
      if (value !== undefined)
        pen.row([namesLevels ? name : format(size, 0), amountText(value)], left, y, hue, plot.right, [5, 4]);
    right = pen.row(
      [`${size < 0 ? minus : ""}${format(size, 0)}`, amountText(pnl)],
      left,
      entryY,
      colour,
      plot.right,
      [],
      lineFrom,
    );
    if (isTagged) tag(entryY, colour);
    if (position === "label-covered") pen.box(left - 6, entryY - 30, right - left + 12, 60, theme.panel);
    if (position === "line-covered") pen.box(0, entryY - 30, plot.right - 20, 60, theme.panel);
    if (moment.crosshair !== undefined)
      for (let y = plot.top; y < plot.bottom; y += 10)
        pen.box(left + (right - left) * moment.crosshair, y, 1, 6, "#9598a1");
    if (moment.crosshairBelow !== undefined)
      for (let x = 0; x < plot.right; x += 10) pen.box(x, entryY + moment.crosshairBelow, 6, 1, "#9598a1");
  }
  for (const [from, to] of [
    [0, left],
    [right, plot.right],
  ] as const) {
    if (moment.atEntry === "alert") pen.line(from, to, entryY, "#787b86", [4, 4]);
    if (moment.atEntry === "drawing") pen.line(from, to, entryY, colour);
  }
  if (moment.atEntry === "stop")
    pen.row([format(size, 0), amountText(0)], left, entryY, ORANGE, plot.right, [5, 4]);
  if (moment.isDarkened) pen.box(0, 0, width, height, "#00000080");
  for (const { kind, x, y } of moment.panels ?? []) {
    const lines = PANELS[kind](market.symbol, priceText(close));
    context.font = axisFont;
    const wide = Math.max(...lines.map((line) => context.measureText(line).width)) + 28;
    const [pitch, padding] = [fontSize + 7, lines.length > 1 ? 8 : 2];
    const high = lines.length * pitch + padding * 2;
    const [panelLeft, top] = [
      4 + x * (plot.right - wide - 8),
      plot.top + 4 + y * (plot.bottom - plot.top - high - 8),
    ];
    pen.box(panelLeft - 1, top - 1, wide + 2, high + 2, "#787b86");
    pen.box(panelLeft, top, wide, high, theme.panel);
    for (const [index, line] of lines.entries())
      pen.text(line, panelLeft + 14, top + padding + (index + 0.5) * pitch, theme.text, axisFont);
  }
  const held = { size, pnl, unit, entryPrice: priceAt(entryY), ...levels };
  return {
    picture: { width: canvas.width, height: canvas.height, pixels: canvas.data() },
    truth: { symbol: market.symbol, position: position === "open" ? held : undefined },
  };
}

interface RowStyle {
  look: "size-filled" | "filled" | "outlined" | "one-cell";
  padding: number;
  height: number;
  radius: number;
  hasCross: boolean;
  isSizeLast: boolean;
}

class Pen {
  constructor(
    private readonly context: SKRSContext2D,
    private readonly scale: number,
    private readonly font: string,
    private readonly fontSize: number,
    private readonly ground: string,
    private readonly style: RowStyle,
  ) {}

  box(x: number, y: number, width: number, height: number, colour: string): void {
    const snap = (value: number) => Math.round(value * this.scale) / this.scale;
    this.context.fillStyle = colour;
    this.context.fillRect(snap(x), snap(y), snap(width), snap(height));
  }

  line(from: number, to: number, y: number, colour: string, [dash, gap]: number[] = []): void {
    for (let x = from; x < to; x += dash ? dash + gap! : to)
      this.box(x, y - 0.5, dash ?? to - from, 1, colour);
  }

  text(text: string, x: number, y: number, colour: string, font = this.font): void {
    this.context.font = font;
    this.context.fillStyle = colour;
    this.context.fillText(text, x, y);
  }

  /** Answers where the row ends. */
  row(
    texts: string[],
    left: number,
    y: number,
    colour: string,
    lineEnd: number,
    dashes: number[] = [],
    lineFrom = 0,
  ): number {
    const { context, style } = this;
    const ordered = style.isSizeLast && style.look !== "one-cell" ? texts.toReversed() : texts;
    const cells = style.look === "one-cell" ? [ordered.join("  ")] : ordered;
    context.font = this.font;
    const widths = cells.map((text) => context.measureText(text).width + 2 * style.padding);
    const width = widths.reduce((sum, each) => sum + each, style.hasCross ? style.height : 0);
    const top = y - style.height / 2;
    const isFilled = style.look === "filled" || style.look === "one-cell";
    this.line(lineFrom, lineEnd, y, colour, dashes);
    context.beginPath();
    context.roundRect(left, top, width, style.height, style.radius);
    context.fillStyle = isFilled ? colour : this.ground;
    context.strokeStyle = colour;
    context.fill();
    context.stroke();
    let x = left;
    for (const [index, text] of cells.entries()) {
      const isSize = style.look === "size-filled" && text === texts[0] && dashes.length === 0;
      if (isSize) this.box(x, top, widths[index]!, style.height, colour);
      const tone = /^[−-].*\D$|^[−-]\D/.test(text) ? RED : text.startsWith("+") ? GREEN : colour;
      this.text(text, x + style.padding, y, isFilled || isSize ? "#ffffff" : tone);
      x += widths[index]!;
      if (x < left + width - 1) this.box(x, top, 1, style.height, isFilled ? "#ffffff66" : colour);
    }
    if (style.hasCross) {
      const [middle, arm] = [x + style.height / 2, this.fontSize * 0.3];
      context.beginPath();
      for (const slope of [arm, -arm]) {
        context.moveTo(middle - arm, y - slope);
        context.lineTo(middle + arm, y + slope);
      }
      context.strokeStyle = isFilled ? "#ffffff" : colour;
      context.stroke();
    }
    return left + width;
  }
}

/** Size, P&L and unit are the chart's to the last digit. */
export const isExact = (seen: ChartObservation, { position }: Truth): boolean =>
  seen.position === position?.size && seen.pnl === position?.pnl && seen.currency === position?.unit;
