/*
 * Paints a simulated market as the window of a charting program: bars, grid, candles, average,
 * fills, position and clock. The bars are drawn once, on a canvas of their own, and copied under
 * every picture; the rest is drawn anew from the market's state at the given second. One vertical
 * scale is worked out per picture and handed to the steps, so that their prices line up. The
 * painter remembers the last entry price and the middle of the visible prices between pictures, so
 * pictures should be painted in order. The same canvas is answered each time and painted over by
 * the next call.
 */
import type { Canvas, createCanvas, Path2D, SKRSContext2D } from "@napi-rs/canvas";
import { CANDLE_SECONDS, type Candle, dollars, type Market } from "./market.ts";

/**
 * `down` and `short` share one red, so a sold position and a falling candle look alike.
 */
const COLOR = {
  ground: "#131722",
  panel: "#1b202d",
  line: "#2a2f3d",
  grid: "#1e2433",
  text: "#c9ccd6",
  faint: "#7d8292",
  up: "#26b29a",
  down: "#f0525f",
  average: "#f2a93b",
  long: "#3d7eff",
  short: "#f0525f",
};
const FONT = "Inter, 'Segoe UI', 'Helvetica Neue', 'DejaVu Sans', sans-serif";

/** The drawing tools in the program's left bar. */
const TOOLS = [
  "M-7 0H7M0-7V7",
  "M-7 6L7-6",
  "M-7-5H7M-7 0H7M-7 5H7",
  "M-7 6L-2-4L3 3L7-6",
  "M-6-6H6V6H-6Z",
  "M0-7V7M-4-7H4",
];

/**
 * In units before enlargement, like the other lengths here.
 */
const CANDLE_SPACING = 12.75;
/** The room between the newest candle and the price axis, in candles. */
const ROOM_AHEAD = 6;
/**
 * Also the number of extra candles fetched to the left of the visible ones, so that the average
 * has a value from the first visible candle on.
 */
const AVERAGE_CANDLES = 9;
/** How far the visible prices move away when the position's line is out of sight, in visible ranges. */
const HIDDEN_SHIFT = 0.9;

/**
 * `y` turns a price into a height on the canvas, where a higher price gives a smaller number.
 * Prices outside `low` and `high` land outside the plot.
 */
interface Scale {
  low: number;
  high: number;
  y(price: number): number;
}

/** What the painter draws with: on a browser's page its own canvas, elsewhere the one of a package. */
export interface Drawing {
  createCanvas: typeof createCanvas;
  Path2D: typeof Path2D;
}

/** Draws one moment of the market as a charting program would show it. */
export class ChartPainter {
  private readonly canvas: Canvas;
  private readonly context: SKRSContext2D;
  /**
   * Has the full pixel size of the canvas and is copied without scaling.
   */
  private readonly frame: Canvas;
  private readonly width: number;
  private readonly height: number;
  private readonly plot: { left: number; top: number; right: number; bottom: number };
  /**
   * Outlives the position, and is replaced when another one is opened.
   */
  private lastEntry: number | undefined;
  /**
   * Undefined until the first picture, which takes its goal without easing.
   */
  private middle: number | undefined;

  /** `size` is in pixels; `scale` enlarges texts, lines and candles. */
  constructor(
    private readonly market: Market,
    private readonly drawing: Drawing,
    size: { width: number; height: number },
    private readonly scale: number,
  ) {
    this.canvas = drawing.createCanvas(size.width, size.height);
    this.context = this.canvas.getContext("2d");
    // Layout is done in enlarged units: 1920 by 1080 pixels at a scale of 1.5 are 1280 by 720
    // here, and the plot then ends at 1196 and 680.
    this.width = size.width / scale;
    this.height = size.height / scale;
    this.plot = { left: 48, top: 44, right: this.width - 84, bottom: this.height - 40 };
    // Must come last, as it reads the canvas, the sizes and the plot set above.
    this.frame = this.drawFrame();
  }

