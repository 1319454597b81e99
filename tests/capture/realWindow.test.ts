/*
 * Plays trades on a chart in a real browser window and checks what is read from it and what ends
 * up in the video. The first two tests go through the whole application: setUp opens the chart,
 * recordChart starts a session on its display, finishedClips waits for the export, and
 * shareOfColour then counts pixels in the video. The last test leaves the application out and
 * talks to helper processes directly, because it needs their status messages and footage. Every
 * wait asks again until its condition holds, so values must be read afresh inside the condition.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { SourceEntry } from "#helper/desktop.ts";
import type { ClipRecord } from "#model/clip.ts";
import { ask, wholeClips } from "../driver/bridge.ts";
import { openChartWindow } from "../driver/chartWindow.ts";
import { ffmpeg } from "../driver/clips.ts";
import { explainFailure } from "../driver/explain.ts";
import { skipGuides } from "../driver/guides.ts";
import { watchChart } from "../driver/helperProcess.ts";
import { type DrivenWindow, startApplication, waitUntil } from "../driver/index.ts";
import { type ChartLook, CORNER_COLOUR, openRealChart } from "../driver/realChart.ts";
import { footageIn } from "../driver/simulatedChart.ts";

const PATIENCE_MS = 90_000;
/** An export leaves the processors to everything else, so other tests beside it can make it ten times as long. */
const EXPORT_PATIENCE_MS = 240_000;
/**
 * Used in two ways: as numbers to compare pixels with, and inside a template string, where the
 * array turns into "20,220,60" for the page's CSS.
 */
const CHAT_COLOUR = [20, 220, 60];
const HAS_NOT_STARTED =
  'document.querySelector(".vl-dialog")?.textContent.includes("Capture did not start") ?? false';
/**
 * Two contracts sold at 6004, with the target 22 points below and the stop 14 points above. The
 * tests vary it by spreading it and replacing single fields.
 */
const SHORT = { size: -2, entry: 6004, takeProfit: 5982, stopLoss: 6018 };

async function setUp(look: ChartLook, width = 900) {
  const home = mkdtempSync(join(tmpdir(), "velmora-real-"));
  const chart = await openRealChart({ width, height: 560 }, look);
  // Vitest runs these hooks in reverse order of registration. As this one comes first, whatever is
  // started later on this chart has ended before its display and the folder go.
  onTestFinished(async () => {
    await chart.close();
    await removeFolder(home);
  });
  return { home, chart };
}

/** Starts a session on the chart by the user's own buttons, with this shape of region. */
async function recordChart(home: string, display: string, shape?: string) {
  const environment = { VELMORA_SIMULATED_CAPTURE: "darwin" };
  const application = await startApplication({ home, display, environment });
  onTestFinished(async () => void (await application.quit()));
  const page = await application.window("Velmora");
  explainFailure(application, page);
  await skipGuides(page);
  // Has to come before the session starts. The short post-roll lets a clip be finished one second
  // after its trade.
  await ask(page, "updateSettings", { postRollSeconds: 1, captureFps: 30 });
  await page.click("Continue without an account");
  await page.click({ role: "button", name: "Start session" });
  // Kept as a function because it may run more than once: at the start, and again from the wait
  // for the first scans if the capture did not start.
  const chooseRegion = async () => {
    await waitUntil(
      "the region picker",
      async () => {
        const isOpen = (await page.text()).includes("Choosing the capture region…");
        if (!isOpen) {
          // Whenever a window takes the focus the list is fetched anew, and what is pressed just then has no effect.
          await page.click({ role: "button", name: /ES1! 6000/ }, 1000);
          // This pass still answers false after the clicks. Only the next look at the page's text
          // tells whether they had an effect.
          await page.click({ role: "button", name: "Start watching" }, 1000);
        }
        return isOpen;
      },
      PATIENCE_MS,
    );
    // The picker is a window of its own, so it needs its own driver. Without a shape, the region
    // it proposes is taken as it is.
    const picker = await application.window("Velmora capture region");
    if (shape) await picker.click(shape);
    await picker.click({ role: "button", name: "Use this region" });
  };
  await chooseRegion();
  const watcher = async () => (await ask(page, "bootstrap")).capture.chartWatcher;
  await waitUntil(
    "the first scans",
    async () => {
      // This display shows black in place of a covered window, as long as a busy computer has not closed the picker yet.
      if (await page.evaluate(HAS_NOT_STARTED)) await chooseRegion();
      // Before the first observation this is undefined, which the wait takes as "not yet", just
      // like an axis that cannot be read.
      return (await watcher()).lastObservation?.priceAxisReadable;
    },
    PATIENCE_MS,
  );
  return { page, watcher };
}

