import { execFile } from "node:child_process";
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { expect } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import type { ClipRecord } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { AppSettings } from "#model/settings.ts";
import { readClockMark } from "#simulators/capture-helper/clockMark.ts";
import { ask, wholeClips } from "../driver/bridge.ts";
import { streamsOf } from "../driver/clips.ts";
import { type Computer, testOn } from "../driver/computer.ts";
import { type DrivenWindow, waitUntil } from "../driver/index.ts";
import { isRunning } from "../driver/processes.ts";
import { cachedFootage, playStep, startSession } from "../driver/simulatedChart.ts";

const PATIENCE_MS = 120_000;
const LOOKS_PER_SECOND = 10;
const MODES = [
  ["on-trade", "win32"],
  ["rolling", "darwin"],
] as const;

/** On Windows a process cannot be paused, only ended. */
const HANG = process.platform === "win32" ? "SIGKILL" : "SIGSTOP";

const run = promisify(execFile);
/** The tests mostly wait for their trades, so they do it together. */
const together = testOn.concurrent;
const slowly = { timeout: 480_000 };

/** Someone who looks at every video, and does each thing once the last has shown: nothing races with the clock. */
class Trader {
  page!: DrivenWindow;
  private price = 21_450;
  private readonly watched = new Set<string>();

  constructor(private readonly computer: Computer) {}

  async opensApplication(settings?: Partial<AppSettings>): Promise<void> {
    this.page = await this.computer.openApplication();
    // Only the page's bridge is used, and drawing the page takes more time than the recording.
    await this.page.evaluate("document.documentElement.hidden = true");
    if (settings) await ask(this.page, "updateSettings", { captureFps: 30, ...settings });
    await this.page.evaluate(`window.told = new Set();
      void velmora.onEvent(({ type, payload }) => {
        told.add(payload.title ?? payload.phase);
        if (type === "capture-status") window.capture = payload;
      })`);
  }

  /** The segments are too long to get full, so a helper that is lost leaves only the one that it was writing. */
  async startsSession(): Promise<void> {
    await startSession(this.page, { preRollSeconds: 3, postRollSeconds: 1, segmentSeconds: 30 });
  }

  async enters(): Promise<void> {
    const { activeTradeId: before } = await this.sees(() => true);
    this.price += 50;
    playStep(this.computer.home, { do: "trade", quantity: -3, price: this.price });
    await this.sees(({ activeTradeId = before }) => activeTradeId !== before);
    await this.recordsOn();
  }

  /** Closes the trade, and waits until the exit is being confirmed and the helper has written it. */
  async exits(): Promise<void> {
    playStep(this.computer.home, { do: "trade", quantity: 0 });
    await this.sees(({ message }) => message?.startsWith("Confirming the exit"));
    // The exit lies three scans back: so many more it took to be believed.
    await this.recordsOn(Date.now() - 1500);
  }

  /** Waits until the helper that runs now has written some more of a trade. */
  async recordsOn(until = Date.now() + 500): Promise<void> {
    await waitUntil("more footage", () => this.writtenUntil() > until, PATIENCE_MS);
  }

  /** Waits until the page has been told a notice of this title, or this phase. */
  hears(news: string): Promise<unknown> {
    return waitUntil(news, () => this.page.evaluate(`told.delete("${news}")`), PATIENCE_MS);
  }

  async losesApplication(): Promise<void> {
    const orphan = await this.helperProcess();
    process.kill(this.computer.application.pid!, "SIGKILL");
    await waitUntil("the helper's end", async () => !(await isRunning(orphan)), PATIENCE_MS);
    await this.opensApplication();
  }

  async helperProcess(): Promise<number> {
    return (await ask(this.page, "bootstrap")).nativeEngine.identity!.processId;
  }

  async seesMainWindow(): Promise<boolean> {
    const windows = await this.computer.application.windows();
    return windows.some(({ title, visible }) => title === "Velmora" && visible);
  }

  async clips(): Promise<ClipRecord[]> {
    return wholeClips(this.page);
  }

