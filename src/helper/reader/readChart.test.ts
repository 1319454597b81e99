import { join } from "node:path";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { expect, test } from "vitest";
import { Confirmation } from "../watching/confirmation.ts";
import { readChart, type Scan } from "./readChart.ts";
import type { Sighting } from "./roles/entries.ts";
import type { Anchor } from "./roles/heldPosition.ts";
import {
  generateChart,
  isExact,
  type Moment,
  type Panel,
  randomFrom,
  type Truth,
} from "./testing/generatedChart.ts";
import { recognize } from "./text/recognize.ts";
import { TextReader } from "./text/textReader.ts";

const SLOW = { timeout: 180_000 };
const seeds = (first: number, count: number) => Array.from({ length: count }, (_, index) => first + index);

const reader = new TextReader(recognize);

/** The sizes that are believed while the chart goes through these moments, each with its moment's index. */
async function watch(seed: number, moments: Moment[]): Promise<[number, number][]> {
  const confirmation = new Confirmation();
  const believed: [number, number][] = [];
  let earlier: Sighting[] = [];
  for (const [at, moment] of moments.entries()) {
    const { picture, truth } = await generateChart(seed, moment);
    const scan = readChart(
      { picture, title: truth.symbol, held: confirmation.held?.anchor, earlier },
      reader,
    );
    earlier = scan.sightings;
    const { reading } = confirmation.judge(scan, at * 750);
    if (reading) believed.push([reading.position, at]);
  }
  return believed;
}
const times = (count: number, moment: Moment): Moment[] => Array(count).fill(moment);

async function pictureOf(name: string) {
  const image = await loadImage(join(import.meta.dirname, `testing/${name}.png`));
  const { width, height } = image;
  const canvas = createCanvas(width, height);
  canvas.getContext("2d").drawImage(image, 0, 0);
  return { width, height, pixels: canvas.data() };
}

test("one scan reads nearly every position exactly, and what it reads is on the chart", SLOW, async () => {
  const scans = [];
  for (const seed of seeds(0, 20)) {
    const { picture, truth } = await generateChart(seed);
    scans.push({ truth, ...readChart({ picture }, reader) });
  }
  const whole = scans.filter(
    ({ observation, symbol, truth }) =>
      isExact(observation, truth) &&
      symbol === truth.symbol &&
      observation.takeProfit?.value === truth.position!.takeProfit &&
      observation.stopLoss?.value === truth.position!.stopLoss &&
      Math.abs(observation.entryPrice! - truth.position!.entryPrice) <= observation.entryPriceTolerance!,
  );
  expect(whole.length).toBeGreaterThanOrEqual(18);
  expect(
    scans.filter(({ observation, truth }) => observation.detected && !isExact(observation, truth)),
  ).toEqual([]);
});

