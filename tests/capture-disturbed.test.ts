/*
 * Drives the whole application through trades that go wrong on the way, and checks that each still
 * ends as a video showing the right moments. A simulated chart plays scripted trades while
 * `Trader` opens the application, starts a session, sends signals to the capture helper and waits
 * on status the page has been told. The page collects events in `told` and `capture`, which must
 * be set up before a session starts, since the waiting methods read only these. At the end the
 * exported file is decoded again, and the clock drawn on the chart is compared with the times kept
 * in the clip.
 */
import { execFile } from "node:child_process";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { expect } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { AppSettings } from "#model/settings.ts";
import { readClockMark } from "#simulators/capture-helper/clockMark.ts";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { type Computer, testOn } from "./driver/computer.ts";
import { type DrivenWindow, waitUntil } from "./driver/index.ts";
import { ask, CHART } from "./driver/simulatedChart.ts";

const PATIENCE_MS = 120_000;
/**
 * The rate at which the exported video is sampled, so a time in seconds times ten is the index of
 * its picture.
 */
const LOOKS_PER_SECOND = 10;
/** How long a helper on a busy machine may go without taking a picture; longest while everything starts. */
const PAUSE_MS = { entry: 10_000, exit: 4000 };
/**
 * The trade each application of these tests opens with. A quantity of -3 has to come back from the
 * clip as side "short" with quantity 3.
 */
const ENTRY = { at: 4, do: "trade", quantity: -3, price: 21_450 } as const;
/**
 * Record mode and platform change together, so two runs cover both values of each.
 */
const MODES = [
  ["on-trade", "win32"],
  ["rolling", "darwin"],
] as const;

const run = promisify(execFile);
/** The tests mostly wait for their trades, so they do it together. */
const together = testOn.concurrent;

/** Someone who records with the camera on, and looks at every video. */
class Trader {
  page!: DrivenWindow;
  /**
   * Epoch milliseconds at which the session had been started. Trades that closed earlier may lack
   * camera footage.
   */
  private cameraOpenAt = 0;
  /**
   * Ids of clips already checked. It outlives a restart of the application within a test, so clips
   * that are read back from disk are not counted as new.
   */
  private readonly watched = new Set<string>();

  constructor(private readonly computer: Computer) {}

  /**
   * The given settings are spread last and win over the defaults here. The listener goes in at the
   * end, so `told` and `capture` know nothing of what happened before it.
   */
  async opensApplication(settings: Partial<AppSettings>, ...steps: ScenarioStep[]): Promise<void> {
    this.page = await this.computer.openApplication(ENTRY, ...steps);
    await ask(this.page, "updateSettings", { cameraEnabled: true, captureFps: 30, ...settings });
    // The chart's first picture takes long to draw, and its trades would not wait.
    await ask(this.page, "captureSourceThumbnail", CHART.id);
    await this.page.evaluate(`window.told = new Set();
      void velmora.onEvent(({ type, payload }) => {
        told.add(payload.title ?? payload.phase);
        if (type === "capture-status") window.capture = payload;
      })`);
  }

  /**
   * Returns only once the camera has written bytes and a trade has gained a segment, so whatever a
   * test does next hits a recording that is really under way.
   */
  async startsSession(): Promise<void> {
    const settings = { preRollSeconds: 3, postRollSeconds: 1, segmentSeconds: 2 };
    await ask(this.page, "startCapture", { source: CHART, settings });
    this.cameraOpenAt = Date.now();
    await this.sees(({ webcam }) => webcam?.bytesWritten);
    await this.recordsOn();
  }

  /** Until the helper that runs now has kept some more seconds of a trade. */
  async recordsOn(): Promise<void> {
    // A frame count of 0 does not satisfy the condition, so a helper that has just been restarted
    // must first deliver pictures. Only then is the segment count taken as the mark to beat: with
    // 2 segments at that moment, the wait ends at 3.
    const { segmentCount: before = 0 } = await this.sees(
      ({ phase, framesCaptured }) => phase === "in-trade" && framesCaptured,
    );
    await this.sees(({ segmentCount = 0 }) => segmentCount > before);
  }

  /** Until the page has been told a notice of this title, or this phase. */
  hears(news: string): Promise<unknown> {
    // `delete` answers true only if the entry was there, and removes it. The same news can thus be
    // awaited again: the second "Capture helper restarted" of a test needs a second notice.
    return waitUntil(news, () => this.page.evaluate(`told.delete("${news}")`), PATIENCE_MS);
  }