  /** Waits for so many clips with footage: the application starts before it has recovered what was left on disk. */
  hasClips(
    count: number,
    isReady = ({ segments }: ClipRecord) => segments.length > 0,
  ): Promise<ClipRecord[]> {
    const look = async () => {
      const clips = await this.clips();
      return clips.length === count && clips.every(isReady) && clips;
    };
    return waitUntil(`${count} clip(s)`, look, 2 * PATIENCE_MS);
  }

  /** Exports the clip by its own plan and at its own size, which takes a fraction of the time. */
  async exports({ id, autoEdit }: ClipRecord): Promise<ClipRecord> {
    const edit = {
      ...autoEdit!,
      aspect: "original" as const,
      overlays: [],
      updatedAt: new Date().toISOString(),
    };
    await ask(this.page, "saveClipEdit", id, edit);
    await ask(this.page, "renderClip", id, "clean");
    const exported = (await this.clips()).find((clip) => clip.id === id)!;
    expect(exported).toSatisfy(isExportedWhole);
    return exported;
  }

  /** Exports the clips of the latest trades, newest first, and checks what their videos show. */
  async watchesVideos(...trades: string[]): Promise<ClipRecord[]> {
    const all = await this.hasClips(this.watched.size + trades.length);
    const clips = all.filter(({ id }) => !this.watched.has(id));
    expect(clips).toMatchObject(trades.map(() => ({ symbol: "NQ1!", side: "short", quantity: 3 })));
    for (const [index, clip] of clips.entries()) {
      this.watched.add(clip.id);
      await expectRightSeconds(await this.exports(clip), trades[index]!);
      expectCamera(clip, trades[index]!);
    }
    return clips;
  }

  private sees(holds: (status: CaptureStatus) => unknown): Promise<CaptureStatus> {
    const look = async () => [await this.page.evaluate<CaptureStatus>("capture")].find(holds);
    return waitUntil(`a status with ${holds}`, look, PATIENCE_MS);
  }

  /** Epoch milliseconds. */
  private writtenUntil(): number {
    const segments = cachedFootage(this.computer.home).flatMap((manifest) => manifest.segments);
    return Math.max(...segments.map(({ endedAt }) => endedAt * 1000));
  }
}

together.for(MODES)(
  "a trade becomes its video whatever disturbs it (%s, as on %s)",
  slowly,
  async ([recordMode, platform], { computer }) => {
    computer.platform = platform;
    const trader = new Trader(computer);
    await trader.opensApplication({ recordMode, cameraEnabled: true, autoExportEnabled: false });
    await trader.startsSession();
    await trader.enters();

    for (const signal of new Set(["SIGKILL", HANG] as const)) {
      const lost = await trader.helperProcess();
      process.kill(lost, signal);
      await trader.hears("Capture helper restarted");
      await trader.recordsOn();
      expect(await isRunning(lost)).toBe(false);
    }
    await trader.page.evaluate("told.clear()");
    playStep(computer.home, { do: "gap", seconds: 3 });
    await trader.hears("stalled");
    await trader.recordsOn();
    await trader.exits();
    await trader.enters();
    await trader.exits();
    process.kill(await trader.helperProcess(), "SIGKILL");
    await ask(trader.page, "stopCapture");
    await waitUntil("the main window", () => trader.seesMainWindow());
    const [, holed] = await trader.watchesVideos(
      "a re-entry during the hold, stopped without a helper",
      "a trade whose helper was killed, hung and stalled",
    );
    expect(holed).toMatchObject({ hasGaps: true });
    expect(buildMediaTimeline(holed!.segments).gaps.length).toBeGreaterThanOrEqual(3);

    await trader.startsSession();
    await trader.enters();
    await trader.exits();
    await trader.losesApplication();
    await trader.watchesVideos("a trade whose application was killed");
  },
);