test.each([
  ["axis-near-its-border", { position: -40, pnl: -800.73, entryPrice: expect.closeTo(71.02, 1) }, "CL1!"],
  ["text-touching-its-border", { position: 1.25, pnl: 2189.28 }],
  ["quotes-beside-a-tag", { position: undefined }],
  ["quotes-beside-a-line", { position: undefined }],
  ["quotes-beside-a-pane", { position: undefined }],
  ["border-under-a-label", { position: undefined }],
  ["price-behind-the-row", { position: -4, pnl: 16, currency: "TICKS" }],
  ["target-on-a-solid-line", { position: undefined }],
  ["dashed-border", { position: 0.08, pnl: 4309.02 }],
  ["bare-text-over-candles", { position: 12, pnl: 226.9, currency: "GBP" }, "EURUSD"],
  ["bare-text-across-candles", { position: -1.5, pnl: 618.11 }],
  ["bare-text-in-two-colours", { position: -3, pnl: 96.19 }],
  ["bare-text-between-two-lines", { position: -4 }, "MNQ1!"],
  ["unsmoothed-text", { position: 3, pnl: 227.06 }, "EURUSD"],
  ["unsmoothed-text-behind-a-ticket", { textSnippets: ["SELL 1.50, 1 272.00 USD"] }, "XAUUSD"],
  ["bare-minus-of-three-pixels", { position: -2, pnl: 9.08 }],
  ["bare-minus-on-its-line", { position: 5, pnl: -1.57, currency: "EUR" }, "AAPL"],
  ["wide-blank-behind-the-size", { position: -2, pnl: 427.5 }],
  ["bare-amount-under-a-panel", { position: undefined }],
  ["line-shining-through-its-text", { position: -25, pnl: -750.5 }],
  ["line-through-its-own-text", { position: 1.5, pnl: -0.07, currency: "PERCENT" }, "EURUSD"],
  ["label-beside-its-tag", { position: 1, pnl: 1137.5, entryPrice: 6900 }],
  ["label-far-from-its-tag", { position: 3, pnl: 1770, entryPrice: 2514.4 }, "RTY1!"],
  ["line-shining-through-a-label", { position: 0.5, pnl: 0.31 }],
  ["candles-shining-through-a-label", { position: 3, pnl: -27.23 }],
  ["stop-beside-a-lower-row", { position: -2.2, pnl: 13.27 }],
  ["strong-grid-beside-a-label", { position: -7, pnl: -31.65 }],
  ["grey-text-over-candles", { position: 2, pnl: -3089.53 }],
  ["dashed-line-under-its-text", { position: 2.35, pnl: 252.67 }],
  ["pointed-end", { position: -3, evidence: ["3 Short", "(115.54 GBP)"] }],
  ["minus-on-the-colour-of-its-line", { position: -9, pnl: 2570.82 }],
  ["minus-on-a-darkened-page", { position: -1, pnl: 31 }],
  ["minus-beside-a-soft-digit", { position: -30, pnl: -2 }],
  ["minus-beside-a-filled-amount", { position: -3, pnl: 95.49 }],
  ["green-line-through-its-label", { position: -5, pnl: 0.03, currency: "PERCENT" }, "MNQ1!"],
  ["reverse-button", { position: -7, pnl: -403.67 }],
  ["line-ending-before-the-size", { position: expect.toBeOneOf([9, undefined]) }],
  ["line-between-two-chips", { position: -8, pnl: 21 }],
  ["cents-apart-from-their-money", { position: -0.05, pnl: 9.36 }],
  ["pale-chips", { position: 2, pnl: 200 }],
  ["chips-with-faint-borders", { position: -0.2, pnl: 10 }, "EURUSD"],
  ["minus-on-a-dotted-line", { position: -2, pnl: -362.5 }],
  ["round-letters", { position: -50, stopLoss: expect.objectContaining({ value: 2 }) }],
  ["round-ends", { position: -0.75, pnl: 1.4 }],
  ["size-box-below-its-amount", { position: -8, pnl: 1120 }, "NQ1!"],
  ["faint-comma", { position: expect.toBeOneOf([2500, undefined]) }],
  ["large-soft-labels", { position: -10, pnl: -1529.5, entryPrice: 2604.27 }, "GC1!"],
  ["points-after-thousands", { position: 2, entryPrice: 18724 }, "FDAX1!"],
  ["prices-below-zero", { visiblePriceLow: expect.closeTo(-12.7, 1) }],
  ["axis-in-large-letters", { visiblePriceLow: expect.closeTo(71.084, 3) }],
  ["faint-labels", { visiblePriceLow: expect.closeTo(5990.5, 1) }],
  ["rounded-prices", { position: 2, entryPrice: 6003, entryPriceTolerance: 0.5 }],
  ["axis-of-another-chart", { position: 2, pnl: -32, entryPrice: 5957.25 }],
  ["border-far-from-its-prices", { position: -3, pnl: 1510.5, entryPrice: 20_082 }],
  ["size-apart-from-its-amount", { position: -2.75, pnl: 6.7, currency: "PERCENT" }],
  ["name-apart-from-its-amount", { position: 2.5, takeProfit: expect.objectContaining({ value: 163.92 }) }],
  ["dotted-line-of-a-level", { position: 2, stopLoss: expect.objectContaining({ value: -49.8 }) }],
  ["notification-over-the-axis", { priceAxisReadable: true }],
  ["indicator-below-its-chart", { visiblePriceHigh: expect.closeTo(21_615, -1) }],
  ["solid-crosshair", { position: -12, pnl: 1222.22, currency: "EUR" }, "CL1!"],
  ["coloured-crosshair-on-a-minus", { position: 3, pnl: -231 }, "MNQH7"],
  ["crosshair-behind-a-row", { position: 3, pnl: 600 }],
  ["row-pushed-off-its-line", { entryPrice: expect.toBeOneOf([71.23, undefined]) }],
  ["quotes-level-with-the-price", { position: 2, pnl: -22 }, "MNQH7"],
  ["price-line-in-the-colour-of-the-amount", { position: 6, pnl: -60 }, "GCG7"],
  ["ticket-beyond-the-axis", { takeProfit: expect.objectContaining({ value: 12 }) }, "DAX"],
  [
    "ticket-under-a-notification",
    { position: 6, takeProfit: expect.objectContaining({ value: 3450 }), stopLoss: undefined },
    "NQ1!",
  ],
  ["tags-over-two-labels", { visiblePriceLow: expect.closeTo(20_295.4, 0) }, "DAX"],
  ["last-price-over-the-top-label", { position: -3, pnl: -75, visiblePriceHigh: expect.closeTo(21_520, -1) }],
  ["tag-cut-by-the-border-of-its-pane", { visiblePriceLow: expect.closeTo(401.88, 1) }, "TSLA"],
])("a chart drawn by a browser: %s", SLOW, async (name, expected, title = "ES1!") => {
  const { observation } = readChart({ picture: await pictureOf(name), title }, reader);
  expect({ position: undefined, entryPrice: undefined, ...observation }).toMatchObject(expected);
});

test.each([
  ["last-price-beside-the-entry", 1.27311],
  ["last-price-four-pixels-away", 189.23],
  ["last-price-six-pixels-away", 1.08445],
  ["last-price-below-a-short-line", 2651],
  ["last-price-below-a-dashed-line", 6129],
  ["last-price-three-pixels-away", 18_706],
])(
  "the tolerance covers the entry although another line may be taken for the row's: %s",
  SLOW,
  async (name, entryPrice) => {
    const picture = await pictureOf(name);
    const earlier = readChart({ picture }, reader).sightings.map((seen) => ({ ...seen, isLive: true }));
    const { observation } = readChart({ picture, earlier }, reader);
    expect(Math.abs(observation.entryPrice! - entryPrice)).toBeLessThanOrEqual(
      observation.entryPriceTolerance!,
    );
  },
);

test(
  "the visible prices go on beyond labels that are cut or covered, and end above the times",
  SLOW,
  async () => {
    const { observation } = readChart({ picture: await pictureOf("axis-with-covered-labels") }, reader);
    expect(observation.visiblePriceLow).toBeCloseTo(70.493, 2);
    expect(observation.visiblePriceHigh).toBeCloseTo(71.752, 2);
  },
);

test("an amount is not cut at the blank between its thousands", SLOW, async () => {
  const { observation } = readChart({ picture: await pictureOf("thousands-at-the-border") }, reader);
  expect(observation.position).toBe(-2);
  expect(observation.takeProfit?.value).toBe(6338.91);
});

test("prices keep their first digit where these stand above each other at the steps of a dashed line", () => {
  const canvas = createCanvas(800, 560);
  const pen = canvas.getContext("2d");
  pen.fillStyle = "#061010";
  pen.fillRect(0, 0, 800, 560);
  pen.fillStyle = "#454b4b";
  pen.font = "12px DejaVu Sans";
  for (let step = 0; step < 20; step++)
    pen.fillText(`${(190.2 - step / 10).toFixed(2)}`, 740, 40 + step * 26);
  const picture = { width: 800, height: 560, pixels: canvas.data() };
  expect(readChart({ picture }, reader).observation.visiblePriceHigh).toBeCloseTo(190.3, 0);
});

