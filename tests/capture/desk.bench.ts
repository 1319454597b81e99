/*
 * Measures the processor time the chart reader needs for a full screen on which a chart is only
 * one part. `drawDesk` paints the screen for a given tick, and the reader in a worker thread gets
 * the picture together with what it found in the look before. Looks therefore have to run one
 * after the other. Each answer is checked against the generated truth, so a fast but wrong reading
 * gives no figure.
 */
import { once } from "node:events";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { createCanvas, ImageData } from "@napi-rs/canvas";
import { median } from "#helper/reader/picture/surface.ts";
import type { Scan } from "#helper/reader/readChart.ts";
import { generateChart, isExact } from "#helper/reader/testing/generatedChart.ts";

/**
 * The built file is what is measured, so a change to the source shows only after a build.
 */
const BUILT_READER = join(import.meta.dirname, "../../dist/node/chart-reader.js");
const LOOKS = 20;
/**
 * The first 5 of the 20 looks are left out, and the median is taken over the other 15.
 */
const WARM_UP_LOOKS = 5;
const DESK = { width: 3360, height: 1964, scale: 2 };
/** A dark chart at the desk's scale, with a short position, its target and its stop. */
const CHART_SEED = 117;
const CODE = [
  "",
  "// The stop follows the price at this distance",
  "const distance = Math.max(2.5, range * 0.618);",
  "for (const { high, low, close } of candles.slice(-200)) {",
  '  if (close > upper) notify("Above the band", { price: close, sound: true });',
  "  stop = isLong ? Math.max(stop, high - distance) : Math.min(stop, low + distance);",
  "}",
  "return { stop, isHit: isLong ? price <= stop : price >= stop };",
];
const INKS = ["#d4d4d4", "#4a9eff", "#e8912d"];

/** A trader's whole screen: a chart, the table of positions below it, and an editor full of code beside them. */
async function drawDesk(tick: number) {
  // The seed stays the same and only the tick changes, so successive screens show the same chart a
  // little later.
  const { picture: chart, truth } = await generateChart(CHART_SEED, { tick });
  const canvas = createCanvas(DESK.width, DESK.height);
  const pen = canvas.getContext("2d");
  pen.fillStyle = "#0f0f0f";
  pen.fillRect(0, 0, DESK.width, DESK.height);
  pen.putImageData(new ImageData(new Uint8ClampedArray(chart.pixels), chart.width, chart.height), 0, 0);

  // Relies on the seed giving a chart with an open position.
  const { size, pnl, entryPrice } = truth.position!;
  const table = [
    ["Symbol", "Side", "Quantity", "Average price", "Unrealized P&L", "Leverage"],
    [
      truth.symbol,
      size > 0 ? "Long" : "Short",
      Math.abs(size),
      entryPrice.toFixed(2),
      pnl.toFixed(2),
      "20:1",
    ],
  ];
  pen.fillStyle = "#b2b5be";
  pen.font = '24px "Liberation Sans"';
  for (const [row, cells] of table.entries())
    for (const [column, text] of cells.entries())
      pen.fillText(String(text), 40 + column * 290, chart.height + 80 + row * 50);

  pen.font = '18px "Liberation Mono"';
  for (let line = 1; line * 20 < DESK.height; line++) {
    let x = chart.width + 40;
    // Splits before a word that follows a space, and the space stays with the piece before it, so
    // the measured widths add up to the full line. "const distance = Math.max(2.5, …" falls into
    // "const ", "distance = " and "Math.max(2.5, ", each in the next ink.
    for (const [place, word] of `${line + 100}  ${CODE[line % CODE.length]}`.split(/(?<= )\b/).entries()) {
      pen.fillStyle = INKS[place % INKS.length]!;
      pen.fillText(word, x, line * 20);
      x += pen.measureText(word).width;
    }
  }
  return { picture: { ...DESK, pixels: canvas.data() }, truth };
}

export const figures = {
  /** The processor's time for one look at a whole screen, on which only the chart moves. */
  "chart-scan-desk": async () => {
    const reader = new Worker(BUILT_READER);
    try {
      const times: number[] = [];
      let scan: Scan | undefined;
      for (let tick = 0; tick < LOOKS; tick++) {
        const { picture, truth } = await drawDesk(tick);
        // Taken after the drawing, so painting the screen is not part of the time.
        const before = process.cpuUsage();
        reader.postMessage({
          picture,
          held: scan?.anchor,
          earlier: scan?.sightings,
          brackets: scan?.brackets,
        });
        // The answer is kept for the next turn, whose message carries its anchor, sightings and
        // brackets. On the first look these are undefined.
        [scan] = (await once(reader, "message")) as [Scan];
        // The usage is that of the whole process, worker threads included, in microseconds:
        // 180,000 of user and 20,000 of system time make 200 ms.
        const { user, system } = process.cpuUsage(before);
        times.push((user + system) / 1000);
        if (!isExact(scan.observation, truth)) throw new Error("The chart was misread.");
      }
      return { value: median(times.slice(WARM_UP_LOOKS)), unit: "ms", baseline: 250 };
    } finally {
      // Runs after a misread too, since a living worker would keep the process from ending.
      await reader.terminate();
    }
  },
};