together(
  "a clip outlives a library that cannot be read, and a drive that is away",
  slowly,
  async ({ computer }) => {
    const trader = new Trader(computer);
    const userData = join(computer.home, "user-data");
    const [library, drive] = [join(userData, "velmora-clips.jsonl"), join(computer.home, "Videos")];
    await trader.opensApplication({ overlayEnabled: false });
    await trader.startsSession();
    await trader.enters();
    process.kill(await trader.helperProcess(), "SIGKILL");
    await trader.hears("Capture helper restarted");
    await trader.recordsOn();
    expect(await trader.seesMainWindow(), "the window is back when the helper is lost").toBe(true);
    await ask(trader.page, "stopCapture");
    const clips = await trader.hasClips(1, isExportedWhole);
    const hung = await trader.helperProcess();
    process.kill(hung, HANG);
    await computer.application.quit();
    await waitUntil("the hung helper's end", async () => !(await isRunning(hung)));

    // One start finds no library that can be read, and a computer whose drive is not mounted.
    renameSync(drive, `${drive} away`);
    mkdirSync(drive);
    renameSync(library, `${library} held`);
    symlinkSync(library, library);
    await trader.opensApplication();
    expect(await trader.clips()).toEqual([]);
    await computer.application.quit();
    renameSync(`${library} held`, library);
    await trader.opensApplication();
    expect(await trader.clips()).toEqual(clips);
    expect((await ask(trader.page, "bootstrap")).settings.overlayEnabled).toBe(false);
    await trader.startsSession();
    await trader.enters();
    await trader.losesApplication();
    const [cutOff, ...others] = await trader.hasClips(2);
    expect(others).toEqual(clips);
    expect(cutOff).toMatchObject({ symbol: "NQ1!", side: "short", quantity: 3 });
    await computer.application.quit();

    // The drive is back, and the library is damaged: the clip's folder knows it all.
    renameSync(drive, `${drive} covered`);
    renameSync(`${drive} away`, drive);
    writeFileSync(library, "{");
    await trader.opensApplication();
    // What a found folder says of files elsewhere does not count, and a new still is made of its footage.
    const [{ manifestPath: _gone, ...own }] = clips as [ClipRecord];
    await expect.poll(() => trader.clips()).toEqual([{ ...own, thumbnailPath: expect.any(String) }]);
  },
);

const isExportedWhole = ({ status, verified, durationSeconds }: ClipRecord): boolean =>
  status === "ready" && Math.abs(verified!.durationSeconds - durationSeconds) < 0.5;

/** The exported video shows the chart's clock of the entry and of the exit at their markers. */
async function expectRightSeconds(clip: ClipRecord, trade: string): Promise<void> {
  const clocks = await clocksIn(clip);
  for (const [type, time] of [
    ["entry", clip.openedAt],
    ["exit", clip.closedAt],
  ] as const) {
    const { offsetSeconds } = clip.markers.find((marker) => marker.type === type)!;
    const shown = clocks[Math.ceil(offsetSeconds * LOOKS_PER_SECOND)] ?? clocks.at(-1)!;
    expect(Math.abs(shown - Date.parse(time)), `the ${type} of ${trade}`).toBeLessThan(1000);
  }
}

async function clocksIn({ exportPath, recordedSize }: ClipRecord): Promise<number[]> {
  const { width, height } = recordedSize!;
  const pictures = ["-vf", `fps=${LOOKS_PER_SECOND}:round=up,scale=${width}:${height}`, "-pix_fmt", "gray"];
  const { stdout } = await run(
    "ffmpeg",
    ["-v", "error", "-i", exportPath!, ...pictures, "-f", "rawvideo", "-"],
    {
      encoding: "buffer",
      maxBuffer: 200e6,
      timeout: PATIENCE_MS,
    },
  );
  return Array.from({ length: stdout.length / (width * height) }, (_, frame) =>
    readClockMark((x, y) => stdout[(frame * height + y) * width + x]!, height),
  );
}

function expectCamera(
  { webcamPath = "", webcamOffsetSeconds, webcamHasAudio, vault }: ClipRecord,
  trade: string,
): void {
  expect(dirname(webcamPath), `the camera of ${trade}`).toBe(join(vault!.directory, "camera"));
  expect(webcamOffsetSeconds, `what the camera saw before ${trade}`).toBeGreaterThan(-4);
  expect(streamsOf(webcamPath)).toContain("video");
  expect(webcamHasAudio, "with the microphone off").toBe(false);
}