  /**
   * Asks for the process id anew at each call, because a restarted helper has another one. The id
   * returned is that of the process that got the signal, so a test can later check that this very
   * process is gone.
   */
  async signalHelper(signal: NodeJS.Signals): Promise<number> {
    const { processId } = (await ask(this.page, "bootstrap")).nativeEngine.identity!;
    process.kill(processId, signal);
    return processId;
  }

  async seesMainWindow(): Promise<boolean> {
    const windows = await this.computer.application.windows();
    return windows.some(({ title, visible }) => title === "Velmora" && visible);
  }

  /**
   * Leaves out what `watchesVideos` has already checked, so each disturbance is judged by its own
   * clips although the library keeps growing.
   */
  async newClips(): Promise<ClipRecord[]> {
    return (await ask(this.page, "bootstrap")).clips.filter(({ id }) => !this.watched.has(id));
  }

  async watchesVideos(count: number, after: string): Promise<void> {
    // Being "ready" is not enough: the measured length of the export must lie within half a second
    // of the clip's. For a clip of 12 s, 11.6 s passes and 11.4 s does not.
    const isExported = ({ status, verified, durationSeconds }: ClipRecord) =>
      status === "ready" && Math.abs(verified!.durationSeconds - durationSeconds) < 0.5;
    const exported = async () => {
      const clips = await this.newClips();
      if (clips.every(isExported)) return clips;
      // Names the failure reason or the status of each clip in the message, in the order of the
      // list.
      throw new Error(clips.map(({ status, failureReason }) => failureReason ?? status).join());
    };
    const clips = await waitUntil(`the exports after ${after}`, exported, PATIENCE_MS);
    expect(clips, after).toMatchObject(Array(count).fill({ symbol: "NQ1!", side: "short", quantity: 3 }));
    for (const clip of clips) {
      this.watched.add(clip.id);
      await expectRightSeconds(clip, after);
      // On a busy machine a short trade is over before the camera has opened.
      if (clip === clips[0] || Date.parse(clip.closedAt) > this.cameraOpenAt) await expectCamera(clip, after);
    }
  }

  /**
   * Wraps the status in an array so that `find` gives back the status itself when the condition
   * holds and undefined when it does not. The condition's source text becomes the name of the
   * wait.
   */
  private sees(holds: (status: CaptureStatus) => unknown): Promise<CaptureStatus> {
    const look = async () => [await this.page.evaluate<CaptureStatus>("capture")].find(holds);
    return waitUntil(`a status with ${holds}`, look, PATIENCE_MS);
  }
}

together.for(MODES)(
  "a trade becomes its video whichever process is lost (%s, as on %s)",
  { timeout: 480_000 },
  async ([recordMode, platform], { computer }) => {
    // Has to be set before the application is opened, which happens in `opensApplication`.
    computer.platform = platform;
    const trader = new Trader(computer);
    await trader.opensApplication({ recordMode });

    // A killed helper is gone at once, while a stopped one still exists and merely falls silent.
    // Both must lead to a restart, to the end of the old process and to one single clip.
    for (const signal of ["SIGKILL", "SIGSTOP"] as const) {
      await trader.startsSession();
      const lost = await trader.signalHelper(signal);
      await trader.hears("Capture helper restarted");
      await trader.recordsOn();
      // The second value shows that the main window stays hidden while the recording goes on with
      // a new helper.
      expect([await isRunning(lost), await trader.seesMainWindow()]).toEqual([false, false]);
      await ask(trader.page, "stopCapture");
      await waitUntil("the main window", () => trader.seesMainWindow());
      await trader.watchesVideos(1, `a helper's ${signal}`);
    }

    // Here nobody waits for the restart: the stop is asked for straight after the kill, so the
    // clip must be made from what was already written.
    await trader.startsSession();
    await trader.signalHelper("SIGKILL");
    await ask(trader.page, "stopCapture");
    await trader.watchesVideos(1, "a stop without a helper");

    await trader.startsSession();
    await trader.signalHelper("SIGKILL");
    process.kill(computer.application.pid!, "SIGKILL");
    // The next start uses the same computer, so the old application must have ended before it.
    await computer.application.ended;
    await trader.opensApplication({});
    // After the restart the test asks for the exports itself, and `watchesVideos` then waits for
    // them.
    for (const { id } of await trader.newClips()) await ask(trader.page, "renderClip", id, "clean");
    await trader.watchesVideos(1, "the application's end");
  },
);