test("a tag that fits its text closely is read as one", SLOW, async () => {
  const { tags } = readChart({ picture: await pictureOf("closely-fitting-tags"), title: "ES1!" }, reader);
  expect(tags!.map(({ price }) => price)).toEqual(expect.arrayContaining([6018, 6006.75, 6002, 5990]));
});

test("a label of the axis is no tag", SLOW, async () => {
  const { tags } = readChart({ picture: await pictureOf("labels-around-a-tag"), title: "SOFI" }, reader);
  expect(tags!.map(({ price }) => price)).toEqual([12.45]);
});

test("a position stays open when its line shows again from under the last price's", SLOW, async () => {
  const held = readChart({ picture: await pictureOf("price-line-over-the-entry") }, reader).anchor;
  expect(held).toBeDefined();
  const { anchor, isGone } = readChart(
    { picture: await pictureOf("price-line-back-in-the-text"), held },
    reader,
  );
  expect({ anchor, isGone }).toEqual({ anchor: undefined, isGone: false });
});

test("a line that has turned red under an unreadable row is still the position's", SLOW, async () => {
  const line = { y: 50.5, colour: 0x819908, ground: 0, isSolid: true, left: 0, length: 500 };
  const held = { line, left: 400, x: 480, textHeight: 12 };
  const picture = await pictureOf("blurred-row-turned-red");
  expect(readChart({ picture, held }, reader).observation.positionLinePresent).toBe(true);
  const blue = { ...held, line: { ...line, colour: 0xff6229 } };
  expect(readChart({ picture, held: blue }, reader).observation.positionLinePresent).toBe(false);
});

test.each([
  ["its page is darkened, and its prices are misread", "darkened-prices", 196.5, 0xff6229, { pnl: 350 }],
  ["its line is too faint beside a dialog", "faint-line-beside-a-dialog", 349.5, 0x4536f2, {}],
])("a position stays open while %s", SLOW, async (_, name, y, colour, seen) => {
  const line = { y, colour, ground: 0x221713, isSolid: true, left: 0, length: 840 };
  const held = {
    symbol: "ES1!",
    line,
    left: 60,
    x: 200,
    textHeight: 11,
    entryPrice: 6002.5,
    hasPrices: true,
  };
  const { observation, isGone } = readChart({ picture: await pictureOf(name), title: "ES1!", held }, reader);
  expect({ ...observation, isGone }).toMatchObject({ ...seen, isGone: false });
});

/** The labels of an axis with a price for each pixel. */
function writePrices(pen: CanvasRenderingContext2D, ...heights: number[]): void {
  for (const y of heights) pen.fillText(`${5100 - y}.00`, 735, y + 5);
}

/** Reads a chart on which a position was held, and which now shows what `draw` puts there. */
function placeOfHeld(
  draw: (pen: CanvasRenderingContext2D) => void,
  entry: Partial<Anchor> & { price?: number; colour?: number } = {},
) {
  const canvas = createCanvas(800, 200);
  const pen = canvas.getContext("2d") as unknown as CanvasRenderingContext2D;
  pen.fillStyle = "#ffffff";
  pen.fillRect(0, 0, 800, 200);
  pen.font = "13px Inter";
  pen.fillStyle = "#333333";
  pen.fillText("Positions", 20, 190);
  draw(pen);
  const { colour = 0xff6229, price: entryPrice, x = 780, ...seen } = entry;
  const line = { y: 100.5, colour, ground: 0xffffff, isSolid: true, left: 0, length: 800 };
  const held = { line, isOwnLine: true, left: x - 80, x, textHeight: 12, entryPrice, ...seen };
  return readChart({ picture: { width: 800, height: 200, pixels: canvas.data() }, held }, reader);
}

test("a position stays open under a crosshair on its line, and ends when only the crosshair is left", () => {
  const crosshair = (pen: CanvasRenderingContext2D) => {
    pen.fillStyle = "#4a4a4a";
    for (let x = 0; x < 800; x += 8) pen.fillRect(x, 100, 4, 1);
  };
  const covered = placeOfHeld((pen) => {
    pen.fillStyle = "#2962ff";
    pen.fillRect(0, 100, 800, 1);
    crosshair(pen);
  });
  expect(covered).toMatchObject({ isGone: false, observation: { positionLinePresent: true } });
  expect(placeOfHeld(crosshair).isGone).toBe(true);
});

test("a position stays open whose text runs into that of its stop-loss at the entry price", () => {
  const scan = placeOfHeld((pen) => {
    pen.fillStyle = "#f23645";
    for (let x = 0; x < 800; x += 8) pen.fillRect(x, 100, 4, 1);
    pen.fillText("SL +0.00 USD", 560, 95);
    pen.fillStyle = "#2962ff";
    pen.fillText("BUY 2, +35.00 USD", 650, 95);
  });
  expect(scan).toMatchObject({ isGone: false, observation: { positionLinePresent: true } });
});

test("a position that is closed where it was entered ends, although the last price has its tag there", () => {
  const scan = placeOfHeld(
    (pen) => {
      writePrices(pen, 20, 60, 140, 180);
      pen.fillStyle = "#089981";
      for (let x = 0.15; x < 730; x += 2) pen.fillRect(x, 100, 1, 1);
      pen.fillRect(730, 91, 70, 19);
      pen.fillStyle = "#ffffff";
      pen.fillText("5000.00", 735, 105);
    },
    { price: 5000, colour: 0x4536f2 },
  );
  expect(scan).toMatchObject({ isGone: true, observation: { priceAxisReadable: true } });
});

