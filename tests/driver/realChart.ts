/*
 * Opens a browser window on its own display and draws a candle chart in it with a real chart
 * library, with rows for an open position laid over it. The library, its adapter and the page's
 * script are injected in that order, after which the test steers the chart by calling `show` and
 * `move` inside the page. The display, the browser profile and the window belong to the returned
 * object, whose `close` gives them all up.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { CHART_LIBRARIES } from "./chartLibraries.ts";
import { openChartWindow } from "./chartWindow.ts";
import { startManagedDisplay } from "./display.ts";

/** A colour that only this window shows, in its upper right corner. */
export const CORNER_COLOUR = [200, 40, 220];

/** The library that draws it, and how large the system shows everything. */
export interface ChartLook {
  library?: keyof typeof CHART_LIBRARIES;
  scale?: number;
}

export interface ShownPosition {
  /**
   * Negative for a short position, which turns the sign of the profit. A point is worth 50 USD for
   * each contract: size 2 from entry 6000 shows +1,000.00 USD at 6010, and size -2 shows the same
   * as a loss.
   */
  size: number;
  entry: number;
  /**
   * The rows of the two exits show what the position would earn at their own level, so their
   * amounts stay put while the price moves.
   */
  takeProfit: number;
  stopLoss: number;
}

/** Runs in the window: a library's candles and lines, with a broker's rows over them. */
const PAGE = `
  const at = (bar) => 6000 + Math.round(Math.sin(bar / 9) * 56 + Math.sin(bar * 1.7) * 20) / 4;
  const candle = (bar, close = at(bar + 1)) => ({
    time: 1750000000 + bar * 60, open: at(bar), close, high: Math.max(at(bar), close) + 2, low: Math.min(at(bar), close) - 2,
  });
  const chart = drawChart(Array.from({ length: 200 }, (_, bar) => candle(bar)), 5970, 6030);
  const rows = document.body.appendChild(document.createElement("div"));
  const money = (value) => (value < 0 ? "−" : "+") + Math.abs(value).toLocaleString("en-US", { minimumFractionDigits: 2, maximumFractionDigits: 2 }) + " USD";
  window.show = async (price, position) => {
    document.title = "ES1! " + price.toFixed(2) + " ▲ +0.31%";
    const shown = position
      ? [[position.entry, price, "#f23645", false], [position.takeProfit, position.takeProfit, "#089981", true], [position.stopLoss, position.stopLoss, "#ff9800", true]]
      : [];
    chart.show(candle(199, price), shown.map(([price, , color, isDashed]) => ({ price, color, isDashed })));
    // The price axis may move with the candle.
    await new Promise(requestAnimationFrame);
    rows.innerHTML = shown.map(([level, worth, color, isLevel]) => \`
      <div class="row" style="top: \${Math.round(chart.yOf(level)) - 10}px; color: \${color}">
        <span style="\${isLevel ? "" : "color: white; background: " + color}">\${isLevel ? Math.abs(position.size) : position.size}</span>
        <span>\${money((worth - position.entry) * position.size * 50)}</span><span>✕</span>
      </div>\`).join("");
  };
  let ticks = 0;
  window.move = (position) => setInterval(() => show(5996 + (++ticks % 23) * 0.75, position), 200);
  show(6000);`;

/**
 * The corner block lies above the rows (9 over 5), so that no row can hide its colour; the array
 * is written into the rule as "200,40,220". A row is 18 pixels of line and 2 of border, which is
 * why the script sets its top 10 above the level to centre it.
 */
const STYLE = `
  body { margin: 0; height: 100vh; background: #131722; overflow: hidden; font: 12px "Liberation Sans" }
  body::after { content: ""; position: fixed; z-index: 9; top: 0; right: 80px; width: 120px; height: 60px; background: rgb(${CORNER_COLOUR}) }
  .row { position: absolute; z-index: 5; left: 55%; display: flex; line-height: 18px; border: 1px solid; border-radius: 3px; background: #131722 }
  .row span { padding: 0 7px } .row span + span { border-left: 1px solid }`;

/** A browser window with a chart, on a display of its own with a window manager. */
export async function openRealChart(
  size: { width: number; height: number },
  { library = "lightweight-charts", scale = 1 }: ChartLook = {},
) {
  // The display comes first, because the browser needs its name to open there.
  const display = await startManagedDisplay();
  const profile = mkdtempSync(join(tmpdir(), "velmora-chart-"));
  const { page, setBounds, close } = await openChartWindow({ display: display.name, profile, size, scale });
  await page.setContent(`<!doctype html><style>${STYLE}</style><body></body>`);
  const { script, adapter } = CHART_LIBRARIES[library];
  // Read from the installed package, so the chart needs no network.
  const source = readFileSync(join(import.meta.dirname, "../../node_modules", script), "utf8");
  // PAGE must be last: it calls `drawChart` as soon as it runs. Its candles stay within 19 points
  // of 6000, plus 2 for the wicks, and so fit the range from 5970 to 6030.
  for (const content of [source, adapter, PAGE]) await page.addScriptTag({ content });

  return {
    page,
    display: display.name,
    // Resolves once the rows are placed, a frame after the candle. Without a position the text
    // reads `show(6000, undefined)`, which clears the rows. After `move`, the next tick overwrites
    // whatever is shown here within 200 ms.
    show: (price: number, position?: ShownPosition) =>
      page.evaluate(`show(${price}, ${JSON.stringify(position)})`),
    /** The price moves five times a second from now on. */
    move: (position?: ShownPosition) => page.evaluate(`move(${JSON.stringify(position)})`),
    setWindow: (windowState: "minimized" | "normal" | "fullscreen") => setBounds({ windowState }),
    place: (bounds: Partial<Record<"left" | "top" | "width" | "height", number>>) => setBounds(bounds),
    closeWindow: close,
    async close() {
      // This is the window's `close` from above, not the method itself. The window goes before the
      // display it stands on, and the profile last, when the browser no longer uses it.
      await close();
      display.stop();
      await removeFolder(profile);
    },
  };
}