  /**
   * `now` is the wall clock in milliseconds, and `seconds` is the same moment in the market's own
   * time.
   */
  paint(now: number, seconds: number): Canvas {
    const { plot } = this;
    // A plot 1148 wide holds 90 candles, of which 84 are shown after the room ahead is taken off.
    const room = Math.floor((plot.right - plot.left) / CANDLE_SPACING) - ROOM_AHEAD;
    const candles = this.market.candlesUntil(seconds, room + AVERAGE_CANDLES);
    // The candles cut off here serve the average alone. At least one must remain, since the steps
    // below read the newest.
    const visible = candles.slice(AVERAGE_CANDLES);
    // Moves the remembered middle, so it must run once per picture.
    const scale = this.scaleFor(visible);
    const { context } = this;
    // The frame is already in pixels, so it is copied before the scale is set. It is opaque and
    // covers everything, which also wipes the last picture.
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.drawImage(this.frame, 0, 0);
    context.scale(this.scale, this.scale);

    // Grid and last price come before the clipping, because they write on the axes outside the
    // plot.
    this.drawGrid(visible, scale, now, seconds);
    this.drawLastPrice(visible.at(-1)!, scale, seconds);
    // Candles, arrows and lines may reach past the visible prices; the clipping holds them inside
    // the plot until the restore.
    context.save();
    context.beginPath();
    context.rect(plot.left, plot.top, plot.right - plot.left, plot.bottom - plot.top);
    context.clip();
    this.drawCandles(visible, scale);
    this.drawAverage(candles, scale);
    this.drawFills(visible, scale);
    this.drawPosition(scale, seconds);
    context.restore();
    this.drawLegend(visible.at(-1)!);
    this.drawClock(now);
    context.setTransform(1, 0, 0, 1, 0, 0);
    return this.canvas;
  }

  /**
   * Sets font, colour and alignment on every call, so callers need not restore them. The font
   * stays set afterwards, and the legend measures with it.
   */
  private text(
    text: string,
    x: number,
    y: number,
    color: string,
    font: string,
    align: "left" | "center" | "right" = "left",
  ) {
    this.context.font = `${font} ${FONT}`;
    this.context.fillStyle = color;
    this.context.textAlign = align;
    this.context.textBaseline = "middle";
    this.context.fillText(text, x, y);
  }

  /**
   * Shows as many decimals as the tick size has: 0.25 gives two, 1 gives none.
   */
  private price(value: number): string {
    const decimals = String(this.market.scenario.tickSize).split(".")[1]?.length ?? 0;
    return value.toLocaleString("en-US", {
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
    });
  }

  /** The visible prices follow the market smoothly, so that the picture never jumps. */
  private scaleFor(candles: Candle[]): Scale {
    const { position, positionHidden } = this.market;
    const prices = candles.flatMap((candle) => [candle.low, candle.high]);
    // Without a position the earlier entry price is kept.
    this.lastEntry = position?.entryPrice ?? this.lastEntry;
    // The entry price stays in view after the exit, too: the reader sees an exit only where the position stood.
    if (this.lastEntry !== undefined && !positionHidden) prices.push(this.lastEntry);
    const highest = Math.max(...prices);
    const lowest = Math.min(...prices);
    // Half the visible range. The prices fill about four fifths of the height, and at least 40
    // ticks are shown on either side, so a quiet market is not blown up: a tick of 0.25 gives at
    // least 10 points each way.
    const reach = Math.max((highest - lowest) * 0.62, this.market.scenario.tickSize * 40);
    // With a reach of 10 the goal rises by 18, which brings the centre of the market 8 below the
    // lower edge once the middle has followed.
    const goal = (highest + lowest) / 2 + (positionHidden ? reach * 2 * HIDDEN_SHIFT : 0);
    // Goes a fifth of the way with every picture: from 100 towards 110 it reaches 102, then 103.6.
    // The pace therefore depends on the number of pictures, not on time.
    this.middle = this.middle === undefined ? goal : this.middle + (goal - this.middle) * 0.2;
    const low = this.middle - reach;
    const high = this.middle + reach;
    return {
      low,
      high,
      // `high` falls on the top of the plot and `low` on its bottom.
      y: (price) => this.plot.top + ((high - price) / (high - low)) * (this.plot.bottom - this.plot.top),
    };
  }

  /**
   * The centre of a candle's slot, counted from the first visible candle: index 0 lies at 54.375.
   */
  private x(index: number): number {
    return this.plot.left + (index + 0.5) * CANDLE_SPACING;
  }