async function finishedClips(page: DrivenWindow): Promise<ClipRecord[]> {
  // Nobody looks at the page any more, and drawing it would slow the export down.
  await page.evaluate("document.documentElement.hidden = true");
  // One ready clip is enough to end the wait, but the answer is the whole list, so that a test
  // also notices clips it did not expect.
  const clips = await waitUntil(
    "the trade's video",
    async () => {
      const clips = await wholeClips(page);
      return clips.some(({ status }) => status === "ready") && clips;
    },
    EXPORT_PATIENCE_MS,
  );
  await page.evaluate("document.documentElement.hidden = false");
  return clips;
}

/** The share of the pixels that have this colour, in the frames that ffmpeg's options take from the video. */
function shareOfColour(colour: number[], video: string, ...frames: string[]): number {
  // Every frame is squeezed to 160 by 160 pixels of three bytes, which makes 76,800 bytes a frame,
  // whatever the shape of the video.
  const small = ["-s", "160x160", "-f", "rawvideo", "-pix_fmt", "rgb24", "-"];
  const pixels = ffmpeg("-i", video, ...frames, ...small);
  let count = 0;
  // Goes from pixel to pixel in steps of three bytes. Encoding shifts colours a little, so each
  // channel may be off by up to 29: for a green of 220, 191 still counts and 190 does not.
  for (let at = 0; at < pixels.length; at += 3)
    if (colour.every((value, channel) => Math.abs(pixels[at + channel]! - value) < 30)) count++;
  // The share is taken over all frames together. If ffmpeg gave no pixels this would be 0 / 0, and
  // NaN fails both kinds of expectation below.
  return count / (pixels.length / 3);
}

test("a trade in a real browser window is read from its chart and becomes a video of that window", async () => {
  const { home, chart } = await setUp({ library: "klinecharts", scale: 1.25 });
  const { page, watcher } = await recordChart(home, chart.display);
  // Waits for exactly this size and profit, and for at least four sightings in a row, so that the
  // chart does not move on after a single reading.
  const seen = (size: number, pnl: number) =>
    waitUntil(
      `a position of ${size} at ${pnl}`,
      async () => {
        const { currentPosition, lastObservation, consecutivePresent = 0 } = await watcher();
        return currentPosition === size && lastObservation?.pnl === pnl && consecutivePresent >= 4;
      },
      PATIENCE_MS,
    );
  // 2 contracts × 2.5 points × 50 USD make the 250 that is awaited next.
  await chart.show(6001.5, SHORT);
  await seen(-2, 250);
  // One more contract sold at 5998 brings the average to (2 × 6004 + 5998) / 3 = 6002. At 5993.25
  // that is 3 × 8.75 × 50 = 1312.5.
  await chart.show(5993.25, { ...SHORT, size: -3, entry: 6002 });
  await seen(-3, 1312.5);
  // No position is passed here, so the chart shows none and the trade ends.
  await chart.show(5993.25);
  const clips = await finishedClips(page);
  // The entry price stays that of the first fill, while target and stop follow the final average
  // and size: 20 points × 3 × 50 = 3000 and 16 points × 3 × 50 = 2400. A list of one also proves
  // that adding a contract did not begin a second clip.
  expect(clips).toMatchObject([
    {
      symbol: "ES1!",
      side: "short",
      quantity: 3,
      pnl: 1312.5,
      pnlUnit: "USD",
      detectedEntryPrice: 6004,
      takeProfit: { value: 3000, unit: "USD" },
      stopLoss: { value: -2400, unit: "USD" },
    },
  ]);
  const { markers, exportPath, durationSeconds } = clips[0]!;
  expect(markers.map(({ type }) => type)).toEqual(["entry", "add", "exit"]);
  const middle = ["-ss", `${durationSeconds / 2}`, "-frames:v", "1"];
  // Of the 25,600 pixels of one frame, at least 52 must have the corner's colour. A black or
  // foreign picture would have none.
  expect(shareOfColour(CORNER_COLOUR, exportPath!, ...middle)).toBeGreaterThan(0.002);
}, 480_000);

