import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { CaptureManifest } from "#contract/helperProtocol.ts";
import { ChartPainter } from "./chartPainter.ts";
import { drawClockMark, readClockMark } from "./clockMark.ts";
import { Market } from "./market.ts";
import { Recorder } from "./recorder.ts";
import { ScenarioRun } from "./scenario.ts";

const SIZE = { width: 320, height: 180 };
const FPS = 30;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmora-recorder-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** The longest time between two frames: a busy machine repeats the later one in between. */
let longestPause = 0;

/** Films the chart until the trade's footage is complete. */
async function film(
  recordMode: "rolling" | "on-trade",
  during: (recorder: Recorder) => Promise<void>,
): Promise<CaptureManifest> {
  const market = new Market(new ScenarioRun(undefined).scenario);
  const painter = new ChartPainter(market, SIZE.width, SIZE.height);
  let complete: (manifest: CaptureManifest) => void = () => {};
  const completed = new Promise<CaptureManifest>((resolve) => {
    complete = resolve;
  });
  const recorder = new Recorder(
    {
      sourceType: "window",
      sourceId: "window:1",
      outputDirectory: folder,
      recordMode,
      bufferSeconds: 30,
      segmentSeconds: 1,
      fps: FPS,
    },
    SIZE,
    complete,
  );
  longestPause = 0;
  let last = Date.now();
  const film = setInterval(() => {
    const now = Date.now();
    longestPause = Math.max(longestPause, (now - last) / 1000);
    last = now;
    const frame = painter.paint(now, now % 100_000);
    drawClockMark(frame, now);
    recorder.capture(frame.data(), now);
  }, 1000 / recorder.drawnRate);
  try {
    await during(recorder);
    return await completed;
  } finally {
    clearInterval(film);
    await recorder.stop();
  }
}

/** The clock that each recorded frame shows, in epoch seconds. */
function clocksOf({ segments }: CaptureManifest): number[] {
  const video = join(folder, "whole.mp4");
  const parts = [segments[0]!.initializationPath, ...segments.map(({ path }) => path)];
  writeFileSync(video, Buffer.concat(parts.map((part) => readFileSync(part))));
  const pixels = execFileSync(
    "ffmpeg",
    ["-v", "error", "-i", video, "-frames:v", "600", "-f", "rawvideo", "-pix_fmt", "gray", "-"],
    { maxBuffer: 2 ** 28, timeout: 10_000 },
  );
  const frameBytes = SIZE.width * SIZE.height;
  return Array.from(
    { length: pixels.length / frameBytes },
    (_, frame) =>
      readClockMark((x, y) => pixels[frame * frameBytes + y * SIZE.width + x]!, SIZE.height) / 1000,
  );
}

test("each frame of a trade stands at the moment it was drawn, from the pre-roll to the post-roll", async () => {
  const entry = Date.now() + 2_500;
  const exit = entry + 500;
  const manifest = await film("rolling", async (recorder) => {
    await pause(2_500);
    recorder.mark({ sessionId: "one", occurredAt: entry, preRollSeconds: 1 });
    await pause(500);
    recorder.end({ sessionId: "one", occurredAt: exit, postRollSeconds: 1 });
  });
  const { segments } = manifest;
  expect(manifest).toMatchObject({ sessionId: "one", hasGaps: false, occurredAt: entry / 1000 });
  expect(manifest.effectivePreRollSeconds).toBeGreaterThanOrEqual(1);
  expect(segments.at(-1)!.endedAt).toBeGreaterThanOrEqual(exit / 1000 + 1);
  expect(segments.map(({ path }) => statSync(path).size)).toEqual(segments.map(({ byteCount }) => byteCount));
  expect(JSON.parse(readFileSync(manifest.manifestPath!, "utf8"))).toEqual(
    JSON.parse(JSON.stringify(manifest)),
  );

  const late = clocksOf(manifest).map((clock, frame) => segments[0]!.startedAt + frame / FPS - clock);
  expect(Math.min(...late)).toBeGreaterThan(-0.1 - longestPause);
  expect(late.toSorted((a, b) => a - b)[Math.floor(late.length / 2)]).toBeLessThan(0.3);
});

test("a hole in the footage is told, and starts a recording of its own", async () => {
  const manifest = await film("on-trade", async (recorder) => {
    recorder.mark({ sessionId: "one", occurredAt: Date.now(), preRollSeconds: 0 });
    await pause(1_500);
    await recorder.interrupt(0.5);
    recorder.end({ sessionId: "one", occurredAt: Date.now(), postRollSeconds: 1 });
  });
  expect(manifest).toMatchObject({ hasGaps: true, effectivePreRollSeconds: 0 });
  expect(new Set(manifest.segments.map(({ initializationPath }) => initializationPath)).size).toBe(2);
});