test.each(["#4caf50", "#22c55e", "#26a69a"])(
  "a position in red stays open where its line has turned green: %s",
  (green) => {
    const draw = (pen: CanvasRenderingContext2D) => {
      pen.fillStyle = green;
      pen.fillRect(0, 100, 800, 1);
    };
    expect(placeOfHeld(draw, { colour: 0x4536f2 }).isGone).toBe(false);
  },
);

test("a position ends although its place lies in a zone that was drawn onto the chart", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    pen.fillStyle = "#e4ddf6";
    pen.fillRect(260, 70, 280, 40);
  };
  expect(placeOfHeld(draw, { x: 500 }).isGone).toBe(true);
});

test("the prices of an order book beside the chart do not tell that a position is gone", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    pen.fillRect(600, 0, 2, 200);
    writePrices(pen, 20, 60, 100, 140, 180);
  };
  const entry = { price: 5000, hasPrices: true };
  expect(placeOfHeld(draw, entry)).toMatchObject({ isGone: true });
  expect(placeOfHeld(draw, { ...entry, x: 500 })).toMatchObject({ isGone: false });
});

test.each([
  ["below its chart, also where the times there stand close together", 4955],
  ["so far that the chart's end cuts its row off", 4972],
])("a position stays open that is scrolled %s", (_, price) => {
  const scan = placeOfHeld(
    (pen) => {
      writePrices(pen, 20, 50, 80, 110);
      for (let at = 0; at < 17; at++) pen.fillText(`${at + 3}:00`, 10 + at * 41, 150);
    },
    { price },
  );
  expect(scan).toMatchObject({ isGone: false, observation: { positionOffScreen: true } });
});

test("the border of a label that is not legible is no line that was drawn there and has outlived the position", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    writePrices(pen, 20, 60, 140, 180);
    pen.strokeStyle = "#2962ff";
    pen.strokeRect(410.5, 90.5, 100, 20);
    pen.fillStyle = "#2962ff";
    pen.fillRect(511, 100, 220, 1);
  };
  expect(placeOfHeld(draw, { price: 5000, x: 500, tolerance: 10 }).isGone).toBe(false);
});

test("a position ends although a label that was there before stands on a line like its own", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    pen.fillStyle = "#2962ff";
    pen.fillRect(0, 40, 690, 1);
    pen.fillText("Sweep 2R", 700, 45);
  };
  expect(placeOfHeld(draw)).toMatchObject({ isGone: false });
  expect(placeOfHeld(draw, { others: [{ y: 40.5 }] })).toMatchObject({ isGone: true });
});

test("a position ends although another line in a colour like its own runs close to its place, as before", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    writePrices(pen, 20, 60, 140, 180);
    pen.fillStyle = "#2980ff";
    for (let x = 0; x < 730; x += 3) pen.fillRect(x, 94, 1, 1);
  };
  const line = { y: 100.5, colour: 0xff6229, ground: 0xffffff, isSolid: false, left: 0, length: 800 };
  const entry = { price: 5000, tolerance: 8, line };
  expect(placeOfHeld(draw, entry)).toMatchObject({ isGone: false });
  expect(placeOfHeld(draw, { ...entry, others: [{ y: 94.5, price: 5006 }] })).toMatchObject({ isGone: true });
});

test("a position ends although a drawn line and the chart's frame enclose its place like a panel", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    pen.fillStyle = "#cccccc";
    for (const [x, y, width, height] of [
      [0, 0, 800, 4],
      [0, 196, 800, 4],
      [0, 0, 4, 200],
      [796, 0, 4, 200],
    ] as const)
      pen.fillRect(x, y, width, height);
    pen.fillStyle = "#7e57c2";
    pen.fillRect(4, 40, 792, 1);
    pen.fillStyle = "#333333";
    writePrices(pen, 33, 60, 140, 180);
  };
  expect(placeOfHeld(draw, { price: 5000 })).toMatchObject({ isGone: true });
});

test("a position ends although a table below the chart has a line like its own", () => {
  const draw = (pen: CanvasRenderingContext2D) => {
    writePrices(pen, 20, 50, 80, 110);
    pen.fillStyle = "#dddddd";
    pen.fillRect(10, 140, 780, 58);
    pen.fillStyle = "#2962ff";
    pen.fillRect(20, 182, 700, 1);
    pen.fillStyle = "#333333";
    pen.fillText("No open positions", 30, 170);
  };
  expect(placeOfHeld(draw, { price: 5030 })).toMatchObject({ isGone: true });
});

test("a position stays open under a dialog that lies over the middle of the prices, too", () => {
  const scan = placeOfHeld(
    (pen) => {
      writePrices(pen, 20, 60, 140, 180);
      pen.fillStyle = "#dddddd";
      pen.fillRect(240, 75, 555, 50);
      pen.fillStyle = "#333333";
      pen.fillText("Close position", 260, 95);
    },
    { price: 5000 },
  );
  expect(scan).toMatchObject({ isGone: false, observation: { priceAxisReadable: true } });
});

test("where the prices are hidden, only a position that was read without them can be missing", () => {
  const candles = (pen: CanvasRenderingContext2D) => {
    for (let x = 0; x < 700; x += 7) pen.fillRect(x, 20 + (x % 50), 4, 60);
  };
  const lookWith = (hasPrices: boolean) => placeOfHeld(candles, { price: 5000, hasPrices });
  expect(lookWith(true)).toMatchObject({ isGone: false, isMissing: undefined, hasChart: true });
  expect(lookWith(false)).toMatchObject({ isGone: false, isMissing: true, hasChart: true });
  expect(placeOfHeld(() => undefined, { price: 5000, hasPrices: true }).hasChart).toBe(false);
});

test.each([
  ["narrow-end-of-a-symbol", "ES1!"],
  ["quotes-beside-the-chart", "RTY1!"],
  ["comma-behind-a-symbol", "EURUSD"],
  ["mark-behind-a-symbol", "ES1!"],
])("the legend tells the symbol: %s", SLOW, async (name, symbol) => {
  expect(readChart({ picture: await pictureOf(name) }, reader).symbol).toBe(symbol);
});

