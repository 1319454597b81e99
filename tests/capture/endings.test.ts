/*
 * Drives capture sessions into different moments, ends them there, and checks that the recorded
 * files stop growing soon after. An entry of PHASES brings a Leaver to its moment and asks for the
 * stop, or lets the helper's refusal finish the session. The test then compares file sizes over
 * three seconds and waits for an idle or failed phase before it goes on. The entries share one
 * application and one home folder, so what one of them changes for the helpers still holds for the
 * next.
 */
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect } from "vitest";
import type { CapturePhase } from "#contract/capture.ts";
import { ask } from "../driver/bridge.ts";
import { type Computer, testOn } from "../driver/computer.ts";
import { type DrivenWindow, waitUntil } from "../driver/index.ts";
import { CHART, captureCache, changeScenario, playStep, startSession } from "../driver/simulatedChart.ts";

/**
 * Bounds the waits on a phase, a message or a ready helper. It is separate from the two seconds
 * within which recording has to end.
 */
const PATIENCE_MS = 100_000;

/** Someone who ends sessions at every moment. */
class Leaver {
  constructor(
    private readonly computer: Computer,
    private readonly page: DrivenWindow,
  ) {}

  begins = () => startSession(this.page, { preRollSeconds: 3, postRollSeconds: 20, segmentSeconds: 2 });
  beginsWithoutWaiting = () => ask(this.page, "startCapture", { source: CHART });
  /** Does not wait for the answer: recording has to end at once, whatever the session still has to save. */
  ends = () => void ask(this.page, "stopCapture").catch(() => {});
  /**
   * The quantity is the position held from now on, not an amount to add: 2 opens a trade and 0
   * closes it.
   */
  holds = (quantity: number) => playStep(this.computer.home, { do: "trade", quantity, price: 21_450 });
  sees = (phase: CapturePhase) =>
    waitUntil(phase, async () => (await this.status()).phase === phase, PATIENCE_MS);
  status = async () => (await ask(this.page, "bootstrap")).capture;
  /**
   * Asks for the process id at the time of the call, because a killed helper's successor has
   * another one.
   */
  signal = async (name: NodeJS.Signals) =>
    process.kill((await ask(this.page, "bootstrap")).nativeEngine.identity!.processId, name);
  /** Changes what the next capture helpers do. */
  helpers = (change: Parameters<typeof changeScenario>[1]) => changeScenario(this.computer.home, change);
  isReady = () =>
    waitUntil(
      "the helper",
      async () => (await ask(this.page, "bootstrap")).nativeEngine.health === "ready",
      PATIENCE_MS,
    );
}

/**
 * Object entries with such names run in the order written, and the last one depends on that.
 */
const PHASES: Record<string, (leaver: Leaver) => Promise<unknown>> = {
  flat: async (leaver) => {
    await leaver.begins();
    leaver.ends();
  },
  "in a trade": async (leaver) => {
    await leaver.begins();
    leaver.holds(2);
    await leaver.sees("in-trade");
    leaver.ends();
  },
  "while the exit is confirmed": async (leaver) => {
    await leaver.begins();
    leaver.holds(2);
    await leaver.sees("in-trade");
    leaver.holds(0);
    await waitUntil(
      "the hold",
      async () => (await leaver.status()).message?.startsWith("Confirming"),
      PATIENCE_MS,
    );
    leaver.ends();
  },
  "in the post-roll": async (leaver) => {
    await leaver.begins();
    leaver.holds(2);
    await leaver.sees("in-trade");
    leaver.holds(0);
    await leaver.sees("post-roll");
    leaver.ends();
  },
  "while it starts": async (leaver) => {
    await leaver.signal("SIGSTOP");
    // The frozen helper cannot answer, so awaiting the start here would block the step that ends
    // it. The catch keeps a start that fails from surfacing as an unhandled rejection.
    void leaver.begins().catch(() => {});
    await leaver.sees("arming");
    leaver.ends();
    // Keeps the helper frozen for a second after the stop is sent, so that the start and the stop
    // are both pending when it wakes.
    await pause(1000);
    await leaver.signal("SIGCONT");
  },
  "while its camera opens": async (leaver) => {
    await leaver.beginsWithoutWaiting();
    leaver.ends();
  },
  "without its helper": async (leaver) => {
    await leaver.begins();
    // Has to precede the kill, since the change reaches the helpers started afterwards.
    leaver.helpers(() => ({ isSilent: true }));
    await leaver.signal("SIGKILL");
    await leaver.sees("error");
    leaver.ends();
    // The next entry first waits for a ready helper, so the silence is lifted again.
    leaver.helpers(() => ({ isSilent: false }));
  },
  "when no other helper can go on": async (leaver) => {
    await leaver.begins();
    // This refusal is left in place on purpose: the entry after this one expects its start to fail
    // with the same words.
    leaver.helpers(() => ({ refuse: { startCapture: "The chosen window is gone." } }));
    await leaver.signal("SIGKILL");
    await waitUntil(
      "the refusal",
      async () => (await leaver.status()).message?.includes("gone"),
      PATIENCE_MS,
    );
  },
  "that could not start": async (leaver) => {
    await expect(leaver.begins()).rejects.toThrow("gone");
  },
};

/** The bytes of everything that chart, camera and microphone have been recorded into. */
function recordings(home: string): Map<string, number> {
  const cache = captureCache(home);
  const files = readdirSync(cache, { recursive: true, encoding: "utf8" }).map((name) => join(cache, name));
  // A file can vanish between the listing and this call. It then counts as 0 bytes instead of
  // failing the test.
  const sizes = files.map((file) => [file, statSync(file, { throwIfNoEntry: false })?.size ?? 0] as const);
  return new Map(sizes.filter(([file]) => /\.(m4s|webm)$/.test(file)));
}

testOn(
  "2 s after the end of a session neither chart nor camera nor microphone is recorded, in whatever phase it ended",
  { timeout: 600_000 },
  async ({ computer }) => {
    computer.platform = "win32";
    const page = await computer.openApplication();
    const settings = { cameraEnabled: true, microphoneEnabled: true, autoExportEnabled: false } as const;
    await ask(page, "updateSettings", { ...settings, recordMode: "rolling" });
    const leaver = new Leaver(computer, page);
    for (const [phase, end] of Object.entries(PHASES)) {
      await leaver.isReady();
      await end(leaver);
      await pause(2000);
      const before = recordings(computer.home);
      await pause(3000);
      // A file missing from the first look counts as 0 bytes, so a new file with content is growth
      // too. One that went from 4000 to 4096 bytes is reported, while one that was deleted or
      // stayed the same is not.
      const grown = [...recordings(computer.home)].filter(([file, size]) => size > (before.get(file) ?? 0));
      expect(grown, phase).toEqual([]);
      // Comes after the size check because saving may go on for longer than recording is allowed
      // to.
      await waitUntil(
        `the end ${phase}`,
        async () => ["idle", "error"].includes((await leaver.status()).phase),
        PATIENCE_MS,
      );
    }
  },
);
