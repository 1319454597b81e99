/*
 * Measures on how many simulated trading days the clips add up to exactly what was earned. For
 * each chart library, isBookedRight opens a real chart with a helper watching it, plays a seeded
 * series of trades inside the page and moves the mouse over the chart meanwhile. The events
 * gathered by the helper are then replayed into clips, whose sum is compared with the results of
 * the series.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { replay } from "#core/capture/controller/testing/tradingDay.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { reopenedTrades } from "#helper/watching/testing/reopenedTrades.ts";
import { CHART_LIBRARIES } from "../driver/chartLibraries.ts";
import { watchChart } from "../driver/helperProcess.ts";
import { type ChartLook, openRealChart } from "../driver/realChart.ts";
import { waitUntil } from "../driver/waiting.ts";

const WARM_UP_SCANS = 5;
const TRADES = 20;
/** The longest time between two trades. */
const GAP_SECONDS = 2;
/**
 * Turns the results of the series, which are in points, into the money that the clips state.
 */
const POINT_VALUE = 50;

/** Runs in the window, where a broker also tells of each order for a while. */
const PLAY = `(async (moments) => {
  const startedAt = performance.now();
  const notice = document.body.appendChild(document.createElement("div"));
  notice.style = "position: fixed; right: 90px; bottom: 40px; padding: 14px; background: #2a2e39; color: white; z-index: 9";
  for (const { at, price, position } of moments) {
    await new Promise((done) => setTimeout(done, startedAt + at * 1000 - performance.now()));
    const { quantity: size, entryPrice: entry } = position ?? {};
    const reach = Math.sign(size) * 14;
    notice.textContent = position ? "Order filled at " + entry.toFixed(2) : "Order sent";
    notice.hidden = price === entry;
    await show(price, position && { size, entry, takeProfit: entry + reach, stopLoss: entry - reach });
  }
})`;

/** Trades on a real chart under a moving crosshair, and answers whether the clips made in all what the broker has booked. */
async function isBookedRight(library: ChartLook["library"], seed: number): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  const chart = await openRealChart({ width: 1000, height: 640 }, { library });
  const helper = await watchChart(chart.display, folder, "rolling");
  try {
    // Both readings fall back to 0 while the helper has not reported yet, so the waits below
    // simply go on.
    const lookedAt = () => helper.latest["chart-watcher-status"]?.lastObservation?.observedAt ?? 0;
    const scans = () => helper.latest["chart-watcher-status"]?.scansCompleted ?? 0;
    await waitUntil("the first scans", () => scans() >= WARM_UP_SCANS, 60_000);
    // The same seed gives the same day again. The order of the draws matters, as the gaps come
    // first and reopenedTrades goes on with the same generator.
    const random = seededRandom(seed);
    // Nine even steps from 0 to 2 seconds: a draw of 0.5 gives floor(4.5) = 4, and 4 / 8 × 2 = 1
    // second. A gap of 0 reopens at once.
    const gaps = Array.from({ length: TRADES }, () => (Math.floor(random() * 9) / 8) * GAP_SECONDS);
    const { moments, results, seconds } = reopenedTrades(gaps, 6000, random);
    const endsAt = Date.now() + seconds * 1000;
    // Not awaited yet, because the crosshair has to move while the trades are played.
    const playing = chart.page.evaluate(`${PLAY}(${JSON.stringify(moments)})`);
    for (let step = 0; Date.now() < endsAt; step++) {
      // Stays within 200 to 799 across and 100 to 499 down. Step 20, for example, is at 200 + 140
      // and 100 + 60.
      await chart.page.mouse.move(200 + ((step * 37) % 600), 100 + ((step * 23) % 400));
      await pause(150);
    }
    await playing;
    // The events are complete only when a scan has looked at the chart after the last moment.
    // Replaying earlier could miss the final exit.
    await waitUntil("the last scan", () => lookedAt() > endsAt, 60_000);
    const { clips } = await replay([{ events: helper.events }], helper.startedAt);
    // A clip without a result counts as NaN, which equals nothing, so it spoils the whole day
    // instead of passing as 0.
    return sumOf(clips.map(({ pnl = Number.NaN }) => pnl)) === sumOf(results) * POINT_VALUE;
  } finally {
    // The helper goes first, since it still watches the chart's display and was given the folder.
    await helper.stop();
    await chart.close();
    await removeFolder(folder);
  }
}

const sumOf = (amounts: number[]) => amounts.reduce((sum, amount) => sum + amount, 0);

export const figures = {
  "chart-trades": async () => {
    const libraries = Object.keys(CHART_LIBRARIES) as (keyof typeof CHART_LIBRARIES)[];
    let right = 0;
    // One day after another, so that the charts do not compete for the processor. The library's
    // position in the list is its seed.
    for (const [seed, library] of libraries.entries()) if (await isBookedRight(library, seed)) right++;
    return { value: (right / libraries.length) * 100, unit: "% of days booked right", baseline: 100 };
  },
};