test.each([
  [2, 0.1913],
  [14, 0.7727],
  [8, 0.8653],
])(
  "digits that cling to a crosshair are not left out of their number (%i)",
  SLOW,
  async (seed, crosshair) => {
    const { picture, truth } = await generateChart(seed, { crosshair });
    const { observation } = readChart({ picture, title: truth.symbol }, reader);
    expect(observation.detected).toBe(isExact(observation, truth));
  },
);

test("a loss keeps its minus where its red is nearly that of the line", async () => {
  const { picture, truth } = await generateChart(3001, { trade: 1 });
  expect(isExact(readChart({ picture }, reader).observation, truth)).toBe(true);
});

test("a row under a crosshair is mostly read exactly, and never wrongly", SLOW, async () => {
  const scans = [];
  for (const crosshair of [0.1, 0.3, 0.5, 0.7, 0.9])
    for (const seed of seeds(0, 6)) {
      const { picture, truth } = await generateChart(seed, { crosshair });
      scans.push({ truth, ...readChart({ picture, title: truth.symbol }, reader) });
    }
  const exact = scans.filter(({ observation, truth }) => isExact(observation, truth));
  expect(scans.filter(({ observation }) => observation.detected)).toEqual(exact);
  expect(exact.length).toBeGreaterThan(scans.length / 2);
});

test.each([
  ["charts-above-each-other", undefined, "CL1!", { position: 4, pnl: -200, entryPrice: 71.31 }],
  ["charts-above-each-other", "ES1! 5,984.75", "CL1!", { position: 4, pnl: -200, entryPrice: 71.31 }],
  ["charts-without-a-border-between", undefined, "EURUSD", { position: 1, pnl: -55.56, currency: "EUR" }],
  ["line-through-two-charts", undefined, "CL1!", { position: 2, pnl: 160, entryPrice: 71.23 }],
  ["charts-in-two-rows", undefined, "GC1!", { position: -3, pnl: 720, entryPrice: 2636.9 }],
  ["yen-beside-a-future", undefined, "GBPJPY", { position: 2, entryPrice: expect.closeTo(193.42, 2) }],
])("a position is its own chart's: %s with the title %s", SLOW, async (name, title, symbol, expected) => {
  const scan = readChart({ picture: await pictureOf(name), title }, reader);
  expect(scan.symbol).toBe(symbol);
  expect(scan.observation).toMatchObject(expected);
});

test(
  "a position is its own chart's although the chart above has no prices that can be read",
  SLOW,
  async () => {
    const picture = await pictureOf("charts-above-each-other");
    for (let y = 34; y < 395; y++)
      picture.pixels.fill(20, (y * picture.width + 637) * 4, (y + 1) * picture.width * 4);
    expect(readChart({ picture }, reader).symbol).toBe("CL1!");
  },
);

test(
  "a position is followed on another chart of its symbol while its own is scrolled away",
  SLOW,
  async () => {
    const line = { y: 200, colour: 0xff8c4f, ground: 0x1c1410, isSolid: true, left: 352, length: 286 };
    const held = { symbol: "ES1!", line, left: 500, x: 600, textHeight: 9, entryPrice: 6000 };
    const { observation } = readChart(
      { picture: await pictureOf("second-chart-scrolled-away"), held },
      reader,
    );
    expect(observation).toMatchObject({ position: -2, pnl: 25, entryPrice: expect.closeTo(6000, 0) });
  },
);

/** Two charts without a current price; on the left one a row that looks like a target. */
function twoCharts(amount: string) {
  const canvas = createCanvas(1400, 600);
  const pen = canvas.getContext("2d");
  pen.font = "13px Inter";
  pen.fillRect(0, 0, 1400, 600);
  pen.fillStyle = "#b2b5be";
  for (const [right, price] of [
    [700, 5900],
    [1400, 21_000],
  ] as const) {
    pen.fillRect(right - 2, 0, 2, 600);
    for (let y = 50; y < 600; y += 50) pen.fillText(`${price - y / 10}.00`, right - 70, y + 5);
  }
  pen.fillStyle = pen.strokeStyle = "#089981";
  for (let x = 0; x < 620; x += 9) pen.fillRect(x, 300, 5, 1);
  pen.clearRect(200, 290, 130, 21);
  pen.strokeRect(200.5, 290.5, 130, 20);
  pen.fillRect(226, 290, 1, 20);
  pen.fillText("2", 209, 305);
  pen.fillText(amount, 234, 305);
  return { width: 1400, height: 600, pixels: canvas.data() };
}

test("a row that may be a target counts as a position once its amount moves, also beside another chart", () => {
  const first = readChart({ picture: twoCharts("+500 USD"), title: "ES1!" }, reader);
  expect(first.observation.position).toBeUndefined();
  const second = readChart(
    { picture: twoCharts("+510 USD"), title: "ES1!", earlier: first.sightings },
    reader,
  );
  expect(second.observation).toMatchObject({ position: 2, pnl: 510 });
});

test("a row is its own chart's where the next one shows the position's line at the same height", () => {
  const canvas = createCanvas(1000, 600);
  const pen = canvas.getContext("2d");
  pen.font = "13px Inter";
  pen.fillRect(0, 0, 1000, 600);
  for (const left of [0, 500]) {
    pen.fillStyle = "#b2b5be";
    pen.fillRect(left + 498, 0, 2, 600);
    for (let y = 50; y < 600; y += 50) pen.fillText(`${5900 - y / 10}.00`, left + 430, y + 5);
    pen.fillStyle = "#2962ff";
    pen.fillRect(left, 320, 498, 1);
    pen.fillRect(left + 425, 311, 73, 19);
    pen.fillStyle = "#ffffff";
    pen.fillText("5868.00", left + 430, 325);
  }
  pen.fillStyle = "#2962ff";
  pen.fillRect(80, 311, 130, 19);
  pen.fillStyle = "#ffffff";
  pen.fillText("2", 89, 325);
  pen.fillText("+500 USD", 114, 325);
  const picture = { width: 1000, height: 600, pixels: canvas.data() };
  expect(readChart({ picture, title: "ES1!" }, reader).observation).toMatchObject({ position: 2, pnl: 500 });
});