  /** What never changes: the program's own bars and buttons. */
  private drawFrame(): Canvas {
    // Uses a context of its own, so its translations and line styles do not reach the pictures.
    const frame = this.drawing.createCanvas(this.canvas.width, this.canvas.height);
    const context = frame.getContext("2d");
    context.scale(this.scale, this.scale);
    context.fillStyle = COLOR.ground;
    context.fillRect(0, 0, this.width, this.height);
    context.fillStyle = COLOR.panel;
    context.fillRect(0, 0, this.width, this.plot.top - 4);
    context.fillRect(0, 0, this.plot.left - 4, this.height);
    context.textBaseline = "middle";
    let x = 58;
    for (const [label, color, weight] of [
      [this.market.scenario.symbol, COLOR.text, 600],
      [`${CANDLE_SECONDS}s`, COLOR.text, 500],
      ["Indicators", COLOR.faint, 500],
      ["Alert", COLOR.faint, 500],
      ["Replay", COLOR.faint, 500],
    ] as const) {
      context.font = `${weight} 14px ${FONT}`;
      context.fillStyle = color;
      context.fillText(label, x, 20);
      // Leaves 18 after each label, and the divider stands in the middle of that gap.
      x += context.measureText(label).width + 18;
      context.fillStyle = COLOR.line;
      context.fillRect(x - 9, 11, 1, 18);
    }
    context.strokeStyle = COLOR.faint;
    context.lineWidth = 1.6;
    context.lineCap = "round";
    // The tools are drawn around the origin, so the origin itself moves down from one to the next.
    context.translate(22, 74);
    for (const tool of TOOLS) {
      context.stroke(new this.drawing.Path2D(tool));
      context.translate(0, 40);
    }
    return frame;
  }

  private drawGrid(candles: Candle[], scale: Scale, now: number, seconds: number): void {
    const { context } = this;
    const raw = (scale.high - scale.low) / 8;
    const magnitude = 10 ** Math.floor(Math.log10(raw));
    // Takes the first round step that is not below an eighth of the range: a range of 30 gives
    // 3.75, and so a step of 5. The magnitude is the power of ten at or below that eighth, so the
    // factor 10 is always enough.
    const step = [1, 2, 2.5, 5, 10].map((factor) => factor * magnitude).find((size) => size >= raw)!;
    context.fillStyle = COLOR.grid;
    // Begins at the first multiple of the step in view, so lines stay on round prices while the
    // scale moves.
    for (let price = Math.ceil(scale.low / step) * step; price < scale.high; price += step) {
      const y = Math.round(scale.y(price));
      // Keeps the price labels clear of the plot's upper and lower ends.
      if (y < this.plot.top + 8 || y > this.plot.bottom - 8) continue;
      // Needed on every round, since writing the label changed the fill colour.
      context.fillStyle = COLOR.grid;
      context.fillRect(this.plot.left, y, this.plot.right - this.plot.left, 1);
      this.text(this.price(price), this.plot.right + 10, y, COLOR.faint, "12px");
    }
    for (const [index, candle] of candles.entries()) {
      // Chosen by the candle's time and not by its index, so a line travels left with its candle.
      if (Math.round(candle.at / CANDLE_SECONDS) % 12 !== 0) continue;
      const x = Math.round(this.x(index));
      context.fillStyle = COLOR.grid;
      context.fillRect(x, this.plot.top, 1, this.plot.bottom - this.plot.top);
      // Counts back from the present: a candle that began 60 seconds ago is labelled with `now`
      // less 60,000 milliseconds.
      const time = new Date(now + (candle.at - seconds) * 1000);
      this.text(time.toLocaleTimeString("en-GB"), x, this.plot.bottom + 15, COLOR.faint, "12px", "center");
    }
    context.fillStyle = COLOR.line;
    context.fillRect(this.plot.right, this.plot.top, 1, this.plot.bottom - this.plot.top);
    context.fillRect(this.plot.left, this.plot.bottom, this.width - this.plot.left, 1);
  }