together.for(MODES)(
  "so do a trade that ends, and the next that opens during its hold and stalls (%s, as on %s)",
  { timeout: 480_000 },
  async ([recordMode, platform], { computer }) => {
    computer.platform = platform;
    const trader = new Trader(computer);
    await trader.opensApplication(
      { recordMode },
      { at: 12, do: "trade", quantity: 0 },
      { ...ENTRY, at: 19, price: 21_500 },
      { at: 24, do: "gap", seconds: 4 },
    );
    // The script closes the first trade at 12 and opens the next at 19 with another price. The gap
    // at 24 therefore falls into the second trade.
    await trader.startsSession();
    await trader.hears("stalled");
    await trader.recordsOn();
    await ask(trader.page, "stopCapture");
    // The stalled trade is the later one, and it is expected at the head of the list.
    expect((await trader.newClips())[0]).toMatchObject({ hasGaps: true });
    await trader.watchesVideos(2, "a re-entry and a stall");
  },
);

together(
  "without pill and tray the main window stays, and a hung helper ends with it",
  async ({ computer }) => {
    const trader = new Trader(computer);
    await trader.opensApplication({ overlayEnabled: false });
    await trader.startsSession();
    expect(await trader.seesMainWindow()).toBe(true);
    // A stopped process cannot act on a polite request to end, so quitting must get rid of it by
    // other means.
    const hung = await trader.signalHelper("SIGSTOP");
    await computer.application.quit();
    await waitUntil("the helper's end", async () => !(await isRunning(hung)));
  },
);

/** The exported video shows the chart's clock of the entry and of the exit at their markers. */
async function expectRightSeconds(clip: ClipRecord, after: string): Promise<void> {
  // One clock reading for each tenth of a second of the video, in epoch milliseconds like the
  // parsed times below.
  const clocks = await clocksIn(clip);
  for (const [type, time] of [
    ["entry", clip.openedAt],
    ["exit", clip.closedAt],
  ] as const) {
    const { offsetSeconds } = clip.markers.find((marker) => marker.type === type)!;
    // A marker at 3.24 s gives index 32, the picture at 3.2 s. A marker beyond the last picture is
    // compared with that last one.
    const shown = clocks[Math.round(offsetSeconds * LOOKS_PER_SECOND)] ?? clocks.at(-1)!;
    // The latest clock in the video that is not after the trade's time. The first check limits how
    // old that picture may be, the second how far the marker's picture is from it. With an exit at
    // 20.0 s and the last picture before it at 17.5 s, 2.5 s are within the 4 s allowed, and the
    // marker must show a clock less than 1 s from 17.5.
    const due = clocks.findLast((clock) => clock <= Date.parse(time)) ?? clocks[0]!;
    expect(Math.abs(due - Date.parse(time)), `the ${type} after ${after}`).toBeLessThan(PAUSE_MS[type]);
    expect(Math.abs(shown - due), `the ${type} marker after ${after}`).toBeLessThan(1000);
  }
}

async function clocksIn({ exportPath, recordedSize }: ClipRecord): Promise<number[]> {
  // Scaling back to the recorded size puts the clock's pixels where `readClockMark` looks for
  // them, whatever size the export has.
  const { width, height } = recordedSize!;
  const pictures = ["-vf", `fps=${LOOKS_PER_SECOND},scale=${width}:${height}`, "-pix_fmt", "gray"];
  const { stdout } = await run(
    "ffmpeg",
    ["-v", "error", "-i", exportPath!, ...pictures, "-f", "rawvideo", "-"],
    {
      encoding: "buffer",
      maxBuffer: 200e6,
      timeout: PATIENCE_MS,
    },
  );
  // Gray has one byte per pixel, so width times height bytes are one picture. At 1000 by 600 the
  // pixel x 5, y 10 of picture 2 is byte (2 * 600 + 10) * 1000 + 5 = 1,210,005.
  return Array.from({ length: stdout.length / (width * height) }, (_, frame) =>
    readClockMark((x, y) => stdout[(frame * height + y) * width + x]!, height),
  );
}

/**
 * `ffprobe` prints one line per stream, so the comparison with "video" also fails if the file has
 * a sound track.
 */
async function expectCamera({ webcamPath = "", vault }: ClipRecord, after: string): Promise<void> {
  expect(dirname(webcamPath), `the camera after ${after}`).toBe(join(vault!.directory, "camera"));
  const streams = ["-v", "error", "-show_entries", "stream=codec_type", "-of", "csv=p=0", webcamPath];
  expect((await run("ffprobe", streams, { timeout: PATIENCE_MS })).stdout.trim()).toBe("video");
}

/** A process that has ended stays listed until somebody collects it. */
const isRunning = (processId: number): Promise<boolean> =>
  run("ps", ["-o", "state=", "-p", `${processId}`]).then(
    ({ stdout }) => !stdout.startsWith("Z"),
    () => false,
  );