test("a position is read in a framed chart whose prices cannot be read", () => {
  const canvas = createCanvas(1000, 400);
  const pen = canvas.getContext("2d");
  pen.font = "13px Inter";
  pen.fillStyle = "#b6b4aa";
  pen.fillRect(0, 0, 1000, 400);
  pen.fillStyle = "#e4e2d8";
  pen.fillRect(14, 14, 612, 372);
  pen.fillStyle = "#f5f1e6";
  pen.fillRect(20, 20, 600, 360);
  pen.fillStyle = "#2962ff";
  pen.fillRect(20, 200, 600, 1);
  pen.fillRect(300, 191, 100, 19);
  pen.fillStyle = "#ffffff";
  pen.fillText("2", 309, 205);
  pen.fillText("-$300.00", 332, 205);
  const picture = { width: 1000, height: 400, pixels: canvas.data() };
  expect(readChart({ picture }, reader).observation).toMatchObject({ position: 2, pnl: -300 });
});

test("what stands far along a row's dotted line, between two other lines, is no part of the row", () => {
  const canvas = createCanvas(1000, 400);
  const pen = canvas.getContext("2d");
  pen.font = "13px Inter";
  pen.fillStyle = "#ffffff";
  pen.fillRect(0, 0, 1000, 400);
  pen.fillStyle = "#9598a1";
  pen.fillRect(0, 185, 1000, 1);
  pen.fillRect(0, 216, 1000, 1);
  pen.fillStyle = "#2962ff";
  for (let x = 0; x < 1000; x += 4) pen.fillRect(x, 200, 2, 1);
  pen.fillRect(20, 191, 100, 19);
  pen.fillText("News 14:30", 500, 205);
  pen.fillStyle = "#ffffff";
  pen.fillRect(46, 192, 73, 17);
  pen.fillText("2", 29, 205);
  pen.fillStyle = "#2962ff";
  pen.fillText("-$300.00", 54, 205);
  const picture = { width: 1000, height: 400, pixels: canvas.data() };
  expect(readChart({ picture }, reader).observation).toMatchObject({ position: 2, pnl: -300 });
});

/** A position on its line; after the scan before with its stop-loss at the entry price beside it, and perhaps a dialog. */
function atBreakEven(amount: string, before?: Scan, hasDialog = false) {
  const canvas = createCanvas(900, 200);
  const pen = canvas.getContext("2d");
  pen.font = "13px Inter";
  pen.fillRect(0, 0, 900, 200);
  pen.fillStyle = before ? "#f23645" : "#2962ff";
  for (let x = 100; x < 900; x += 9) pen.fillRect(x, 100, 5, 1);
  const label = (left: number, width: number, colour: string, amount: string) => {
    pen.fillStyle = pen.strokeStyle = colour;
    pen.clearRect(left, 92, width + 1, 17);
    pen.strokeRect(left + 0.5, 92.5, width, 16);
    pen.fillRect(left + 26, 92, 1, 16);
    pen.fillText("2", left + 9, 105);
    pen.fillText(amount, left + 34, 105);
  };
  label(100, 200, "#2962ff", amount);
  if (before) label(306, 120, "#f23645", "+$0.00");
  if (hasDialog) {
    pen.fillStyle = "#dddddd";
    pen.fillRect(90, 60, 240, 80);
    pen.fillStyle = "#333333";
    pen.fillText("Close position", 110, 85);
  }
  const picture = { width: 900, height: 200, pixels: canvas.data() };
  return readChart({ picture, held: before?.anchor, earlier: before?.sightings }, reader);
}

test("a position is followed beside its stop-loss at the entry price, and stays open under a dialog", () => {
  const moved = atBreakEven("+$12,035.00", atBreakEven("+$12,030.00"));
  expect(moved).toMatchObject({
    anchor: { line: { y: 100.5 } },
    observation: { position: 2, pnl: 12_035, stopLoss: { value: 0 } },
  });
  expect(atBreakEven("+$12,040.00", moved, true).isGone).toBe(false);
});

/** A position of 2 above a stop for one of them. Tags cover the uppermost prices. */
function positionWithStop({ isRounded = false, hasDialog = false }) {
  const canvas = createCanvas(1000, 500);
  const pen = canvas.getContext("2d");
  pen.font = "14px Inter";
  const box = (left: number, top: number, width: number, height: number, colour: string, ground: string) => {
    pen.fillStyle = colour;
    pen.fillRect(left, top, width, height);
    pen.fillStyle = ground;
    pen.fillRect(left + 1, top + 1, width - 2, height - 2);
  };
  const write = (text: string, x: number, y: number, colour: string) => {
    pen.fillStyle = colour;
    pen.fillText(text, x, y + 5);
  };
  const priceAt = (y: number) => (isRounded ? ((5100 - y) / 250).toFixed(1) : `${5100 - y}.00`);
  box(0, 0, 1000, 500, "#ffffff", "#ffffff");
  for (let y = 200; y < 500; y += 50) write(priceAt(y), 930, y, "#131722");
  for (const [y, colour, tag, inTag, size, amount] of [
    [108, "#2962ff", "#2962ff", "#ffffff", "2", "+88.00 USD"],
    [150, "#ff9800", "#ffffff", "#ff9800", "1", "-42.00 USD"],
  ] as const) {
    box(0, y, 920, 1, colour, colour);
    box(630, y - 12, 205, 25, colour, "#ffffff");
    box(630, y - 12, 110, 25, colour, tag);
    write(size, 720, y, inTag);
    write(amount, 750, y, colour);
    box(920, y - 12, 80, 25, colour, tag);
    write(priceAt(y), 930, y, inTag);
  }
  if (hasDialog) {
    box(838, 60, 80, 160, "#787b86", "#1e222d");
    write("Mo Tu", 848, 108, "#ffffff");
  }
  return { width: 1000, height: 500, pixels: canvas.data() };
}

