/*
 * Starts a simulated service and then the application on a simulated chart, and either leaves them
 * to a person or plays one trade unattended. In the unattended run the script places the orders
 * itself, paced by what the chart watcher reports, and ends with the paths of a video and a
 * screenshot. Both ways finish by waiting for the application to end before the service is
 * stopped.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { ChartWatcherStatus } from "#contract/capture.ts";
import { describeAccounts, startService } from "#simulators/service/index.ts";
import { ask } from "./driver/bridge.ts";
import { skipGuides } from "./driver/guides.ts";
import { startApplication, waitUntil } from "./driver/index.ts";
import { CHART, playStep, simulatedChart } from "./driver/simulatedChart.ts";

/**
 * The application beside a simulated chart and service, with a library of its own. With a display a person trades and looks;
 * with `--once`, or without a display, one trade runs by itself and ends as a video.
 */

const STEP_PATIENCE_MS = 300_000;
/** Each part of the trade lasts so many scans, however long they take on this computer. */
const SCANS_PER_STEP = 8;

const home = mkdtempSync(join(tmpdir(), "velmora-demo-"));
const display = process.env.DISPLAY;
/**
 * A missing DISPLAY counts only on Linux; elsewhere a run is attended unless --once is given.
 */
const alone = process.argv.includes("--once") || (process.platform === "linux" && !display);

const service = await startService();
/**
 * An empty list of steps keeps the chart from trading by itself when the script gives the orders.
 * Spreading false adds nothing, so an attended run keeps the chart's own steps.
 */
const application = await startApplication({
  home,
  environment: {
    ...service.environment,
    ...simulatedChart(home, "win32", {
      width: 1920,
      height: 1080,
      readings: "read",
      ...(alone && { steps: [] }),
    }),
  },
  ...(display && !alone ? { display } : {}),
});

if (alone) await tradeOnce();
else {
  service.state.backOffice.startBustle();
  console.log(describeAccounts(service));
  console.log(
    "Start a session on the simulated chart: it trades every 80 seconds, and each trade becomes a clip.",
  );
}
// An application that ends without an exit code is reported as a failure, 1.
process.exitCode = (await application.ended) ?? 1;
await service.stop();

async function tradeOnce(): Promise<void> {
  try {
    const page = await application.window("Velmora");
    await skipGuides(page);
    await page.click("Continue without an account");
    await ask(page, "startCapture", { source: CHART });
    // Polls four times a second at most and hands back the status that met the condition, so the
    // caller can read its scan count.
    const seen = (what: string, holds: (watcher: ChartWatcherStatus) => boolean) =>
      waitUntil(
        what,
        async () => {
          await pause(250);
          const { chartWatcher } = (await ask(page, "bootstrap")).capture;
          return holds(chartWatcher) && chartWatcher;
        },
        STEP_PATIENCE_MS,
      );
    let held = 0;
    for (const order of [
      { quantity: 2, takeProfit: 900, stopLoss: -400 },
      { quantity: 1 },
      { quantity: 0 },
    ]) {
      // The next order waits until the watcher has seen the last one. If it then stands at 20
      // scans, the order goes out at 28, so a slow computer still scans each position often
      // enough.
      const { scansCompleted: before = 0 } = await seen(
        `a position of ${held}`,
        (now) => now.currentPosition === held,
      );
      await seen("more scans", ({ scansCompleted = 0 }) => scansCompleted >= before + SCANS_PER_STEP);
      playStep(home, { do: "trade", ...order });
      held = order.quantity;
    }
    // Nothing waits for the final position of 0; a finished clip is the sign that the closing was
    // seen.
    const clip = await waitUntil(
      "the trade's video",
      async () => (await ask(page, "bootstrap")).clips.find(({ status }) => status === "ready"),
      STEP_PATIENCE_MS,
    );
    await ask(page, "stopCapture");
    await page.click("Clip library");
    await page.waitFor("the clip's picture", () =>
      [...document.querySelectorAll("main img")].some(
        (image) => (image as HTMLImageElement).naturalWidth > 0,
      ),
    );
    const picture = join(home, "library.png");
    await page.screenshot(picture);
    console.log(clip.exportPath);
    console.log(picture);
    await application.quit();
  } catch (error) {
    // The application's output is printed and the application quit before the error goes on, so a
    // failed run leaves its log and no open window.
    console.error(application.output);
    await application.quit();
    throw error;
  }
}
