import { setTimeout as pause } from "node:timers/promises";
import type { CaptureStatus } from "#contract/capture.ts";
import type { ClipRecord } from "#model/clip.ts";
import { ask, wholeClips } from "../driver/bridge.ts";
import { type DrivenWindow, waitUntil } from "../driver/index.ts";
import type { DemoChart } from "./charts.ts";

/** Everything may take long on a busy computer. */
const PATIENCE_MS = 300_000;
const LOOK_AGAIN_MS = 100;
/** How long each size is held once Velmora has seen it. */
const HOLD_MS = 5_000;
const HINT_AFTER_MS = 20_000;
const BETWEEN_TRADES_MS = 20_000;

/** Records one trade from its entry to its exit, as a trader would, and tells what happens as it happens. */
export async function recordTrade(page: DrivenWindow, chart: DemoChart): Promise<ClipRecord> {
  const { sources } = await waitUntil("what can be recorded", () => ask(page, "listCaptureSources"));
  // Without a window manager a display does not know which program a window belongs to.
  const source = sources.find(({ appName }) => appName === chart.program) ?? sources.at(-1)!;
  await ask(page, "startCapture", { source, settings: { captureFps: 30 } });
  await captureShows(page, ({ chartWatcher }) => chartWatcher.lastObservation?.priceAxisReadable);
  console.log("A session has started: Velmora watches the chart.");

  await chart.trade({ quantity: 2, takeProfit: 1600, stopLoss: -400 });
  console.log("A trade opens on the chart: 2 contracts long.");
  await captureShows(page, ({ chartWatcher }) => chartWatcher.currentPosition === 2);
  console.log("Velmora has seen it, and records it.");
  await pause(HOLD_MS);
  await chart.trade({ quantity: 1, takeProfit: 800, stopLoss: -200 });
  console.log("One contract is sold.");
  await captureShows(page, ({ chartWatcher }) => chartWatcher.currentPosition === 1);
  await pause(HOLD_MS);
  await chart.trade({ quantity: 0 });
  console.log("The trade is closed.");
  await captureShows(page, ({ chartWatcher }) => chartWatcher.currentPosition === 0);

  // In a session that goes on, Velmora would wait a little longer to be sure of the exit.
  await ask(page, "stopCapture");
  console.log("The session ends, and Velmora cuts the trade's clip out of the recording.");
  await clipIn(page, "rendering", "ready");
  console.log("The clip is in the library; its video is being exported.");
  return clipIn(page, "ready");
}

/** Goes on trading for whoever records sessions of their own, until the chart is closed. */
export async function keepTrading(chart: DemoChart): Promise<never> {
  for (let side = -1; ; side = -side) {
    await pause(BETWEEN_TRADES_MS);
    await chart.trade({ quantity: 2 * side, takeProfit: 1600, stopLoss: -400 });
    await pause(2 * HOLD_MS);
    await chart.trade({ quantity: side, takeProfit: 800, stopLoss: -200 });
    await pause(HOLD_MS);
    await chart.trade({ quantity: 0 });
  }
}

async function captureShows(
  page: DrivenWindow,
  holds: (capture: CaptureStatus) => boolean | undefined,
): Promise<void> {
  const hint = setTimeout(
    () =>
      console.log(
        "Velmora cannot read the chart's trade yet. Is anything over the chart's window, or the computer busy?",
      ),
    HINT_AFTER_MS,
  );
  const { phase } = await lookUntil("the chart to be read", async () => {
    const { capture } = await ask(page, "bootstrap");
    return (capture.phase === "idle" || holds(capture)) && capture;
  });
  clearTimeout(hint);
  if (phase === "idle") throw new Error("The session was ended before its trade was over.");
}

async function clipIn(page: DrivenWindow, ...wanted: ClipRecord["status"][]): Promise<ClipRecord> {
  const clip = await lookUntil("the trade's clip", async () =>
    (await wholeClips(page)).find(({ status }) => [...wanted, "failed"].includes(status)),
  );
  if (clip.status === "failed") throw new Error(clip.failureReason);
  return clip;
}

const lookUntil = <T>(what: string, look: () => Promise<T | false | undefined>): Promise<T> =>
  waitUntil(
    what,
    async () => {
      await pause(LOOK_AGAIN_MS);
      return look();
    },
    PATIENCE_MS,
  );