test.each([
  ["the frames of a level and of its tag are level", {}, 4992],
  ["a dialog beside its row has texts of the same height", { hasDialog: true }, 4992],
  ["the axis is turned to fewer decimals", { isRounded: true }, 19.97],
])("a position is told with its stop although %s", (_, chart, entryPrice) => {
  const { observation } = readChart({ picture: positionWithStop(chart) }, reader);
  expect(observation).toMatchObject({ position: 2, pnl: 88, stopLoss: { value: -42 } });
  expect(observation.entryPrice).toBeCloseTo(entryPrice, 1);
});

test("a position is told on a screen of double scale although the prices cannot be read", async () => {
  const { picture, truth } = await generateChart(37);
  const { width, height, pixels } = picture;
  for (let y = 0; y < height; y++) pixels.fill(0, (y * width + width - 168) * 4, (y + 1) * width * 4);
  const { observation } = readChart({ picture: { ...picture, scale: 2 } }, reader);
  expect(isExact(observation, truth)).toBe(true);
});

test("alerts, drawings, resting orders and price tags are no trade", SLOW, async () => {
  for (const seed of seeds(100, 12))
    expect(
      await watch(
        seed,
        [0, 1, 2].map((tick) => ({ position: "none", tick })),
      ),
    ).toEqual([]);
});

test.each([
  ["notification", 7],
  ["alert", 5],
  ["ticket", 5],
  ["menu", 8],
  ["strip", 8],
] as const)("a %s over the chart is no trade, wherever it stands", SLOW, async (kind, seed) => {
  for (const y of [0.2, 0.3, 0.4, 0.45, 0.5, 0.6, 0.7]) {
    const { picture, truth } = await generateChart(seed, { position: "none", panels: [{ kind, x: 0.3, y }] });
    expect(readChart({ picture, title: truth.symbol }, reader).observation.position).toBeUndefined();
  }
});

test("a ticket that a notification half covers has no level of the position", async () => {
  const { picture, truth } = await generateChart(700_194, {
    panels: [
      { kind: "ticket", x: 0.372, y: 0.293 },
      { kind: "notification", x: 0.523, y: 0.413 },
    ],
  });
  const { takeProfit } = readChart({ picture, title: truth.symbol }, reader).observation;
  expect(takeProfit?.value).toBe(truth.position!.takeProfit);
});

/** Trades with pauses between them, while notifications, tickets and menus come and go anywhere on the chart. */
function dayOf(seed: number): Moment[] {
  const { next, pick } = randomFrom(seed);
  const between = (least: number, most: number) => least + Math.floor(next() * (most - least + 1));
  let panels: (Panel & { until: number })[] = [];
  const moments: Moment[] = [];
  const pass = (scans: number, moment: Moment, share: number) => {
    for (const end = moments.length + scans; moments.length < end; ) {
      const tick = moments.length;
      panels = panels.filter(({ until }) => share > 0 && until > tick);
      if (next() < share)
        panels.push({
          kind: pick(["notification", "alert", "ticket", "menu"] as const),
          x: next(),
          y: next(),
          until: tick + between(2, 9),
        });
      moments.push({ ...moment, tick, panels });
    }
  };
  for (let trade = 0; trade < 3; trade++) {
    pass(between(2, 8), { trade, position: "none" }, 0.3);
    pass(between(4, 12), { trade, position: "open" }, 0.3);
    pass(between(0, 8), { trade, position: "none" }, 0.3);
    pass(5, { trade, position: "none" }, 0);
  }
  return moments;
}

test.each([3, 6])("panels that come and go make, join and prolong no trade (day %i)", SLOW, async (seed) => {
  const moments = dayOf(seed);
  const isOpen = (at: number) => moments[at]?.position === "open";
  let held: number | undefined;
  for (const [size, at] of await watch(seed, moments)) {
    const { trade = 0 } = moments[at]!;
    if (size !== 0) {
      expect({ at, held, size, isOpen: isOpen(at) }).toEqual({
        at,
        held: undefined,
        size: (await generateChart(seed, { trade })).truth.position!.size,
        isOpen: true,
      });
      held = trade;
    } else {
      // It ends before the next one begins.
      expect({ at, trade, isOpen: isOpen(at) }).toEqual({ at, trade: held, isOpen: false });
      held = undefined;
    }
  }
  expect(held).toBeUndefined();
});

test("a stop-loss stays the position's while a notification covers it", async () => {
  const open = await generateChart(1);
  const covered = await generateChart(1, { panels: [{ kind: "notification", x: 0.3, y: 0.206 }] });
  const title = open.truth.symbol;
  const { anchor: held } = readChart({ picture: open.picture, title }, reader);
  const read = (before?: typeof held) =>
    readChart({ picture: covered.picture, title, held: before }, reader).observation;
  expect([read().stopLoss, read(held).stopLoss?.value]).toEqual([undefined, open.truth.position!.stopLoss]);
});

test.each([
  [14, -2],
  [53, -1],
])(
  "a crosshair that comes to close a position does not turn it from long to short, or back (%i, %i)",
  async (seed, crosshairBelow) => {
    const { picture, truth } = await generateChart(seed, { tick: 3, crosshair: 0.93, crosshairBelow });
    const { anchor: held, sightings: earlier } = readChart(await generateChart(seed), reader);
    const { observation } = readChart({ picture, title: truth.symbol, held, earlier }, reader);
    expect(observation.detected).toBe(isExact(observation, truth));
  },
);

