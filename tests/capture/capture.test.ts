/*
 * Plays a single trade with every kind of doubt in it and checks that one clip results, with the
 * right messages, plan, markers and footage. Changes of the chart are played as steps into the
 * computer's home, and the test waits on the status in the page before it goes on. The page
 * gathers the words shown to the user from the moment a session leaves idle, and these are
 * compared as a whole after the stop.
 */
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { ask, wholeClips } from "../driver/bridge.ts";
import { probe, streamsOf } from "../driver/clips.ts";
import { testOn } from "../driver/computer.ts";
import { type DrivenWindow, waitUntil } from "../driver/index.ts";
import { playStep, startSession } from "../driver/simulatedChart.ts";

/** The helper's own messages, of which one a second comes between those that are compared. */
const SAID_BY_HELPER = /^(Buffering|Recording|Keeping the moments after)/;

const firstClip = (page: DrivenWindow, isDone: (clip: ClipRecord) => boolean): Promise<ClipRecord> =>
  waitUntil("the clip", async () => (await wholeClips(page)).find(isDone), 100_000);

testOn(
  "a trade of 30 s is one clip with its footage, the camera and the sound, whatever the chart seems to show",
  { timeout: 300_000 },
  async ({ computer }) => {
    // Automatic export is switched off below, so the clip is expected to stay "raw".
    const page = await computer.openApplication();
    await ask(page, "updateSettings", {
      cameraEnabled: true,
      microphoneEnabled: true,
      autoExportEnabled: false,
      recordMode: "rolling",
    });
    await page.evaluate(`window.told = []; void velmora.onEvent(({ type, payload }) => {
    if (type === "notice") told.push(payload.title);
    if (type !== "capture-status") return;
    if (payload.phase === "arming" && window.capture?.phase === "idle") told.length = 0;
    if (payload.message) told.push(payload.message);
    window.capture = payload;
  })`);
    await startSession(page, { preRollSeconds: 15, postRollSeconds: 5 });
    // The condition is JavaScript for the page and at the same time the name of the wait.
    const until = (condition: string) => waitUntil(condition, () => page.evaluate(condition), 100_000);
    const errors = async () => (await ask(page, "getDiagnostics")).recentErrors;
    // Errors noted before the trade are counted here and cut off later, so the comparison sees
    // only new ones.
    const earlierErrors = (await errors()).length;
    // Waits until the watcher itself reports the quantity. Without this a following step could
    // replace one that was not yet seen.
    const hold = async (quantity: number) => {
      playStep(computer.home, { do: "trade", quantity, price: 21_450, takeProfit: 1600 });
      await until(`capture.chartWatcher.currentPosition === ${quantity}`);
    };

    // The buffer must hold the full 15 s before the entry, or the entry marker could not lie at 15
    // s or later.
    await until("capture.retainedSeconds >= 15");
    await hold(2);
    // Started but not awaited, so the steps below run within these 30 s. The final exit waits for
    // the timer, which keeps the distance between entry and exit above 29 s.
    const thirtySeconds = pause(30_000);
    // A position of 5000 while 2 are held must be ignored and leave one error, which is checked
    // below.
    playStep(computer.home, { do: "misread", quantity: 5000 });
    await pause(10_000);
    await hold(3);
    // The chart shows no position and then 3 again. This may start the confirmation of an exit but
    // must not split the trade, hence the single clip at the end.
    await hold(0);
    await hold(3);
    await thirtySeconds;
    await hold(0);
    const clip = await firstClip(page, ({ segments }) => segments.length > 0);
    expect((await ask(page, "stopCapture")).phase).toBe("idle");
    const told = await page.evaluate<string[]>("told");
    // Messages that count down differ only in their ending, so "Keeping 5s after the exit — 4s"
    // and "… — 3s" become the same text. The set then keeps each text once, in the order of its
    // first appearance.
    const ownWords = told
      .filter((text) => !SAID_BY_HELPER.test(text))
      .map((text) => text.replace(/ — \d+s$/, ""));
    expect([...new Set(ownWords)]).toEqual([
      "Preparing the rolling buffer…",
      "Watching the selected TradingView window for your next trade",
      "Long NQ1! detected",
      "Confirming the exit before finishing this clip",
      "Keeping 5s after the exit",
      "Trade recorded",
    ]);
    expect(clip).toMatchObject({
      symbol: "NQ1!",
      side: "long",
      quantity: 3,
      status: "raw",
      hasGaps: false,
      webcamHasAudio: true,
    });
    expect((await errors()).slice(earlierErrors)).toEqual([
      expect.stringContaining("ignored 5000 against an open position of 2"),
    ]);
    expect((await ask(page, "bootstrap")).clips).toHaveLength(1);

    const plan = clip.autoEdit!.segments;
    expect(plan.map(({ kind }) => kind)).toEqual([
      ...["context", "setup", "entry", "context", "add", "context", "exit", "context"],
    ]);
    // The first marker is taken as the entry and the last as the exit, with the added contract
    // between them.
    const [entry, exit] = [clip.markers[0]!.offsetSeconds, clip.markers.at(-1)!.offsetSeconds];
    expect(entry).toBeGreaterThanOrEqual(15);
    expect(exit - entry).toBeGreaterThan(29);
    expect(clip.durationSeconds - exit).toBeGreaterThanOrEqual(5);

    for (const { path } of clip.segments) expect(dirname(path)).toBe(join(clip.vault!.directory, "source"));
    // The initialization part comes once, in front of all segments, and `concat:` reads the files
    // as one stream of bytes.
    const parts = [clip.segments[0]!.initializationPath, ...clip.segments.map(({ path }) => path)];
    const footage = `concat:${parts.join("|")}`;
    expect(streamsOf(footage)).toEqual(["video"]);
    const pictures = probe(footage, "-show_entries", "packet=pts_time").map(Number.parseFloat);
    // Packets need not be stored in the order they are shown, so the span runs from the smallest
    // to the largest time. With 0 digits, `toBeCloseTo` allows a difference below half a second.
    expect(Math.max(...pictures) - Math.min(...pictures)).toBeCloseTo(clip.durationSeconds, 0);
    expect(streamsOf(clip.webcamPath!)).toEqual(["audio", "video"]);
  },
);