  private drawCandles(candles: Candle[], scale: Scale): void {
    const { context } = this;
    const width = CANDLE_SPACING * 0.68;
    // Volumes are measured against the busiest visible candle, so all bars change height when it
    // scrolls out of view.
    const busiest = Math.max(...candles.map((candle) => candle.volume));
    for (const [index, candle] of candles.entries()) {
      const x = this.x(index);
      const color = candle.close >= candle.open ? COLOR.up : COLOR.down;
      const volume = (candle.volume / busiest) * 84;
      context.fillStyle = color;
      // Applies to the volume bar alone. It must return to 1 before the wick, or all that follows
      // would be pale too.
      context.globalAlpha = 0.26;
      context.fillRect(x - width / 2, this.plot.bottom - volume, width, volume);
      context.globalAlpha = 1;
      context.fillRect(x - 0.6, scale.y(candle.high), 1.2, scale.y(candle.low) - scale.y(candle.high));
      // The greater price is the upper edge, whichever way the candle went.
      const top = scale.y(Math.max(candle.open, candle.close));
      const bottom = scale.y(Math.min(candle.open, candle.close));
      // A candle that closes where it opened still shows as a thin line.
      context.fillRect(x - width / 2, top, width, Math.max(1.2, bottom - top));
    }
  }

  /**
   * Takes the extra candles as well, unlike the other steps. Index 9 is the first visible candle,
   * and its average covers the closes of candles 1 to 9.
   */
  private drawAverage(candles: Candle[], scale: Scale): void {
    const { context } = this;
    context.beginPath();
    for (let index = AVERAGE_CANDLES; index < candles.length; index++) {
      let sum = 0;
      for (let back = 0; back < AVERAGE_CANDLES; back++) sum += candles[index - back]!.close;
      // On an empty path the first `lineTo` only sets the starting point.
      context.lineTo(this.x(index - AVERAGE_CANDLES), scale.y(sum / AVERAGE_CANDLES));
    }
    context.strokeStyle = COLOR.average;
    context.lineWidth = 1.6;
    context.stroke();
  }

  /** An arrow below the candle in which was bought, or above the one in which was sold. */
  private drawFills(candles: Candle[], scale: Scale): void {
    const { context } = this;
    for (const { at, quantity } of this.market.fills) {
      // The last candle that began no later than the fill. For a fill older than the visible
      // candles the index is -1, there is no candle, and the arrow is left out.
      const index = candles.findLastIndex((candle) => candle.at <= at);
      const candle = candles[index];
      if (!candle) continue;
      // For a purchase with the candle's low at 300 the tip lies at 308 and the base at 316. For a
      // sale everything is mirrored above the high.
      const [tip, down] = quantity > 0 ? [scale.y(candle.low) + 8, 1] : [scale.y(candle.high) - 8, -1];
      const x = this.x(index);
      context.fillStyle = quantity > 0 ? COLOR.long : COLOR.short;
      context.beginPath();
      context.moveTo(x, tip);
      context.lineTo(x + 6, tip + 8 * down);
      context.lineTo(x - 6, tip + 8 * down);
      context.fill();
    }
  }

  private drawPosition(scale: Scale, seconds: number): void {
    const { position, positionHidden, scenario } = this.market;
    if (!position || positionHidden) return;
    const profit = this.market.profit(seconds);
    // Money per point of price, negative for a sold position, which turns the directions round by
    // itself. With -2 at 50 a point it is -100: an amount of 500 lies 5 points below the entry,
    // and one of -300 lies 3 above.
    const perPoint = position.quantity * scenario.pointValue;
    const line = position.quantity > 0 ? COLOR.long : COLOR.short;
    for (const [name, amount, color] of [
      ["TP", position.takeProfit, COLOR.up],
      ["SL", position.stopLoss, COLOR.down],
    ] as const)
      if (amount !== undefined)
        this.drawOrder(scale, position.entryPrice + amount / perPoint, color, [name, dollars(amount)], true);
    // Drawn last, so the entry stays on top where the lines or labels meet.
    this.drawOrder(scale, position.entryPrice, line, [String(position.quantity), dollars(profit)], false);
  }