test("a crosshair through the row never makes another size of it", SLOW, async () => {
  for (const seed of [1, 4, 7])
    for (const step of seeds(1, 6)) {
      const { picture, truth } = await generateChart(seed, { crosshair: step * 0.035 });
      expect([undefined, truth.position!.size]).toContain(
        readChart({ picture, title: truth.symbol }, reader).observation.position,
      );
    }
});

test.each([2, 5])(
  "a position that is covered or scrolled away stays open, and ends when its place is empty (%i)",
  SLOW,
  async (seed) => {
    const moments = [
      ...times(2, {}),
      ...times(5, { position: "label-covered" }),
      ...times(5, { position: "scrolled-away" }),
      ...times(4, { position: "none" }),
    ];
    expect(await watch(seed, moments)).toEqual([
      [(await generateChart(seed)).truth.position!.size, 1],
      [0, 15],
    ]);
  },
);

test.each([0, 3, 5])(
  "a position whose whole line is covered stays open, with or without its tag on the axis (%i)",
  SLOW,
  async (seed) => {
    const moments = [
      ...times(2, {}),
      ...times(5, { position: "line-covered" }),
      ...times(4, { position: "none" }),
    ];
    expect((await watch(seed, moments)).at(-1)).toEqual([0, 10]);
  },
);

test.each([1, 4])(
  "under a notice the line beside it tells whether a position is there, also after an add has moved it (%i)",
  SLOW,
  async (seed) => {
    const { picture, truth } = await generateChart(seed);
    const title = truth.symbol;
    const { anchor, observation } = readChart({ picture, title }, reader);
    const scale = picture.height / 560;
    const [x, y] = [(anchor!.x / scale - 200) / 600, (anchor!.line.y / scale - 61) / 440];
    const panels: Panel[] = [{ kind: "notification", x, y }];
    const { visiblePriceLow: low, visiblePriceHigh: high } = observation;
    const beforeAdd = { ...anchor!, entryPrice: (anchor!.entryPrice! + (y < 0.5 ? low! : high!)) / 2 };
    const seen = [];
    for (const position of ["open", "none"] as const) {
      const { picture } = await generateChart(seed, { position, panels });
      for (const held of [anchor, beforeAdd]) {
        const { observation, isGone } = readChart({ picture, title, held }, reader);
        seen.push([observation.detected, observation.positionLinePresent, isGone]);
      }
    }
    expect(seen).toEqual([
      [false, true, false],
      [false, undefined, false],
      [false, false, true],
      [false, false, true],
    ]);
  },
);

test.each([13, 20])(
  "a position ends although a notice lies on an order whose line looks like its own (%i)",
  SLOW,
  async (seed) => {
    const panels: Panel[] = [{ kind: "notification", x: seed === 13 ? 0.1 : 0.9, y: 0.25 }];
    const moments = [...times(2, {}), ...times(4, { position: "none", panels })];
    expect((await watch(seed, moments)).at(-1)).toEqual([0, 5]);
  },
);

test("a position ends although the chart has been given other colours meanwhile", SLOW, async () => {
  const moments = [...times(2, {}), ...times(4, { position: "none", isRecoloured: true })];
  for (const seed of [0, 2, 5]) expect((await watch(seed, moments)).at(-1)).toEqual([0, 5]);
});

test("a position ends although the chart's times are taken for a row on the border of the lowest label", async () => {
  const moments = [...times(2, { trade: 1 }), ...times(4, { trade: 1, position: "none" })];
  expect(await watch(3020, moments)).toEqual([
    [1, 1],
    [0, 5],
  ]);
});

test("a position goes on while a menu covers its amount and leaves its size in sight", async () => {
  const panels: Panel[] = [{ kind: "menu", x: 0.463, y: 0.4853 }];
  expect(await watch(795, [...times(2, {}), ...times(4, { panels })])).toHaveLength(1);
});

/** What one scan after the other reads of a chart that goes through these moments. */
async function scansOf(seed: number, moments: Moment[]) {
  const scans: (Scan & { truth: Truth })[] = [];
  for (const [tick, moment] of moments.entries()) {
    const { picture, truth } = await generateChart(seed, { tick, ...moment });
    const held = scans.findLast(({ anchor }) => anchor)?.anchor;
    const scan = readChart({ picture, title: truth.symbol, held, earlier: scans.at(-1)?.sightings }, reader);
    scans.push({ truth, ...scan });
  }
  return scans;
}

test.each([
  ["a dialog has darkened a page with shaded hours", { isShaded: true }, { isDarkened: true }, {}],
  ["an alert has come to lie on its line, and stays", {}, { atEntry: "alert" }, { atEntry: "alert" }],
  ["a drawing in its colour lies on its line, and stays", {}, { atEntry: "drawing" }, { atEntry: "drawing" }],
  ["its stop-loss has come to lie on its row, and stays", {}, { atEntry: "stop" }, { atEntry: "stop" }],
] as const)(
  "a position is followed, and its exit seen, although %s",
  SLOW,
  async (_, always, during, after) => {
    for (const seed of [5, 9]) {
      const [first, ...others] = await scansOf(seed, [
        always,
        { ...always, ...during },
        { ...always, ...during },
        { ...always, ...after, position: "none" },
      ]);
      const last = others.pop()!;
      expect(first!.observation.detected).toBe(true);
      for (const { observation, isGone, truth } of others) {
        expect(isGone).toBe(false);
        expect([undefined, truth.position!.pnl]).toContain(observation.pnl);
      }
      expect(last).toMatchObject({ isGone: true, observation: { positionLinePresent: false } });
    }
  },
);

test("a position is missing where something unknown lies over its whole line, and not under a menu", async () => {
  const panels: Panel[] = [{ kind: "menu", x: 0.463, y: 0.4853 }];
  const [, underMenu, covered] = await scansOf(795, [{}, { panels }, { position: "line-covered" }]);
  expect([underMenu, covered]).toMatchObject([
    { isGone: false, isMissing: false },
    { isGone: false, isMissing: true },
  ]);
});
