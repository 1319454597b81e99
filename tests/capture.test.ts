/*
 * Runs the application against a simulated chart and checks what it leaves on disk, once for a
 * trade stopped by hand and once for a trade whose processes are killed. Each test gets its own
 * temporary home, and `openApplication` may be called several times on it, so a later start finds
 * the files of an earlier one. The helpers wait on the diagnostics and the clip list, and
 * `ffprobe` tells which streams the files hold.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { findChromium } from "#desktop/chromium/findChromium.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "./driver/index.ts";
import { ask, CHART, simulatedChart } from "./driver/simulatedChart.ts";

let home: string;
/**
 * The application started last. `afterEach` quits this one, so a test that starts another must
 * have ended the one before.
 */
let application: DrivenApplication;
// The application is given a small script in place of the browser. It adds the switch for a fake
// camera and microphone and hands on all other arguments, and `exec` lets the browser take over
// the script's process. The mode makes the script executable.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "velmora-capture-"));
  const chromium = `#!/bin/sh\nexec ${findChromium()} --use-fake-device-for-media-stream "$@"\n`;
  writeFileSync(join(home, "chromium"), chromium, { mode: 0o755 });
});
afterEach(async () => {
  await application.quit();
  // A browser that is just ending may still write something.
  await waitUntil("the folder to be gone", () => {
    rmSync(home, { recursive: true, force: true });
    return true;
  });
});

async function openApplication(...steps: ScenarioStep[]): Promise<DrivenWindow> {
  application = await startApplication({
    home,
    environment: {
      VELMORA_CHROMIUM: join(home, "chromium"),
      ...simulatedChart(home, "darwin", { steps }),
    },
  });
  return application.window("Velmora");
}

/**
 * Segments count only while the phase is "in-trade", so what is kept before an entry does not end
 * the wait.
 */
const recordedSegments = (page: DrivenWindow, count: number): Promise<unknown> =>
  waitUntil(`${count} recorded segments of the trade`, async () => {
    const { capture } = await ask(page, "getDiagnostics");
    return capture.phase === "in-trade" && (capture.segmentCount ?? 0) >= count;
  });

const firstClip = (page: DrivenWindow, isDone: (clip: ClipRecord) => boolean): Promise<ClipRecord> =>
  waitUntil("the clip", async () => (await ask(page, "bootstrap")).clips.find(isDone), 60_000);

/** The kinds of stream in a file that was written in these parts. */
function streamsOf(...parts: string[]): string[] {
  const whole = join(home, "whole");
  writeFileSync(whole, Buffer.concat(parts.map((part) => readFileSync(part))));
  const facts = ["-v", "error", "-show_entries", "stream=codec_type", "-of", "csv=p=0"];
  return execFileSync("ffprobe", [...facts, whole], { encoding: "utf8", timeout: 10_000 })
    .trim()
    .split("\n")
    .sort();
}

test("a trade is kept with its footage, the camera and the sound", async () => {
  const page = await openApplication({ at: 1, do: "trade", quantity: 2, takeProfit: 1600 });
  await ask(page, "updateSettings", {
    cameraEnabled: true,
    microphoneEnabled: true,
    autoExportEnabled: false,
  });
  await ask(page, "startCapture", { source: CHART, settings: { postRollSeconds: 1, segmentSeconds: 2 } });
  await recordedSegments(page, 1);
  // The camera starts on its own time, so the trade is not stopped before more than 10,000 bytes
  // of it exist.
  await waitUntil("some seconds of camera", async () => {
    const { webcam } = (await ask(page, "getDiagnostics")).capture;
    return (webcam?.bytesWritten ?? 0) > 10_000;
  });
  expect(await ask(page, "stopTradeRecording")).toBeTruthy();

  // The clip counts as found only when it lists segments.
  const clip = await firstClip(page, ({ segments }) => segments.length > 0);
  expect(clip).toMatchObject({
    symbol: "NQ1!",
    side: "long",
    quantity: 2,
    status: "raw",
    webcamHasAudio: true,
  });
  const { path, initializationPath } = clip.segments[0]!;
  expect(dirname(path)).toBe(join(clip.vault!.directory, "source"));
  expect(streamsOf(initializationPath, path)).toEqual(["video"]);
  // The session outlives the trade and is stopped here, before the camera's file is read.
  expect((await ask(page, "stopCapture")).phase).toBe("idle");
  expect(streamsOf(clip.webcamPath!)).toEqual(["audio", "video"]);
});

test("a trade survives the end of the application and its helper, and comes back once", async () => {
  const trade = { at: 1, do: "trade", quantity: -3 } as const;
  let page = await openApplication(trade);
  await ask(page, "startCapture", { source: CHART, settings: { segmentSeconds: 2 } });
  await recordedSegments(page, 2);
  const { nativeEngine } = await ask(page, "bootstrap");
  // With both processes killed, neither gets to close the trade in an orderly way. Two finished
  // segments are on disk by then.
  process.kill(nativeEngine.identity!.processId, "SIGKILL");
  process.kill(application.pid!, "SIGKILL");
  await application.ended;

  // The first start has to bring the trade back, and the second must not bring it back again. The
  // expected array has one element, so a duplicate fails the test at either start.
  for (const launch of ["first", "second"]) {
    page = await openApplication(trade);
    const { clips } = await ask(page, "bootstrap");
    expect(clips, `after the ${launch} launch`).toMatchObject([
      { symbol: "NQ1!", side: "short", quantity: 3 },
    ]);
    if (launch === "first") await application.quit();
  }
});
