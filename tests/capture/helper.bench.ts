/*
 * Measures a helper process against a real chart window: how long a scan takes, how much processor
 * time watching costs and how many frames per second are recorded. Each figure passes measure a
 * mode, a position to show and a function that takes the reading. Measure prepares the chart and
 * the helper, waits for some scans, runs that function and clears everything away, even after a
 * failure.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { median } from "#helper/reader/picture/surface.ts";
import { watchChart } from "../driver/helperProcess.ts";
import { openRealChart, type ShownPosition } from "../driver/realChart.ts";
import { waitUntil } from "../driver/waiting.ts";

const SECONDS = 15;
const WARM_UP_SCANS = 5;
const TICKS_PER_SECOND = 100;
const LONG = { size: 12, entry: 6001, takeProfit: 6021, stopLoss: 5984 };

type Helper = Awaited<ReturnType<typeof watchChart>>;

/** The real helper on a moving chart that fills a screen of 1920×1080. */
async function measure(
  mode: "on-trade" | "rolling",
  position: ShownPosition | undefined,
  take: (helper: Helper) => Promise<number>,
) {
  const folder = mkdtempSync(join(tmpdir(), "velmora-bench-"));
  const chart = await openRealChart({ width: 1920, height: 1080 });
  try {
    await chart.setWindow("fullscreen");
    await chart.move(position);
    const helper = await watchChart(chart.display, folder, mode);
    try {
      await waitUntil(
        "the first scans",
        () => (helper.latest["chart-watcher-status"]?.scansCompleted ?? 0) >= WARM_UP_SCANS,
        60_000,
      );
      // Without a position both sides are undefined, so this also rejects a trade read from an
      // empty chart. A figure from a misread chart would say nothing about the intended work.
      if (helper.latest.position?.position !== position?.size) throw new Error("The chart was misread.");
      return await take(helper);
    } finally {
      // The helper stops before its chart closes and its folder is removed.
      await helper.stop();
    }
  } finally {
    await chart.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function eachSecond(read: () => number | undefined): Promise<number[]> {
  const values: number[] = [];
  // Readings are taken one after another, a second apart. A missing one becomes NaN, so it still
  // fills its place and the loop ends after 15.
  while (values.length < SECONDS) values.push(await pause(1000).then(() => read() ?? Number.NaN));
  return values;
}

/** The processor time that all threads of the process have used. */
function processorSeconds(pid: number): number {
  // The process name stands in parentheses and may contain spaces, so counting starts behind it.
  // There index 0 is the third field, the state, and indexes 11 and 12 are the user and system
  // ticks.
  const [user, system] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1]!.split(" ").slice(11, 13);
  return (Number(user) + Number(system)) / TICKS_PER_SECOND;
}

export const figures = {
  "chart-scan": async () => ({
    value: await measure("on-trade", LONG, async ({ latest }) =>
      median(await eachSecond(() => latest["chart-watcher-status"]?.lastScanDurationMilliseconds)),
    ),
    unit: "ms",
    baseline: 150,
  }),
  "helper-watching": async () => ({
    value: await measure("on-trade", undefined, async ({ pid }) => {
      const before = processorSeconds(pid);
      await pause(SECONDS * 1000);
      // If 3 s of processor time pass in 15 s, this gives 20. Several busy threads can bring it
      // above 100.
      return ((processorSeconds(pid) - before) / SECONDS) * 100;
    }),
    unit: "% of a core",
    baseline: 20,
  }),
  "helper-recording": async () => ({
    value: await measure("rolling", LONG, async ({ latest }) => {
      const recorded = () =>
        latest["capture-status"]!.framesCaptured! - latest["capture-status"]!.framesDropped!;
      const counts = await eachSecond(recorded);
      // The counts are running totals, so neighbours are subtracted: 30, 60, 89 become 30 and 29.
      // After the slice, index 0 holds the second count and is paired with the first, which turns
      // 15 readings into 14 rates.
      return median(counts.slice(1).map((count, second) => count - counts[second]!));
    }),
    unit: "frames/s",
    baseline: 30,
  }),
};
