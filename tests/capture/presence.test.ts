/*
 * Records one trade while the microphone is switched off for a time and the camera's process is
 * killed, then compares what the clip says with what its video holds. The clip's filmed and voiced
 * spans tell when each device was on. The gap between the two voiced spans decides which seconds
 * of the exported sound must be quiet and which loud.
 */
import { execFileSync } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { expect } from "vitest";
import { ask, wholeClips } from "../driver/bridge.ts";
import { ffmpeg } from "../driver/clips.ts";
import { type Computer, testOn } from "../driver/computer.ts";
import { waitUntil } from "../driver/index.ts";
import { playStep, startSession } from "../driver/simulatedChart.ts";

/** The process in which Chromium reads the camera. When it dies, pages see their camera unplugged. */
function cameraProcess({ home }: Computer): number {
  const processes = execFileSync("ps", ["-eo", "pid,args"], { encoding: "utf8", maxBuffer: 1 << 28 }).split(
    "\n",
  );
  // The line starts with the process id, and parseInt stops at the first character that is not a
  // digit. The home folder tells this application's process from that of another one running at
  // the same time.
  return Number.parseInt(
    processes.find((line) => line.includes("VideoCaptureService") && line.includes(home))!,
    10,
  );
}

/** The highest sample of each second, of 32767. */
function loudness(path: string): number[] {
  const sound = ffmpeg("-i", path, "-vn", "-ac", "1", "-ar", "8000", "-f", "s16le", "-");
  // Views the raw bytes as 16-bit samples, two bytes each, hence half the length.
  const samples = new Int16Array(sound.buffer, sound.byteOffset, sound.length >> 1);
  // An unfinished last second is dropped: 84,000 samples at 8000 a second give 10 values.
  return Array.from({ length: Math.floor(samples.length / 8000) }, (_, second) =>
    samples
      .subarray(second * 8000, (second + 1) * 8000)
      .reduce((most, each) => Math.max(most, Math.abs(each)), 0),
  );
}

testOn.runIf(process.platform === "linux")(
  "a video has every word, and its clip tells when the microphone was off and the camera unplugged",
  { timeout: 300_000 },
  async ({ computer }) => {
    const page = await computer.openApplication();
    const on = { cameraEnabled: true, microphoneEnabled: true };
    await ask(page, "updateSettings", { ...on, autoExportEnabled: false, recordMode: "rolling" });
    await startSession(page, { preRollSeconds: 5, postRollSeconds: 3 });
    const camera = async () => (await ask(page, "bootstrap")).capture.webcam;
    // Longer than the 5 s pre-roll, so the clip can begin with a full one.
    await pause(6000);
    playStep(computer.home, { do: "trade", quantity: 1, price: 21_450 });
    await pause(5000);
    await ask(page, "updateSettings", { microphoneEnabled: false });
    // Switching the microphone off must not interrupt the camera.
    expect(await camera()).toMatchObject({ status: "recording", audio: "disabled" });
    await pause(5000);
    await ask(page, "updateSettings", { microphoneEnabled: true });
    await pause(3000);
    process.kill(cameraProcess(computer), "SIGKILL");
    // It is back within a moment.
    await pause(3000);
    await waitUntil("the camera's return", async () => (await camera())?.status === "recording", 100_000);
    await pause(3000);
    playStep(computer.home, { do: "trade", quantity: 0, price: 21_450 });
    const clip = await waitUntil(
      "the clip",
      async () => (await wholeClips(page)).find(({ segments }) => segments.length > 0),
      100_000,
    );

    const { filmed, voiced } = clip;
    // Exactly two spans each, the first from the clip's start: one interruption of the picture and
    // one of the sound.
    expect([filmed, voiced]).toEqual([
      [expect.objectContaining({ start: 0 }), expect.anything()],
      [expect.objectContaining({ start: 0 }), expect.anything()],
    ]);
    const [off, back] = [voiced![0]!.end, voiced![1]!.start];
    expect(back - off).toBeCloseTo(5, 0);
    // The camera was killed about 3 s after the microphone came back, so its first span must
    // outlast the silence.
    expect(filmed![0]!.end).toBeGreaterThan(back);
    const { exportPath } = await ask(page, "renderClip", clip.id, "clean", { quality: "fast" });
    // On a busy computer a switch reaches the microphone a moment late.
    const moment = 0.5;
    for (const [second, loudest] of loudness(exportPath!).entries()) {
      // Only seconds lying wholly on one side are judged. With off at 10.2 and back at 15.2,
      // seconds 11 to 14 must be quiet, those up to 9 and from 16 on must be loud, and 10 and 15
      // are skipped as mixed.
      if (second > off + moment && second + 1 < back) expect(loudest, `second ${second}`).toBeLessThan(100);
      if (second + 1 < off || second > back + moment)
        expect(loudest, `second ${second}`).toBeGreaterThan(1000);
    }
  },
);