test("a video shows the framed part alone, whatever becomes of the window, and no other program", async () => {
  const { home, chart } = await setUp({ library: "klinecharts", scale: 1.25 }, 1200);
  const { page, watcher } = await recordChart(home, chart.display, "Square 1:1");
  await chart.move(SHORT);
  const isOpen = async () => (await ask(page, "bootstrap")).capture.phase === "in-trade";
  await waitUntil("the trade", isOpen, PATIENCE_MS);
  // At each of these sizes, what has the corner's colour lies outside the region, also where a busy browser still shows the
  // page as it was drawn for the size before.
  for (const bounds of [{ width: 1300 }, { left: 200, top: 100 }, { width: 800, height: 500 }]) {
    await chart.place(bounds);
    // There is no event to wait for here. The time is needed so that footage is recorded at each
    // size.
    await pause(2000);
  }
  await chart.setWindow("minimized");
  // Without this wait the window could be back before the stall was noticed, and the test would
  // skip the case it is about.
  await waitUntil("the stall", async () => (await ask(page, "bootstrap")).capture.stalled, PATIENCE_MS);
  await chart.setWindow("normal");
  await pause(3000);
  await chart.closeWindow();
  // Opened only after the chart's window is gone, on the same display, so that it could take the
  // closed window's place in the recording.
  const chat = await openChartWindow({
    display: chart.display,
    profile: join(home, "chat"),
    program: "Chat",
  });
  onTestFinished(chat.close);
  await chat.page.setContent(`<body style="background: rgb(${CHAT_COLOUR})">`);
  await pause(4000);
  // Neither minimising nor closing the window counted as an exit. The trade is therefore still
  // open when the session is ended.
  expect((await watcher()).currentPosition).toBe(-2);
  await page.click("End session");

  const [clip] = await finishedClips(page);
  const { exportPath, verified } = clip!;
  // The window was in view for at least 3 × 2 + 3 = 9 seconds. Without this check, a video that
  // had lost most of its footage would pass the search for colours too easily.
  expect(verified!.durationSeconds).toBeGreaterThan(8);
  // Looks at four frames for each second of the whole video, and not one pixel may match.
  for (const colour of [CORNER_COLOUR, CHAT_COLOUR])
    expect(shareOfColour(colour, exportPath!, "-r", "4")).toBe(0);
}, 480_000);

test("a window that is minimised or closed is a stall, and never the end of its trade", async () => {
  const { home, chart } = await setUp({ library: "echarts", scale: 1.5 });
  const helper = await watchChart(chart.display, home, "on-trade");
  onTestFinished(helper.stop);
  const { latest } = helper;
  const until = (what: string, holds: () => unknown) => waitUntil(what, holds, PATIENCE_MS);
  // The encoder may be behind, and still write what came before.
  const footageSince = (moment: number) => () =>
    footageIn(home).some(({ segments }) => segments.some(({ endedAt }) => endedAt * 1000 > moment));
  await chart.move(SHORT);
  await until("the position", () => latest.position);
  await helper.ask("markTrade", { sessionId: "one", occurredAt: Date.now(), preRollSeconds: 0 });
  await until("footage", footageSince(0));

  await chart.setWindow("minimized");
  await until("the stall", () => latest["capture-status"]?.message?.includes("minimised"));
  expect(latest["capture-status"]).toMatchObject({ phase: "stalled", stalled: true });
  await until(
    "a look without a chart",
    () => latest["chart-watcher-status"]?.lastObservation?.priceAxisReadable === false,
  );
  // Starts while the window is already minimised, so it has to stall from the beginning and still
  // pick up the window once it is back.
  const successor = await watchChart(chart.display, join(home, "successor"), "rolling", { goesOn: true });
  onTestFinished(successor.stop);
  await until("the successor's stall", () => successor.latest["capture-status"]?.stalled);
  // Taken before the window returns, so that footage from before the stall cannot satisfy the
  // wait.
  const restoredAt = Date.now();
  await chart.setWindow("normal");
  await until("more footage", footageSince(restoredAt));
  await until("the successor's footage", () => successor.latest["capture-status"]?.retainedSeconds);
  await chart.closeWindow();
  await until("the second stall", () => latest["capture-status"]?.message?.includes("closed"));
  const closedAt = Date.now();
  const profile = join(home, "chat");
  const chat = await openChartWindow({ display: chart.display, profile, program: "Chat" });
  onTestFinished(chat.close);
  const { sourceId } = latest["capture-status"]!;
  // The list is handed out only once the other program is in it. Its first entry is then compared
  // with the source that the helper was recording.
  const [successorOfNumber] = await waitUntil("another program's window", async () => {
    const { sources } = await helper.ask("listSources");
    return sources.some(({ appName }: SourceEntry) => appName === "Chat") && sources;
  });
  expect(successorOfNumber, "it has the number of the closed one").toMatchObject({ id: sourceId });
  // Time for the helper to take the new window for its own, which the checks below rule out.
  await pause(2 * 1000);
  expect(latest["capture-status"]).toMatchObject({
    stalled: true,
    sourceName: expect.stringMatching(/^ES1!/),
  });
  expect(footageSince(closedAt)()).toBe(false);

  await helper.ask("endTrade", { sessionId: "one", occurredAt: Date.now(), postRollSeconds: 0 });
  await until("the trade's end", () => latest["trade-completed"]);
  // The stalls are kept as gaps of the trade. The position stays at -2, as no chart ever showed it
  // closed.
  expect(latest["trade-completed"]).toMatchObject({ hasGaps: true });
  expect(latest.position).toMatchObject({ symbol: "ES1!", position: -2 });
});