  private drawOrder(
    scale: Scale,
    price: number,
    color: string,
    labels: [string, string],
    dashed: boolean,
  ): void {
    const { context } = this;
    const y = Math.round(scale.y(price)) + 0.5;
    context.strokeStyle = color;
    context.lineWidth = 1.2;
    context.setLineDash(dashed ? [5, 4] : []);
    context.beginPath();
    context.moveTo(this.plot.left, y);
    context.lineTo(this.plot.right, y);
    context.stroke();
    // Back to a solid line, or the label's border would be dashed as well.
    context.setLineDash([]);

    // Must match the font used for the two texts below, since the label's width is measured with
    // it.
    context.font = `600 13px ${FONT}`;
    const [first, second] = labels;
    const firstWidth = context.measureText(first).width + 16;
    const width = firstWidth + context.measureText(second).width + 18;
    const left = this.plot.right - width - 150;
    context.fillStyle = COLOR.ground;
    context.beginPath();
    context.roundRect(left, y - 12, width, 24, 4);
    context.fill();
    context.stroke();
    context.fillStyle = color;
    context.beginPath();
    // Rounds the left corners only, as the right side adjoins the second text.
    context.roundRect(left, y - 12, firstWidth, 24, [4, 0, 0, 4]);
    context.fill();
    this.text(first, left + firstWidth / 2, y, "#ffffff", "600 13px", "center");
    // The colour follows the text's first character, which must be the typographic minus and not a
    // hyphen to count as a loss. Zero counts as a gain.
    const gain = second.startsWith("−") ? COLOR.down : COLOR.up;
    this.text(second, left + firstWidth + 9, y, gain, "600 13px");
  }

  private drawLegend(candle: Candle): void {
    const { scenario } = this.market;
    const color = candle.close >= candle.open ? COLOR.up : COLOR.down;
    const title = `${scenario.name} · ${CANDLE_SECONDS}s`;
    this.text(title, this.plot.left + 12, this.plot.top + 20, COLOR.text, "500 15px");
    // Measures with the font that writing the title has just set, so no other text may come
    // between. The values below do the same.
    let x = this.plot.left + 28 + this.context.measureText(title).width;
    for (const [letter, value] of [
      ["O", candle.open],
      ["H", candle.high],
      ["L", candle.low],
      ["C", candle.close],
    ] as const) {
      this.text(letter, x, this.plot.top + 20, COLOR.faint, "13px");
      this.text(this.price(value), x + 13, this.plot.top + 20, color, "13px");
      x += this.context.measureText(this.price(value)).width + 24;
    }
  }

  private drawLastPrice(candle: Candle, scale: Scale, seconds: number): void {
    const y = Math.round(scale.y(candle.close));
    // Nothing is clipped at this point, so a price out of view has to be skipped here.
    if (y < this.plot.top || y > this.plot.bottom) return;
    const { context } = this;
    const color = candle.close >= candle.open ? COLOR.up : COLOR.down;
    context.strokeStyle = color;
    context.lineWidth = 1;
    context.setLineDash([2, 3]);
    context.beginPath();
    context.moveTo(this.plot.left, y + 0.5);
    context.lineTo(this.plot.right, y + 0.5);
    context.stroke();
    context.setLineDash([]);
    context.fillStyle = color;
    context.beginPath();
    // Reaches from 11 above the line to 25 below it, which makes room for the price and the
    // countdown under it.
    context.roundRect(this.plot.right + 1, y - 11, this.width - this.plot.right - 3, 36, 3);
    context.fill();
    // Rounded up, so the countdown shows 1 until the candle's last second is over. The text below
    // has room for one digit, which suits candles shorter than ten seconds.
    const left = Math.ceil(CANDLE_SECONDS - (seconds - candle.at));
    this.text(this.price(candle.close), this.plot.right + 10, y, "#ffffff", "600 12px");
    this.text(`00:0${left}`, this.plot.right + 10, y + 15, "#ffffffcc", "11px");
  }

  private drawClock(now: number): void {
    // Cuts the time of day out of the ISO text down to tenths of a second, as in "12:34:56.7 UTC".
    // Further digits are dropped, not rounded.
    this.text(
      new Date(now).toISOString().slice(11, 21).concat(" UTC"),
      this.width - 14,
      20,
      COLOR.faint,
      "500 13px",
      "right",
    );
  }
}
