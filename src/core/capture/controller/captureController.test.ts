import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { ChartObservation } from "#contract/capture.ts";
import { UNFINISHED_MANIFEST } from "#contract/helperProtocol.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import {
  ClipVault,
  clipIdForSession,
  defaultClipsRoot,
  defaultStatePath,
  followFoundFolders,
} from "#core/library/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { ESTIMATE_EVIDENCE } from "#model/positionResult.ts";
import type { AppSettings } from "#model/settings.ts";
import { heldSeconds, tradesAcross } from "#model/trades.ts";
import { UnsupportedPlatformCaptureBackend } from "../backend/unsupportedBackend.ts";
import { notePresence } from "../camera/presence.ts";
import type { CameraState, WebcamCapture } from "../camera/types.ts";
import { CaptureController } from "./captureController.ts";
import { cameraFolder, manifestFolder } from "./captureFolders.ts";
import type { CaptureControllerOptions } from "./collaborators.ts";
import { CaptureRig, SOURCE } from "./testing/captureRig.ts";
import { ScriptedCamera } from "./testing/scriptedCamera.ts";

const rigs: CaptureRig[] = [];
function createRig(options?: Partial<CaptureControllerOptions>, camera?: WebcamCapture): CaptureRig {
  const rig = new CaptureRig(options, camera);
  rigs.push(rig);
  return rig;
}
async function startedRig(options?: Partial<CaptureControllerOptions>): Promise<CaptureRig> {
  const rig = createRig(options);
  await rig.store.updateSettings({ recordMode: "rolling" });
  rig.controller.setSettings(rig.store.getSettings());
  await rig.controller.start(SOURCE);
  return rig;
}
afterEach(async () => {
  for (const rig of rigs.splice(0)) await rig.dispose();
});

const flat = { price: undefined };
/** The flat reading and, 12 s later, the scan that confirms it. */
async function close(rig: CaptureRig, atSeconds: number): Promise<void> {
  await rig.at(atSeconds).position(0, flat);
  await rig.at(atSeconds + 12).scan({ detected: false });
}
/** On a busy machine a write can take seconds. */
const saved = (rig: CaptureRig, count = 1) =>
  eventually(() => {
    expect(rig.notices.filter(({ title }) => title === "Trade recorded")).toHaveLength(count);
  });
const storedClips = (rig: CaptureRig) => rig.store.getClips();
const markersOf = (clip?: ClipRecord) =>
  clip?.markers.map(({ type, offsetSeconds }) => `${type} ${offsetSeconds}`);
const markedTrade = (rig: CaptureRig) => String(rig.commands("markTrade").at(-1)!.sessionId);
/** The helper has kept these seconds of the trade when it dies. */
function dieAfterRecording(rig: CaptureRig, from: number, to: number): void {
  rig.helper.record(markedTrade(rig), rig.at(from).now, rig.at(to).now);
  rig.helper.die();
}
async function comeBack(rig: CaptureRig, atSeconds: number): Promise<void> {
  const recording = new Promise((resolve) =>
    rig.controller.on("session", (state) => state === "recording" && resolve(state)),
  );
  rig.at(atSeconds).helper.comeBack();
  await recording;
  await rig.controller.footageSettled();
}

describe("a trade", () => {
  test("becomes one clip with its footage in a folder of its own", async () => {
    const rig = await startedRig();
    await rig.at(60).position(2, { price: 100, entryPriceTolerance: 1, pnl: 0, currency: "USD" });
    await rig.at(70).scan({ pnl: 125, currency: "USD", takeProfit: { value: 400, unit: "USD" } });
    await rig.at(75).position(3, { price: 104, entryPriceTolerance: 1 });
    await close(rig, 90);
    await saved(rig);

    const [clip, ...others] = storedClips(rig);
    expect(others).toEqual([]);
    expect(clip).toMatchObject({
      symbol: "NQ1!",
      side: "long",
      quantity: 3,
      pnl: 125,
      takeProfit: { value: 400, unit: "USD" },
      status: "raw",
      hasGaps: false,
      durationSeconds: 50,
    });
    expect(clip?.autoEdit?.segments.map(({ kind }) => kind)).toEqual([
      "context",
      "setup",
      "entry",
      "context",
      "add",
      "context",
      "exit",
      "context",
    ]);
    expect(clip?.markers.map(({ type, offsetSeconds }) => [type, offsetSeconds])).toEqual([
      ["entry", 15],
      ["add", 30],
      ["exit", 45],
    ]);
    const folder = join(defaultClipsRoot(rig.videosFolder), clip!.id, "source");
    expect(clip?.segments).toHaveLength(5);
    for (const { path, initializationPath } of clip!.segments) {
      expect(path.startsWith(folder)).toBe(true);
      expect(existsSync(path) && existsSync(initializationPath)).toBe(true);
    }
    expect(rig.notices).toMatchObject([
      { level: "success", title: "Trade recorded", message: "NQ1! is ready to export from your library." },
    ]);
    expect(rig.store.getOpenTrade()).toBeUndefined();
    expect(rig.controller.getOverlayState()).toEqual({ mode: "idle" });
  });

  test("is not called ready to export while it is exported by itself", async () => {
    const rig = await startedRig();
    await rig.store.updateSettings({ autoExportEnabled: true });
    await rig.at(60).position(2);
    await close(rig, 90);
    await eventually(() => expect(storedClips(rig)).toMatchObject([{ awaitsExport: true }]));
    await rig.controller.footageSettled();
    expect(rig.notices).toEqual([]);
  });

  test("keeps the symbol that it opened with, and without one takes no typed levels", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1, { symbol: "UNKNOWN" });
    expect(rig.controller.setManualLevels({ entryPrice: 100, takeProfitPrice: 110 })).toMatchObject({
      applied: false,
    });
    await close(rig, 20);
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ symbol: "UNKNOWN" }]);
  });

  test.each([
    ["only hidden, and then misread,", { symbol: "N01!", pnl: 310 }, 400, 400],
    ["closed and opened again at its price", { pnl: 0 }, -200, 100],
  ])("that is off the chart for 5 s, %s goes on", async (_, back, last, pnl) => {
    const rig = await startedRig();
    const money = { price: 100, entryPriceTolerance: 1, currency: "USD" } as const;
    await rig.at(0).position(1, { ...money, pnl: 300 });
    await rig.at(20).position(0, { ...flat, pnl: 300 });
    expect(rig.controller.getStatus().message).toBe("Confirming the exit before finishing this clip — 12s");
    await rig.at(25).position(1, { ...money, price: 100.5, ...back });
    await rig.at(30).scan({ pnl: last, currency: "USD" }, 1);
    await close(rig, 40);
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ symbol: "NQ1!", pnl }]);
    expect(rig.commands("markTrade")).toHaveLength(1);
  });

  test("that comes back at another price is another trade", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1, { price: 100, entryPriceTolerance: 1, pnl: 80, currency: "USD" });
    await rig.at(20).position(0, { ...flat, pnl: -20, currency: "USD" });
    await rig.at(25).position(1, { price: 110, entryPriceTolerance: 1, pnl: 0, currency: "USD" });
    await close(rig, 40);
    await saved(rig, 2);
    expect(storedClips(rig).map(({ pnl }) => pnl)).toEqual([0, -20]);
    expect(markersOf(storedClips(rig)[1])).toEqual(["entry 15", "exit 35"]);
  });

  test("that is followed at once by one on the other side goes on with what it had made at its exit", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1, { pnl: 80, currency: "USD" });
    await rig.at(20).position(0, { ...flat, pnl: -20, currency: "USD" });
    await rig.at(25).position(-1, { pnl: 0, currency: "USD" });
    await rig.at(40).position(0, { ...flat, pnl: 50, currency: "USD" });
    await rig.at(52).scan({ detected: false });
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ side: "long", pnl: 30 }]);
  });

  test("that is followed at once by one in another instrument ends there, whichever side that is on", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1, { price: 100, entryPriceTolerance: 1, pnl: 80, currency: "USD" });
    await rig.at(20).position(0, flat);
    await rig
      .at(25)
      .position(-2, { symbol: "GC1!", price: 40, entryPriceTolerance: 1, pnl: 5, currency: "USD" });
    await close(rig, 40);
    await saved(rig, 2);
    expect(storedClips(rig)).toMatchObject([
      { symbol: "GC1!", side: "short", quantity: 2 },
      { symbol: "NQ1!", side: "long", quantity: 1, pnl: 80 },
    ]);
  });

  test("is recorded when it was taken for a misread size before the last trade's end was certain", async () => {
    const rig = await startedRig();
    await rig.at(0).position(10);
    await rig.at(20).position(0, flat);
    await rig.at(25).position(1000);
    for (const second of [30, 33, 34]) await rig.at(second).scan({ position: 1000 }, 1000);
    expect(rig.controller.getOverlayState()).toMatchObject({ mode: "in-trade", quantity: 1000 });
    await close(rig, 60);
    await saved(rig, 2);
    expect(storedClips(rig).map(({ quantity }) => quantity)).toEqual([1000, 10]);
  });

  test("is not touched by a misread size, and the diagnostics say so", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2);
    await rig.at(5).position(5000);
    expect(rig.controller.getOverlayState()).toMatchObject({ mode: "in-trade", quantity: 2 });
    expect(rig.controller.getRecentErrors().at(-1)).toContain("ignored 5000 against an open position of 2");
  });

  test("that is added to many times over has its whole size and result", async () => {
    const rig = await startedRig();
    const [few, many, some] = [20, 1500, 500];
    await rig.at(0).position(few, { pnl: 10, currency: "USD" });
    await rig.at(10).position(many, { pnl: 11, currency: "USD" });
    for (const second of [11, 12, 13, 14])
      await rig.at(second).scan({ position: many, pnl: 300, currency: "USD" }, many);
    expect(rig.controller.getOverlayState()).toMatchObject({ quantity: many, pnl: 300 });
    await rig.at(20).position(some, { pnl: 100, currency: "USD" });
    await close(rig, 30);
    await saved(rig, 1);
    expect(storedClips(rig)).toMatchObject([{ quantity: many, pnl: 300 }]);
  });

  test("ends 12 s after a flat reading even when the chart says nothing more", async () => {
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    try {
      const rig = await startedRig();
      await rig.at(0).position(1);
      await rig.at(30).position(0, flat);
      rig.at(41);
      vi.advanceTimersByTime(1000);
      await rig.handled();
      expect(storedClips(rig)).toEqual([]);
      rig.at(42);
      vi.advanceTimersByTime(1000);
      await rig.handled();
      expect(storedClips(rig)).toMatchObject([{ closedAt: "2026-01-05T14:30:30.000Z" }]);
    } finally {
      vi.useRealTimers();
    }
  });

  test.each([-1, 1])("ends 12 s after its exit although the system's clock is set by %i h", async (hours) => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    await rig.at(30).position(0, flat);
    rig.clockChange = hours * 3_600_000;
    for (const second of [31, 41]) await rig.at(second).scan({ detected: false });
    expect(storedClips(rig)).toEqual([]);
    await rig.at(43).scan({ detected: false });
    expect(storedClips(rig)).toMatchObject([{ closedAt: "2026-01-05T14:30:30.000Z" }]);
  });

  test("is dated by the system's clock as it was when its session began", async () => {
    const rig = await startedRig();
    rig.clockChange = 3_600_000;
    await rig.at(0).position(1);
    await close(rig, 30);
    await saved(rig);
    await rig.controller.stop();
    await rig.controller.start(SOURCE);
    await rig.at(3600 + 60).position(1);
    await close(rig, 3600 + 90);
    await saved(rig, 2);
    expect(storedClips(rig).map(({ openedAt }) => openedAt)).toEqual([
      "2026-01-05T15:31:00.000Z",
      "2026-01-05T14:30:00.000Z",
    ]);
  });

  test("whose line scrolled away and back keeps its identity through the next add", async () => {
    const rig = await startedRig();
    const onChart = { priceAxisReadable: true, entryPriceTolerance: 1 };
    await rig.at(0).position(1, { price: 100, entryPriceTolerance: 1 });
    await rig.at(5).scan({ detected: false, positionOffScreen: true }, 1);
    expect(rig.controller.getStatus().chartWatcher.lastObservation?.positionOffScreen).toBe(true);
    await rig.at(10).scan({ ...onChart, entryPrice: 100.2 }, 1);
    expect(rig.controller.getStatus().chartWatcher.lastObservation?.positionOffScreen).toBeFalsy();
    await rig.at(15).position(2, { price: 130, entryPriceTolerance: 1 });
    expect(rig.commands("markTrade")).toHaveLength(1);

    await rig.at(20).scan({ detected: false, positionOffScreen: true }, 2);
    await rig.at(25).scan({ ...onChart, entryPrice: 170 }, 2);
    expect(rig.commands("markTrade")).toHaveLength(2);
  });

  test.each([
    ["followed", 40],
    ["replaced", 25],
  ])("starts without the levels of the one it %s", async (_, entry) => {
    const rig = await startedRig();
    const levels = { takeProfit: { value: 400, unit: "USD" }, stopLoss: { value: -90, unit: "USD" } };
    await rig.at(0).position(1, { price: 100, entryPriceTolerance: 1, ...levels });
    await rig.at(20).position(0, flat);
    await rig.at(entry).scan({ detected: false });
    await rig.position(1, { price: 110, entryPriceTolerance: 1, stopLoss: { value: -50, unit: "USD" } });
    expect(rig.controller.getOverlayState()).toMatchObject({
      takeProfit: undefined,
      stopLoss: { value: -50 },
    });
    expect(storedClips(rig)).toMatchObject([levels]);
  });

  test("is told to the activity hooks, and goes on when they fail", async () => {
    const told: string[] = [];
    const rig = await startedRig({
      recordTradeActivity: async (type, session, clip) => {
        told.push(`${type} ${session.status} ${clip.takeProfit?.value}`);
        throw new Error("The outbox is full.");
      },
      recordLevelActivity: async (_session, clip, { kind }) =>
        void told.push(`${kind} ${clip.takeProfit?.value}`),
    });
    await rig.at(0).position(1);
    await rig.at(5).scan({ takeProfit: { value: 400, unit: "USD" } });
    await close(rig, 20);
    await saved(rig);
    expect(told).toEqual(["trade_started open undefined", "take_profit_set 400", "trade_exited closed 400"]);
    expect(rig.controller.getRecentErrors().at(-1)).toContain("The trade activity event could not be saved");
  });

  test("keeps the pill while the one before is still being saved", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    let complete = () => {};
    rig.helper.answers.endTrade = ({ sessionId }) => {
      complete = () =>
        rig.helper.see("trade-completed", rig.helper.record(String(sessionId), rig.now, rig.now + 5000));
      return {};
    };
    await close(rig, 20);
    await rig.at(33).position(-4);
    complete();
    await saved(rig);
    expect(rig.controller.getOverlayState()).toMatchObject({ mode: "in-trade", quantity: -4 });
    expect(rig.controller.getStatus().phase).toBe("in-trade");
  });

  test("has no estimated result because it turned some seconds after its exit was seen", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2, { pnl: 60, currency: "USD" });
    await rig.at(10).scan({ detected: false }, 2);
    await rig.at(11).scan({ detected: false, positionLinePresent: false }, 2);
    await rig.at(12).position(0, { ...flat, occurredAt: rig.at(10).now, pnl: 60, currency: "USD" });
    await rig.at(20).position(-1, { pnl: 5, currency: "USD" });
    await close(rig, 30);
    expect(storedClips(rig)).toMatchObject([{ pnl: 65 }]);
    expect(storedClips(rig)[0]?.detection?.evidence ?? []).not.toContain(ESTIMATE_EVIDENCE);
  });

  test("says that its result is estimated when a part of it was closed unread", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2);
    await rig.at(5).position(1, { pnl: 30, currency: "USD" });
    await close(rig, 20);
    expect(storedClips(rig)).toMatchObject([{ pnl: 60, detection: { evidence: [ESTIMATE_EVIDENCE] } }]);
  });

  test.each([
    ["closed", 1, []],
    ["closed", 2, [ESTIMATE_EVIDENCE]],
    ["closed in part", 1, []],
    ["closed in part", 2, [ESTIMATE_EVIDENCE]],
  ])(
    "that is %s %i s after it was last read has a result with the evidence %j",
    async (end, seconds, told) => {
      const rig = await startedRig();
      await rig.at(0).position(2, { pnl: 0, currency: "USD" });
      await rig.at(20 - seconds).scan({ pnl: 100, currency: "USD" }, 2);
      if (end === "closed in part") {
        await rig.at(20).position(1, { pnl: 50, currency: "USD" });
        await rig.scan({ pnl: 50, currency: "USD" }, 1);
      }
      await close(rig, 20);
      expect(storedClips(rig)).toMatchObject([{ pnl: 100 }]);
      expect(storedClips(rig)[0]?.detection?.evidence ?? []).toEqual(told);
    },
  );

  const elsewhere = { detected: false };
  const empty = { detected: false, positionLinePresent: false };
  test.each<[string, number | undefined, (rig: CaptureRig) => Promise<unknown>]>([
    [
      "closed while another chart showed",
      undefined,
      async (rig) => {
        await rig.at(11).scan(elsewhere, 2);
        await close(rig, 17);
      },
    ],
    [
      "closed while another chart showed for a moment",
      100,
      async (rig) => {
        await rig.at(11).scan(elsewhere, 2);
        await close(rig, 15);
      },
    ],
    [
      "closed before another chart showed",
      100,
      async (rig) => {
        await rig.at(11).scan(empty, 2);
        await rig.at(12).scan(elsewhere, 2);
        await rig.at(60).position(0, { ...flat, occurredAt: rig.at(11).now });
        await rig.at(61).scan(empty, 0);
      },
    ],
    ["closed while no picture came", 100, (rig) => close(rig, 30)],
    [
      "replaced while the chart was scrolled away",
      undefined,
      async (rig) => {
        await rig.at(11).scan({ detected: false, positionOffScreen: true }, 2);
        await rig.at(20).position(2, { price: 120, entryPriceTolerance: 1 });
      },
    ],
    [
      "closed in part while another chart showed",
      50 + 20,
      async (rig) => {
        await rig.at(11).scan(elsewhere, 2);
        await rig.at(20).position(1, { pnl: 20, currency: "USD" });
        await close(rig, 30);
        expect(storedClips(rig)[0]?.detection?.evidence).toEqual([ESTIMATE_EVIDENCE]);
      },
    ],
    [
      "closed just before the session's end",
      100,
      async (rig) => {
        await rig.at(11).scan(elsewhere, 2);
        await rig.at(12).scan(empty, 2);
        await rig.at(13).controller.stop();
        expect(storedClips(rig)[0]?.closedAt).toBe("2026-01-05T14:30:11.000Z");
      },
    ],
    ["open at the session's end", undefined, (rig) => rig.controller.stop()],
    [
      "closed while its helper was away",
      undefined,
      async (rig) => {
        dieAfterRecording(rig, 0, 12);
        await comeBack(rig, 20);
        for (const second of [21, 22, 23, 24, 34]) await rig.at(second).scan({ detected: false }, 0);
      },
    ],
  ])("that was %s has a result of %j", async (_, pnl, end) => {
    const rig = await startedRig();
    await rig.at(0).position(2, { price: 100, entryPriceTolerance: 1, pnl: 0, currency: "USD" });
    await rig.at(10).scan({ pnl: 100, currency: "USD" }, 2);
    await end(rig);
    expect(storedClips(rig).map((clip) => clip.pnl)).toEqual([pnl]);
  });
});

describe("a position that is still open when its recording stops", () => {
  const seen = { price: 100, entryPriceTolerance: 1, pnl: 50, currency: "USD" };
  const startAgain = async (rig: CaptureRig) => {
    await rig.controller.stop();
    await rig.controller.start(SOURCE);
  };
  const crash = async (rig: CaptureRig) => {
    rig.helper.record(markedTrade(rig), rig.now - 20, rig.now);
    await rig.relaunch();
    await rig.controller.recoverOrphanedCaptures();
    await rig.controller.start(SOURCE);
  };
  test.each<[string, (number | undefined)[], (rig: CaptureRig) => Promise<unknown>, object?]>([
    ["with a new session", [80], startAgain],
    [
      "after the application has started anew",
      [80],
      async (rig) => {
        await rig.controller.stop();
        await rig.relaunch();
        await rig.controller.start(SOURCE);
      },
    ],
    ["after the application has crashed", [80], crash],
    [
      "after a session that has not seen its chart",
      [80],
      async (rig) => {
        await startAgain(rig);
        await rig.at(21).scan({ detected: false, priceAxisReadable: false }, 0);
        await rig.controller.stop();
        await rig.relaunch();
        await rig.controller.start(SOURCE);
      },
    ],
    [
      "although its exit was being confirmed",
      [80, 50],
      async (rig) => {
        await rig.position(0, flat);
        await startAgain(rig);
      },
    ],
    [
      "although the session had ended right after its exit",
      [80, 50],
      async (rig) => {
        await rig.scan({ detected: false, positionLinePresent: false }, 2);
        await startAgain(rig);
      },
    ],
    [
      "after a crash during which its exit was being confirmed",
      [80, 50],
      async (rig) => {
        await rig.position(0, flat);
        await crash(rig);
      },
    ],
    [
      "once the new session has seen the chart without it",
      [80, undefined],
      async (rig) => {
        await startAgain(rig);
        for (let second = 21; second < 35; second++) await rig.at(second).scan({ detected: false }, 0);
      },
    ],
    [
      "although the new session has seen the chart without it while that was loading",
      [80],
      async (rig) => {
        await startAgain(rig);
        for (let second = 21; second < 30; second++) await rig.at(second).scan({ detected: false }, 0);
      },
    ],
    ["as another one", [80, undefined], startAgain, { price: 110 }],
    ["on another chart", [80, undefined], startAgain, { symbol: "ES1!" }],
    [
      "after the new session has seen a chart of other shares without a position at that price",
      [80],
      async (rig) => {
        await startAgain(rig);
        for (let second = 21; second < 35; second++)
          await rig.at(second).scan({ symbol: "AMZN", detected: false }, 0);
      },
    ],
    [
      "after a session that saw another chart",
      [80],
      async (rig) => {
        await startAgain(rig);
        await rig.at(22).position(1, { symbol: "ES1!", price: 7 });
        await startAgain(rig);
        await rig.store.removeClip(storedClips(rig)[0]!.id);
      },
    ],
    [
      "after the new session's first trade, on another chart,",
      [80, 30],
      async (rig) => {
        await startAgain(rig);
        await rig.at(22).position(1, { symbol: "ES1!", price: 7 });
        await rig.at(24).position(0, { symbol: "ES1!", pnl: 30, currency: "USD" });
      },
    ],
    [
      "after its first clip was renamed",
      [80],
      async (rig) => {
        await rig.controller.stop();
        const symbolEditedAt = new Date(rig.now).toISOString();
        await rig.store.upsertClip({ ...storedClips(rig)[0]!, symbol: "NASDAQ", symbolEditedAt });
        await rig.controller.start(SOURCE);
      },
    ],
    ["turned round", [80, undefined], startAgain, { position: -3 }],
  ])("and is recorded again %s counts as %j", async (_, results, goOn, change) => {
    const rig = await startedRig();
    await rig.at(0).position(2, seen);
    rig.at(20);
    await goOn(rig);
    await rig.at(40).position(3, { ...seen, pnl: 80, ...change });
    await close(rig, 50);
    expect(tradesAcross(storedClips(rig)).map(({ pnl }) => pnl)).toEqual(results);
  });

  test("and gave way to a trade on another chart goes on once it shows again", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2, seen);
    const leftAt = rig.at(20).now;
    await rig.at(300).position(1, { symbol: "ES1!", price: 7, occurredAt: rig.at(200).now, leftAt });
    await rig.at(310).position(0, { symbol: "ES1!", pnl: 30, currency: "USD" });
    await rig.at(330).position(2, { ...seen, pnl: 60 });
    await rig.at(335).scan({ pnl: 80, currency: "USD" }, 2);
    await close(rig, 350);
    expect(tradesAcross(storedClips(rig)).map(({ symbol, pnl }) => [symbol, pnl])).toEqual([
      ["NQ1!", 80],
      ["ES1!", 30],
    ]);
    // The footage of the second trade's beginning was recorded for the first one.
    const commands = rig.helper.requests
      .map(({ command }) => command)
      .filter((name) => name.endsWith("Trade"));
    expect(commands.slice(0, 3)).toEqual(["markTrade", "markTrade", "endTrade"]);
    expect(rig.commands("endTrade")[0]).toMatchObject({ occurredAt: leftAt });
  });

  test("and gave way to other charts has what was closed of it in its result, days and sessions later", async () => {
    const rig = await startedRig();
    const es = { symbol: "ES1!", price: 7, currency: "USD" };
    await rig.at(0).position(4, { ...seen, pnl: 940 });
    await rig.at(6).position(2, { ...seen, pnl: 470 });
    const leftAt = rig.at(20).now;
    for (const day of [0, 1, 2]) {
      const morning = 30 + day * 86_400;
      await rig.at(morning).position(1, { ...es, ...(day === 0 && { leftAt }) });
      await rig.at(morning + 5).position(0, { ...es, pnl: 30 });
      await rig.at(morning + 20).scan({ detected: false });
      await rig.controller.stop();
      await rig.relaunch();
      await rig.at(morning + 60).controller.start(SOURCE);
    }
    await rig.at(200_000).position(2, { ...seen, pnl: 600 });
    await close(rig, 200_010);
    expect(tradesAcross(storedClips(rig)).map(({ symbol, pnl }) => [symbol, pnl])).toEqual([
      ["NQ1!", 1070],
      ...Array(3).fill(["ES1!", 30]),
    ]);
  });

  test("is forgotten once many others have been left since", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2, seen);
    for (let other = 1; other <= 60; other++) {
      const leftAt = rig.at(other * 20).now;
      await rig.position(1, { symbol: `SHARE${other}`, price: 7, leftAt });
    }
    const symbols = rig.store.getLeftPositions().map(({ symbol }) => symbol);
    expect([symbols.length, symbols[0], symbols.at(-1)]).toEqual([50, "SHARE10", "SHARE59"]);
  });

  test("keeps the ticker that was typed for its first clip", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2, seen);
    await rig.at(20).controller.stop();
    const symbolEditedAt = new Date(rig.now).toISOString();
    await rig.store.upsertClip({ ...storedClips(rig)[0]!, symbol: "MNQ1!", symbolEditedAt });
    await rig.controller.start(SOURCE);
    await rig.at(40).position(2, seen);
    await close(rig, 50);
    expect(storedClips(rig).map(({ symbol }) => symbol)).toEqual(["MNQ1!", "MNQ1!"]);
  });

  test("has the result of all that was closed of it in its last clip, and none in the others", async () => {
    const rig = await startedRig();
    const money = { price: 100, entryPriceTolerance: 1, currency: "USD" };
    const tradeStartedAt = rig.at(0).now;
    await rig.position(4, { ...money, pnl: 900 });
    await rig.at(5).scan({ pnl: 940, currency: "USD" }, 4);
    await rig.at(6).position(2, { ...money, pnl: 470 });
    await rig.at(20).handled();
    await crash(rig);
    await rig.at(30).position(2, { ...money, pnl: 600 });
    await rig.at(35).position(1, { ...money, pnl: 300 });
    await rig.at(40).scan({ pnl: 100, currency: "USD" }, 1);
    expect(rig.controller.getOverlayState()).toMatchObject({ mode: "in-trade", pnl: 100, tradeStartedAt });
    await startAgain(rig);
    await rig.at(60).position(1, { ...money, pnl: 50 });
    await close(rig, 70);
    expect(storedClips(rig).map(({ pnl }) => pnl)).toEqual([470 + 300 + 50, undefined, undefined]);
  });

  test("has one result however often it is recorded, and whichever clip is deleted", async () => {
    const rig = await startedRig();
    for (const [part, end] of [startAgain, crash, startAgain].entries()) {
      await rig.at(part * 30).position(1, seen);
      rig.at(part * 30 + 20);
      await end(rig);
    }
    const clips = storedClips(rig);
    expect(clips.map(heldSeconds), "since it was opened").toEqual([80, 50, 20]);
    const lastClips = (left: ClipRecord[]) => tradesAcross(left).map(({ clip }) => clip);
    expect(lastClips(clips)).toEqual([clips[0]]);
    expect(lastClips(clips.toSpliced(1, 1))).toEqual([clips[0]]);
  });
});

describe("footage", () => {
  test.each([0, -0.2, 99])(
    "says where the entry lies, although the helper tells a pre-roll of %s",
    async (told) => {
      const rig = await startedRig();
      await rig.at(10).position(1, { pnl: 5, currency: "USD" });
      rig.helper.answers.endTrade = () => {
        const manifest = rig.helper.record(markedTrade(rig), rig.now - 39_500, rig.now - 7000);
        rig.helper.see("trade-completed", { ...manifest, effectivePreRollSeconds: told });
        return {};
      };
      await close(rig, 30);
      await saved(rig);
      const [clip] = storedClips(rig);
      expect(markersOf(clip)).toEqual(["entry 7.5", "exit 27.5"]);
      expect(clip).toMatchObject({ durationSeconds: 32.5, pnlTimeline: [{ atSeconds: 7.5 }] });
    },
  );

  test.each([
    ["all of it", 10, 35, false],
    ["no entry", 13, 35, true],
    ["no exit", 10, 27, true],
  ])("with %s of the trade says whether a part is missing", async (_, from, to, hasGaps) => {
    const rig = await startedRig();
    await rig.at(10).position(1);
    rig.helper.answers.endTrade = () => {
      rig.helper.see(
        "trade-completed",
        rig.helper.record(markedTrade(rig), rig.at(from).now, rig.at(to).now),
      );
      return {};
    };
    await close(rig, 30);
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ hasGaps }]);
  });

  test("that is still to come is awaited by its clip until it lands", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    rig.helper.answers.endTrade = () => ({});
    await close(rig, 20);
    expect(rig.controller.getStatus().awaitedClipIds).toEqual([storedClips(rig)[0]!.id]);
    rig.helper.see("trade-completed", rig.helper.record(markedTrade(rig), rig.at(0).now, rig.at(20).now));
    await saved(rig);
    expect(rig.controller.getStatus().awaitedClipIds).toEqual([]);
  });

  test("that the helper refuses to finish leaves one failed clip with the reason, until it is handed over", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    rig.helper.answers.endTrade = () => Promise.reject(new Error("The disk is full."));
    await close(rig, 20);
    expect(storedClips(rig)).toMatchObject([{ status: "failed", failureReason: "The disk is full." }]);
    expect(rig.notices).toMatchObject([
      { title: "Could not finalize the trade recording", message: "NQ1!: The disk is full." },
    ]);
    rig.helper.answers.stopCapture = () => {
      rig.helper.see("trade-completed", rig.helper.record(markedTrade(rig), rig.at(0).now, rig.at(25).now));
      return {};
    };
    await rig.controller.stop();
    expect(storedClips(rig)).toMatchObject([{ status: "raw", durationSeconds: 25 }]);
    expect(storedClips(rig)[0]).not.toHaveProperty("failureReason");
    expect(rig.notices.at(-1)?.title).toBe("Trade recorded");
  });

  test.each([
    [undefined, "retained no video segments"],
    ["The disk is full.", "The disk is full."],
  ])("that does not exist fails the clip and says why: %s", async (trouble, reason) => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    if (trouble) rig.helper.see("capture-status", { stalled: true, message: trouble });
    rig.helper.answers.endTrade = ({ sessionId }) => {
      rig.helper.see("trade-completed", { sessionId, segments: [] });
      return {};
    };
    await close(rig, 20);
    await eventually(() => expect(rig.notices).not.toEqual([]));
    const failureReason = expect.stringContaining(reason);
    expect(rig.notices[0]?.message).toEqual(failureReason);
    expect(storedClips(rig)).toMatchObject([{ status: "failed", failureReason }]);
  });

  test("arriving late does not undo what the user changed while it was copied", async () => {
    let finishCopy = () => {};
    const adopt = vi.fn(
      () =>
        new Promise<void>((resolve) => {
          finishCopy = resolve;
        }),
    );
    const rig = await startedRig({
      vault: {
        adopt: async (clip) => {
          await adopt();
          return new ClipVault(join(rig.folder, "Clips")).adopt(clip);
        },
        isAdopted: () => false,
        writeSidecar: async () => {},
      },
    });
    await rig.at(0).position(1);
    await close(rig, 20);
    await eventually(() => expect(adopt).toHaveBeenCalled());
    const [clip] = storedClips(rig);
    await rig.store.upsertClip({ ...clip!, symbol: "MNQ", symbolEditedAt: "2026-01-05T15:00:00.000Z" });
    finishCopy();
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ symbol: "MNQ", vault: { fileCount: 5 } }]);
  });

  test("takes over the edit that was made before it came, with the camera", async () => {
    const rig = createRig({}, new ScriptedCamera());
    rig.controller.setSettings(await rig.store.updateSettings({ cameraEnabled: true }));
    await rig.at(-2).controller.start(SOURCE);
    await rig.at(0).position(1);
    rig.helper.answers.endTrade = () => ({});
    await close(rig, 20);
    const [clip] = storedClips(rig);
    const { segments, ...guess } = clip!.autoEdit!;
    const edit = { ...guess, overlays: [], selectedLayoutId: "mine", updatedAt: "2026-01-05T15:00:00.000Z" };
    await rig.store.upsertClip({ ...clip!, userEdit: { ...edit, segments } });
    rig.helper.see("trade-completed", rig.helper.record(markedTrade(rig), rig.at(0).now, rig.at(12).now));
    await saved(rig);
    const landed = storedClips(rig)[0]!;
    expect([guess.sourceDurationSeconds, landed.durationSeconds]).toEqual([25, 12]);
    expect(landed.userEdit).toMatchObject({
      ...landed.autoEdit,
      selectedLayoutId: "mine",
      webcam: { startSeconds: 0, endSeconds: 12 },
    });
    expect(landed.userEdit!.updatedAt).toBe("2026-01-05T15:00:00.001Z");
  });

  test("gives its clip a still at once", async () => {
    const rig = await startedRig({ createThumbnail: async () => "still.jpg" });
    await rig.at(0).position(1);
    await close(rig, 20);
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ status: "raw", thumbnailPath: "still.jpg" }]);
  });

  test("that could not be copied is kept by the helper, also in the next session", async () => {
    const rig = await startedRig({ vault: undefined });
    await rig.at(0).position(1);
    await close(rig, 20);
    await saved(rig);
    const { segments } = storedClips(rig)[0]!;
    const footage = [segments[0]!.initializationPath, ...segments.map(({ path }) => path)];
    expect(new Set(rig.commands("keepClipFiles").at(-1)!.clipFiles as string[])).toEqual(new Set(footage));
    await rig.controller.stop();
    await rig.controller.start(SOURCE);
    expect(rig.commands("startCapture").at(-1)!.clipFiles).toEqual(expect.arrayContaining(footage));
  });

  test("of a clip that the user deleted brings nothing back", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    let sessionId = "";
    rig.helper.answers.endTrade = (payload) => {
      sessionId = String(payload.sessionId);
      return {};
    };
    await close(rig, 20);
    await rig.store.removeClip(storedClips(rig)[0]!.id);
    rig.events.length = 0;
    rig.helper.see("trade-completed", rig.helper.record(sessionId, rig.now, rig.now + 1000));
    await rig.handled();
    await rig.controller.stop();
    expect(storedClips(rig)).toEqual([]);
    expect(rig.events.filter(({ type }) => type.startsWith("clip-"))).toEqual([]);
  });
});

const camera = (start: () => Promise<unknown>): WebcamCapture => {
  const state: CameraState = { status: "disabled", audio: "disabled", bytesWritten: 0 };
  return {
    start: async () => {
      await start();
      return state;
    },
    stop: async () => state,
    deleteRecordings: async () => {},
    isFileLong: false,
    beginNewFile: () => {},
    follow: () => {},
    savedUntil: async () => {},
    getState: () => state,
  };
};

describe("a session", () => {
  test("keeps a trade that was open before the camera was", async () => {
    const rig = createRig(
      {},
      camera(() => rig.position(2)),
    );
    const status = await rig.controller.start(SOURCE);
    expect(status).toMatchObject({ phase: "in-trade", message: "Long NQ1! detected" });
    expect(rig.controller.getOverlayState().mode).toBe("in-trade");
  });

  test("gives a trade all parts of a camera that was interrupted, if need be once the disk has room", async () => {
    const rig = createRig({}, new ScriptedCamera());
    const folder = cameraFolder(rig.videosFolder);
    mkdirSync(folder, { recursive: true });
    await rig.at(-10).controller.start(SOURCE);
    for (const [from, until] of [
      [-900, -9],
      [-9, 12],
      [15, 30],
    ] as const) {
      writeFileSync(join(folder, `webcam-${rig.at(from).now}.webm`), `from ${from}\n`);
      notePresence(folder, { sinceMs: rig.at(from).now, seen: true, heard: false });
      notePresence(folder, { sinceMs: rig.at(until).now, seen: false, heard: false });
    }
    const { joinCameras } = rig.copier;
    rig.copier.joinCameras = () => Promise.reject(new Error("No space left on device"));
    await rig.at(0).position(1);
    await close(rig, 20);
    await saved(rig);
    await rig.controller.stop();
    expect(readdirSync(folder)).not.toContain(`webcam-${rig.at(-900).now}.webm`);

    rig.copier.joinCameras = joinCameras;
    const { clip } = await rig.vault.adopt(storedClips(rig)[0]!);
    expect(readFileSync(clip.webcamPath!, "utf8")).toBe("from -9\nfrom 15\n");
    const again = { start: 15, end: expect.any(Number) };
    expect(clip.filmed).toEqual([{ start: 0, end: 12 }, again]);
  });

  test("deletes its camera recording at its end, also when a clip has taken its part", async () => {
    const rig = createRig({}, new ScriptedCamera());
    const recordings = () => readdirSync(cameraFolder(rig.videosFolder));
    rig.controller.setSettings(await rig.store.updateSettings({ cameraEnabled: true }));
    await rig.at(0).controller.start(SOURCE);
    await rig.at(10).controller.stop();
    expect(recordings()).toEqual([]);

    await rig.at(20).controller.start(SOURCE);
    await rig.at(30).position(1);
    await close(rig, 40);
    await rig.controller.stop();
    expect(recordings()).toEqual([]);
    expect(existsSync(storedClips(rig)[0]!.webcamPath!)).toBe(true);
  });

  test("tells once that its microphone or camera has stopped, and when it is back", async () => {
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    try {
      let state: CameraState = { status: "recording", audio: "recording", bytesWritten: 1 };
      const rig = createRig(
        {},
        { ...camera(async () => {}), start: async () => state, getState: () => state },
      );
      rig.controller.setSettings(await rig.store.updateSettings({ microphoneEnabled: true }));
      await rig.controller.start(SOURCE);
      const unplugged = { audio: "failed", audioMessage: "No microphone." } as const;
      for (const change of [
        unplugged,
        {},
        { audio: "recording", audioMessage: undefined } as const,
        { status: "failed", audio: "disabled", message: "No camera." } as const,
        { message: "Still none." },
        { status: "recording", audio: "recording" } as const,
        { status: "failed", message: "No pictures." } as const,
        { audio: "disabled" } as const,
        { audio: "recording" } as const,
        unplugged,
        { audio: "recording" } as const,
      ]) {
        state = { ...state, ...change };
        vi.advanceTimersByTime(1000);
      }
      expect(rig.notices.map(({ title, message }) => [title, message])).toEqual([
        ["Recording your camera without sound", "No microphone."],
        ["Recording your microphone again", "What was recorded meanwhile has no sound."],
        ["Recording without your camera and microphone", "No camera."],
        ["Recording your camera again", "What was recorded meanwhile has no camera."],
        ["Recording without your camera", "No pictures."],
        ["Recording without your camera and microphone", "No pictures."],
        ["Recording your microphone again", "What was recorded meanwhile has no sound."],
      ]);
    } finally {
      vi.useRealTimers();
    }
  });

  test("gives a trade no camera that had stopped before, nor one that has written nothing", async () => {
    const state: CameraState = { status: "failed", audio: "recording", bytesWritten: 1 };
    const rig = createRig({}, { ...camera(async () => {}), getState: () => state });
    const folder = cameraFolder(rig.videosFolder);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `webcam-${rig.at(-60).now}.webm`), "before");
    notePresence(folder, { sinceMs: rig.now, seen: true, heard: true });
    notePresence(folder, { sinceMs: rig.at(-30).now, seen: false, heard: false });
    writeFileSync(join(folder, `webcam-${rig.at(-1).now}.webm`), "");
    notePresence(folder, { sinceMs: rig.now, seen: true, heard: true });
    await rig.controller.start(SOURCE);
    await rig.at(0).position(1);
    await close(rig, 10);
    await saved(rig);
    expect(storedClips(rig)[0]).not.toHaveProperty("webcamPath");
  });

  test("stopped while it starts never records", async () => {
    const rig = createRig();
    const started = rig.controller.start(SOURCE);
    const stopped = new Promise((resolve) => {
      rig.helper.answers.startCapture = () => {
        resolve(rig.controller.stop());
        return new Promise(() => {});
      };
    });
    await expect(started).rejects.toThrow("Capture was stopped before it had started.");
    await expect(stopped).resolves.toMatchObject({ phase: "idle" });
    expect(rig.helper.requests.at(-1)?.command).toBe("stopCapture");
    expect(rig.controller.getOverlayState()).toEqual({ mode: "idle" });
  });

  test("without a capture helper for this system says so and stays idle", async () => {
    const rig = createRig();
    const backend = new UnsupportedPlatformCaptureBackend("linux");
    const controller = new CaptureController(backend, rig.store, undefined, { videosFolder: rig.folder });
    const notices: unknown[] = [];
    controller.on("event", (event) => event.type === "notice" && notices.push(event.payload));
    const reason = expect.stringContaining("Velmora cannot record on Linux yet");
    for (const status of [controller.getStatus(), await controller.start(SOURCE), await controller.stop()])
      expect(status).toMatchObject({
        phase: "idle",
        message: reason,
        unavailable: { platform: "linux" },
        chartWatcher: { phase: "unsupported" },
      });
    expect(notices).toMatchObject([{ level: "warning", message: reason }]);
  });

  test("with a source that does not exist changes nothing", async () => {
    const rig = createRig();
    const source = { ...SOURCE.source, id: "window:0" };
    await expect(rig.controller.start({ source })).rejects.toThrow("Refresh the source list");
    expect(rig.events).toEqual([]);
  });

  test("refuses a second start, and two stops are one", async () => {
    const rig = await startedRig();
    await expect(rig.controller.start(SOURCE)).rejects.toThrow(
      "Capture is already buffering. Stop the current session before choosing another source.",
    );
    const [first, second] = await Promise.all([rig.controller.stop(), rig.controller.stop()]);
    expect(first).toEqual(second);
    expect(rig.commands("stopCapture")).toHaveLength(1);
  });

  test("that could not start says why, and clears up before the next one", async () => {
    const rig = createRig();
    rig.helper.answers.startCapture = () => Promise.reject(new Error("The window is gone."));
    await expect(rig.controller.start(SOURCE)).rejects.toThrow("The window is gone.");
    expect(rig.controller.getStatus()).toMatchObject({ phase: "error", message: "The window is gone." });
    expect(rig.controller.isSessionOver).toBe(true);
    delete rig.helper.answers.startCapture;
    await expect(rig.controller.start(SOURCE)).resolves.toMatchObject({ phase: "buffering" });
    expect(rig.helper.requests.map(({ command }) => command)).toEqual([
      "startCapture",
      "stopChartWatcher",
      "stopCapture",
      "startCapture",
      "startChartWatcher",
    ]);
  });

  test("holds a buffer that the whole pre-roll comes out of", async () => {
    const rig = createRig();
    await rig.controller.start({ ...SOURCE, settings: { bufferSeconds: 60, preRollSeconds: 120 } });
    expect(rig.commands("startCapture")[0]!.bufferSeconds).toBeGreaterThan(120);
  });

  test("follows a change of when to record at once, also while it starts", async () => {
    const rig = createRig();
    const choose = async (patch: Partial<AppSettings>) => {
      rig.controller.setSettings(await rig.store.updateSettings(patch));
      return {};
    };
    await choose({ recordMode: "rolling" });
    rig.helper.answers.startCapture = () => choose({ recordMode: "on-trade" });
    await rig.controller.start(SOURCE);
    await choose({ postRollSeconds: 9 });
    await choose({ recordMode: "rolling" });
    await rig.controller.stop();
    await choose({ recordMode: "on-trade" });
    const modes = rig.commands("followSettings").map(({ recordMode }) => recordMode);
    expect([rig.commands("startCapture")[0]!.recordMode, ...modes]).toEqual([
      "rolling",
      "on-trade",
      "rolling",
    ]);
  });

  test("that macOS refused names who needs the permission, also when the helper died of it", async () => {
    const rig = createRig();
    const descriptor = { ...rig.helper.descriptor, screenRecordingGate: "tcc-responsible-process" };
    const getIdentity = () => ({ bundleId: "com.velmora.capture", responsibleName: "Velmora Capture" });
    Object.assign(rig.helper, { descriptor, getIdentity });
    rig.helper.answers.startCapture = () => {
      rig.helper.die();
      throw new Error("The user declined TCCs.");
    };
    const started = rig.controller.start(SOURCE);
    await expect(started).rejects.toThrow(
      'required for "Velmora Capture" (com.velmora.capture). Enable it in',
    );
    const { phase, message } = rig.controller.getStatus();
    expect([phase, message]).toEqual(["error", await started.catch((error) => error.message)]);
  });

  test("ends idle although the helper did not confirm the stop", async () => {
    const rig = await startedRig();
    rig.helper.answers.stopCapture = () => Promise.reject(new Error("No answer."));
    await expect(rig.controller.stop()).rejects.toThrow("No answer.");
    expect(rig.controller.getStatus()).toMatchObject({
      phase: "idle",
      chartWatcher: { message: "Chart detector is stopped" },
    });
    expect(rig.notices.map(({ title }) => title)).toEqual(["Capture stopped with a warning"]);
  });

  test("without a chart detector records and says that no trade will be seen", async () => {
    const rig = createRig();
    rig.helper.answers.startChartWatcher = () =>
      Promise.reject(new Error("Unknown command startChartWatcher"));
    const status = await rig.controller.start(SOURCE);
    expect(status).toMatchObject({
      phase: "buffering",
      message: "Watching, but the chart detector is not connected",
      chartWatcher: { phase: "unsupported" },
    });
  });

  test("shows the trade again once frames arrive again", async () => {
    const rig = await startedRig();
    await rig.position(2);
    rig.helper.see("capture-status", { phase: "stalled", stalled: true, message: "No frames" });
    await rig.handled();
    expect(rig.controller.getOverlayState()).toEqual({ mode: "idle" });
    rig.helper.see("capture-status", {
      phase: "in-trade",
      activeTradeId: rig.commands("markTrade")[0]!.sessionId,
    });
    await rig.handled();
    expect(rig.controller.getOverlayState()).toMatchObject({ mode: "in-trade", quantity: 2 });
    expect(rig.controller.getStatus()).toMatchObject({ phase: "in-trade", stalled: false });
    expect(rig.controller.getStatus()).not.toHaveProperty("message");
  });

  test("goes on after an event that makes no sense", async () => {
    const rig = await startedRig();
    rig.helper.see("position", { symbol: "", position: "2" });
    await rig.position(2);
    expect(rig.notices.map(({ title }) => title)).toEqual(["Chart detector event failed"]);
    expect(rig.controller.getStatus().phase).toBe("in-trade");
  });
});

/** What happens before the session is over, and how it then ends. */
const ENDINGS: Record<string, (rig: CaptureRig) => Promise<unknown>> = {
  "is stopped while the chart is flat": (rig) => rig.controller.stop(),
  "is stopped in a trade": async (rig) => {
    await rig.position(1);
    await rig.controller.stop();
  },
  "is stopped while an exit is confirmed": async (rig) => {
    await rig.position(1);
    await rig.at(20).position(0, flat);
    await rig.controller.stop();
  },
  "is stopped in the post-roll": async (rig) => {
    rig.helper.answers.endTrade = () => ({});
    await rig.position(1);
    await close(rig, 20);
    await rig.controller.stop();
  },
  "is stopped while the helper is lost": async (rig) => {
    rig.helper.die();
    await rig.controller.stop();
  },
  "is stopped while it is opened again": async (rig) => {
    rig.helper.die();
    rig.helper.answers.startCapture = () => new Promise(() => {});
    rig.helper.comeBack();
    await eventually(() => expect(rig.commands("startCapture")).toHaveLength(2));
    await rig.controller.stop();
  },
  "cannot be opened again": async (rig) => {
    await rig.position(1);
    dieAfterRecording(rig, 0, 10);
    rig.helper.answers.startCapture = () => Promise.reject(new Error("The window is gone."));
    rig.helper.comeBack();
    await eventually(() => expect(storedClips(rig)).toMatchObject([{ status: "raw" }]));
    expect(rig.controller.getStatus()).toMatchObject({ phase: "error", message: "The window is gone." });
    await eventually(() => expect(rig.notices).not.toEqual([]));
    await rig.controller.footageSettled();
    // No notice says that the trade is still recording.
    expect(rig.notices.map(({ title }) => title)).toEqual(["Trade recorded"]);
  },
  "waits a minute for its helper": async (rig) => {
    await rig.position(1);
    dieAfterRecording(rig, 0, 10);
    await vi.advanceTimersByTimeAsync(59_000);
    expect(rig.controller.getStatus()).toMatchObject({ startedAt: expect.any(String), webcam: RECORDS });
    await vi.advanceTimersByTimeAsync(1_000);
    await eventually(() => expect(storedClips(rig)).toMatchObject([{ status: "raw" }]));
    expect(rig.controller.getStatus()).not.toHaveProperty("startedAt");
    expect(rig.controller.getStatus().message).toMatch(/^The session has ended: /);
  },
};
const RECORDS = { status: "recording" };

test.each(Object.entries(ENDINGS))(
  "nothing records once a session %s, whatever comes later",
  async (_, end) => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    try {
      const rig = createRig({}, new ScriptedCamera());
      rig.controller.setSettings(await rig.store.updateSettings({ cameraEnabled: true }));
      await rig.at(0).controller.start(SOURCE);
      expect(rig.controller.getStatus().webcam).toMatchObject(RECORDS);
      await end(rig);
      expect(rig.controller.isSessionOver).toBe(true);
      expect(rig.controller.getStatus().webcam).not.toMatchObject(RECORDS);

      const [clips, starts] = [storedClips(rig).length, rig.commands("startCapture").length];
      rig.helper.die();
      delete rig.helper.answers.startCapture;
      rig.helper.comeBack();
      await rig.at(60).position(2);
      await rig.controller.footageSettled();
      expect(rig.controller.isSessionOver).toBe(true);
      expect(rig.controller.getStatus().webcam).not.toMatchObject(RECORDS);
      expect([storedClips(rig).length, rig.commands("startCapture").length]).toEqual([clips, starts]);
    } finally {
      vi.useRealTimers();
    }
  },
);

describe("typed levels", () => {
  test("win over the chart, follow the size and hand back to the chart", async () => {
    const rig = await startedRig();
    expect(rig.controller.setManualLevels({ entryPrice: 100, takeProfitPrice: 110 })).toMatchObject({
      applied: false,
    });
    await rig.at(0).position(1, { stopLoss: { value: -50, unit: "USD" } });
    const answer = rig.controller.setManualLevels({ entryPrice: 100, takeProfitPrice: 110 });
    expect(answer).toMatchObject({ applied: true, takeProfit: { value: 200, unit: "USD", text: "manual" } });
    await rig.at(5).position(2, { stopLoss: { value: -50, unit: "USD" } });
    expect(rig.controller.getOverlayState()).toMatchObject({
      levelsSource: "manual",
      takeProfit: { value: 400 },
      stopLoss: undefined,
    });
    rig.controller.clearManualLevels();
    expect(rig.controller.getOverlayState()).toMatchObject({
      levelsSource: "chart",
      takeProfit: undefined,
      stopLoss: { value: -50 },
    });
  });
});

describe("an interrupted recording", () => {
  test("by a dead helper goes on as the same trade in one clip", async () => {
    const rig = await startedRig();
    await rig.at(100).position(2, { price: 100, entryPriceTolerance: 1 });
    const { sessionId, occurredAt } = rig.commands("markTrade")[0]!;
    rig.helper.record(String(sessionId), rig.at(85).now, rig.at(120).now);
    rig.helper.die();
    expect(rig.controller.getStatus().phase).toBe("error");

    await comeBack(rig, 125);
    expect(rig.controller.getStatus().phase).toBe("in-trade");
    expect(rig.notices[0]?.message).toContain("the footage from before the restart is already in its clip.");
    expect(rig.commands("markTrade")[1]).toMatchObject({ sessionId, occurredAt });

    rig.helper.answers.endTrade = () => {
      const rest = rig.helper.record(String(sessionId), rig.at(125).now, rig.at(145).now);
      rig.helper.see("trade-completed", { ...rest, effectivePreRollSeconds: 0 });
      return {};
    };
    const [soFar] = storedClips(rig);
    await rig.store.upsertClip({ ...soFar!, rawPath: "/joined/from/the/footage/so/far.mp4" });
    await rig.at(130).scan({ pnl: 75, currency: "USD" }, 2);
    await close(rig, 140);
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ hasGaps: true, side: "long", quantity: 2 }]);
    expect(storedClips(rig)[0]).not.toHaveProperty("rawPath");
    expect(markersOf(storedClips(rig)[0])).toEqual(["entry 15", "exit 50"]);
    expect(storedClips(rig)).toMatchObject([
      { autoEdit: { sourceDurationSeconds: 55 }, pnlTimeline: [{ atSeconds: 40, pnl: 75 }] },
    ]);
    expect(storedClips(rig)[0]?.segments.map(({ startedAt }) => startedAt - rig.at(0).now / 1000)).toEqual([
      85, 95, 105, 115, 125, 135,
    ]);
    expect(rig.notices.at(-1)).toMatchObject({ level: "warning", title: "Trade recorded" });
  });

  test.each(["comes back", "is still lost at the stop"])(
    "keeps one camera recording when the helper %s",
    async (fate) => {
      const recorder = new ScriptedCamera();
      const [start, stop] = [vi.spyOn(recorder, "start"), vi.spyOn(recorder, "stop")];
      const rig = createRig({}, recorder);
      await rig.store.updateSettings({ cameraEnabled: true });
      rig.controller.setSettings(rig.store.getSettings());
      await rig.controller.start(SOURCE);
      await rig.at(0).position(1);
      dieAfterRecording(rig, 0, 20);
      if (fate === "comes back") await comeBack(rig, 20);
      await rig.at(26).controller.stop();
      expect(storedClips(rig)).toMatchObject([{ status: "raw", webcamOffsetSeconds: expect.any(Number) }]);
      expect(rig.notices.at(-1)?.title).toBe("Trade recorded");
      expect(start).toHaveBeenCalledTimes(1);
      expect(stop).toHaveBeenCalledTimes(1);
    },
  );

  test("is recorded on while hours of it are still being copied, and the session's end waits for them", async () => {
    let finishCopy = () => {};
    const copied = new Promise<void>((resolve) => {
      finishCopy = resolve;
    });
    const rig = await startedRig();
    const adopt = rig.vault.adopt.bind(rig.vault);
    rig.vault.adopt = (clip) => copied.then(() => adopt(clip));
    await rig.at(0).position(1);
    dieAfterRecording(rig, 0, 3000);
    rig.at(3001).helper.comeBack();
    await eventually(() => expect(rig.commands("markTrade")).toHaveLength(2));
    rig.helper.answers.endTrade = ({ sessionId }) => {
      const rest = rig.helper.record(String(sessionId), rig.at(3001).now, rig.at(3010).now);
      rig.helper.see("trade-completed", rest);
      return {};
    };
    const stopped = rig.controller.stop();
    await eventually(() => expect(rig.commands("stopCapture")).toHaveLength(1));
    await expect(rig.controller.start(SOURCE)).rejects.toThrow("Velmora is still saving the last session.");
    expect(storedClips(rig)).toMatchObject([{ segments: [] }]);
    finishCopy();
    await stopped;
    expect(storedClips(rig)).toMatchObject([{ hasGaps: true, status: "raw" }]);
    expect(storedClips(rig)[0]!.segments).toHaveLength(301);
  });

  test("on a drive that was pulled is whole with its camera once that is back, unless the library cannot be read", async () => {
    const rig = createRig(
      {},
      {
        ...camera(async () => {}),
        deleteRecordings: async (folder, isUnwanted) => {
          for (const name of readdirSync(folder))
            if (isUnwanted(join(folder, name))) rmSync(join(folder, name));
        },
      },
    );
    const drive = join(rig.videosFolder, "Velmora");
    const recording = join(cameraFolder(rig.videosFolder), `webcam-${rig.at(0).now}.webm`);
    await rig.controller.start(SOURCE);
    await rig.at(0).position(1);
    dieAfterRecording(rig, 0, 15);
    mkdirSync(dirname(recording));
    writeFileSync(recording, "camera");
    renameSync(drive, `${drive} away`);
    await rig.at(20).controller.stop();
    expect(storedClips(rig)).toMatchObject([{ status: "failed", segments: [] }]);

    rmSync(drive, { recursive: true, force: true });
    renameSync(`${drive} away`, drive);
    rig.helper.comeBack();
    const unread = vi.spyOn(rig.store, "isUnread", "get").mockReturnValue(true);
    await rig.relaunch({ keepsStore: true });
    await rig.controller.start(SOURCE);
    await rig.controller.stop();
    expect(existsSync(recording)).toBe(true);

    unread.mockReturnValue(false);
    await rig.controller.recoverLeftovers();
    const [clip, ...others] = storedClips(rig);
    expect(others).toEqual([]);
    expect(clip).toMatchObject({ status: "raw", durationSeconds: 15, vault: { cameraCopied: true } });
    await rig.controller.start(SOURCE);
    await eventually(() => expect(existsSync(recording), "nobody needs it any more").toBe(false));
  });

  test("keeps the dead helper's part although it could only be read after the rest had landed", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    const manifest = join(manifestFolder(rig.videosFolder), `${markedTrade(rig)}-${rig.now}.json`);
    dieAfterRecording(rig, 0, 10);
    renameSync(manifest, `${manifest}.away`);
    await comeBack(rig, 12);
    renameSync(`${manifest}.away`, manifest);
    rig.helper.answers.endTrade = ({ sessionId }) => {
      const rest = rig.helper.record(String(sessionId), rig.at(12).now, rig.at(25).now);
      rig.helper.see("trade-completed", rest);
      return {};
    };
    await close(rig, 20);
    await rig.controller.stop();
    expect(storedClips(rig)).toMatchObject([{ durationSeconds: 23, status: "raw", segments: [{}, {}, {}] }]);
  });

  test("goes on although the dead helper's last words are heard late", async () => {
    const rig = await startedRig();
    rig.helper.see("capture-status", { phase: "buffering" });
    rig.helper.die();
    await rig.handled();
    expect(rig.controller.getStatus().phase).toBe("error");
    rig.helper.comeBack();
    await eventually(() => expect(rig.controller.getStatus().phase).toBe("buffering"));
    expect(rig.commands("startCapture")).toHaveLength(2);
  });

  test("by two helpers, of which the second left nothing, is told of once with what the first had", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    dieAfterRecording(rig, 0, 10);
    await comeBack(rig, 12);
    rig.at(14).helper.die();
    await rig.controller.stop();
    expect(storedClips(rig)).toMatchObject([{ status: "raw", durationSeconds: 10, hasGaps: true }]);
    expect(rig.notices.map(({ title }) => title)).toEqual(["Capture helper restarted", "Trade recorded"]);
  });

  test("by a user who restarts the helper goes on with the footage that it had finished", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    const sessionId = String(rig.commands("markTrade")[0]!.sessionId);
    rig.helper.see("trade-completed", rig.helper.record(sessionId, rig.now, rig.now + 10_000));
    rig.at(10).helper.die("unavailable");
    await comeBack(rig, 10);
    const phases = rig.events.flatMap((event) =>
      event.type === "capture-status" ? event.payload.phase : [],
    );
    expect([...new Set(phases.slice(phases.indexOf("error")))]).toEqual(["error", "arming", "in-trade"]);
    expect(rig.notices).toMatchObject([
      { title: "Capture helper restarted", message: expect.stringContaining("is already in its clip.") },
    ]);
    rig.helper.answers.endTrade = () => {
      const rest = rig.helper.record(sessionId, rig.at(12).now, rig.at(22).now);
      rig.helper.see("trade-completed", rest);
      return {};
    };
    await close(rig, 20);
    await saved(rig);
    expect(storedClips(rig)).toMatchObject([{ hasGaps: true, segments: [{}, {}] }]);
  });

  test("by a stop that the helper could not keep up with is whole once the rest arrives", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    const sessionId = String(rig.commands("markTrade")[0]!.sessionId);
    const recordUntil = (second: number) => rig.helper.record(sessionId, rig.at(0).now, rig.at(second).now);
    rig.helper.answers.endTrade = () => ({});
    recordUntil(10);
    await rig.at(20).controller.stop();
    expect(storedClips(rig)).toMatchObject([{ hasGaps: true, segments: [{}] }]);
    rig.helper.see("trade-completed", recordUntil(20));
    await eventually(() => expect(storedClips(rig)).toMatchObject([{ hasGaps: false, segments: [{}, {}] }]));
  });

  test("holds a confirmed close back until the new helper has the trade", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2);
    await rig.at(10).position(0, flat);
    rig.helper.die();
    rig.helper.answers.startChartWatcher = async () => {
      rig
        .at(30)
        .helper.see("chart-watcher-status", { phase: "watching", lastObservation: { detected: false } });
      await rig.handled();
      return { phase: "watching" };
    };
    rig.helper.comeBack();
    await saved(rig);
    const aboutTheTrade = rig.helper.requests.filter(({ command }) => /^(mark|end)Trade$/.test(command));
    expect(aboutTheTrade.map(({ command }) => command)).toEqual(["markTrade", "markTrade", "endTrade"]);
    expect(storedClips(rig)).toHaveLength(1);
  });

  test("is finished when it closes while the dead helper's footage is being taken in", async () => {
    const rig: CaptureRig = await startedRig({
      createThumbnail: vi.fn(async () => undefined).mockImplementationOnce(async () => void close(rig, 12)),
    });
    await rig.at(0).position(2);
    dieAfterRecording(rig, 0, 10);
    await comeBack(rig, 11);
    await saved(rig);
    expect(rig.notices.map(({ title }) => title)).toEqual(["Capture helper restarted", "Trade recorded"]);
    expect(rig.controller.getStatus().phase).toBe("buffering");
  });

  test("resumes with the settings that the user has changed since", async () => {
    const rig = createRig();
    await rig.controller.start({ ...SOURCE, settings: { postRollSeconds: 9 } });
    const changed = await rig.store.updateSettings({ postRollSeconds: 3 });
    rig.controller.setSettings(changed);
    rig.helper.die();
    rig.helper.comeBack();
    await eventually(() => expect(rig.controller.getStatus().phase).toBe("buffering"));
    expect(rig.store.getSettings().postRollSeconds).toBe(3);
  });

  test("stopped while the helper is lost and nothing was kept says so", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2);
    rig.at(3).helper.die();
    await rig.controller.stop();
    expect(storedClips(rig)).toMatchObject([{ status: "failed", segments: [] }]);
    expect(rig.notices).toMatchObject([{ title: "No footage retained for this trade" }]);
  });

  const nothing = { detected: false };
  test.each<[string, boolean, (second: number) => [ChartObservation, object?], string | undefined]>([
    [
      "show nothing",
      true,
      () => [{ ...nothing, visiblePriceLow: 99, visiblePriceHigh: 150 }],
      "2026-01-05T14:30:21.000Z",
    ],
    ["show nothing, but no helper was restarted", false, () => [nothing], undefined],
    ["fail", true, () => [nothing, { phase: "error" }], undefined],
    ["cannot make out the chart", true, () => [{ ...nothing, priceAxisReadable: false }], undefined],
    [
      "show prices above its entry",
      true,
      () => [{ ...nothing, visiblePriceLow: 101, visiblePriceHigh: 150 }],
      undefined,
    ],
    ["see the position", true, () => [{ detected: true }], undefined],
    [
      "see its line now and then",
      true,
      (second) => [{ ...nothing, positionLinePresent: second % 8 === 0 }],
      undefined,
    ],
    [
      "miss a position that the watcher has taken up",
      true,
      (second) => [nothing, { positionOpen: second === 21 }],
      undefined,
    ],
  ])("ends or goes on by what the scans tell: they %s", async (_, isRestarted, scanAt, closedAt) => {
    const rig = await startedRig();
    await rig.at(0).position(2, { price: 100 });
    if (isRestarted) {
      rig.at(10).helper.die();
      await comeBack(rig, 20);
    }
    for (let second = 21; second < 50; second++) {
      const [observation, status] = scanAt(second);
      await rig.at(second).scan(observation, 0, status);
    }
    expect(storedClips(rig)[0]?.closedAt).toBe(closedAt);
    expect(rig.controller.getOverlayState().mode === "in-trade").toBe(!closedAt);
  });

  test("ends when the new helper first misses it, also when the user ends it before that is certain", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2);
    rig.at(10).helper.die();
    await comeBack(rig, 20);
    await rig.at(21).scan(nothing, 0);
    await rig.at(22).scan(nothing, 0);
    await rig.at(23).controller.stop();
    expect(storedClips(rig)).toMatchObject([{ closedAt: "2026-01-05T14:30:21.000Z" }]);
  });

  test("keeps what was closed of the trade while no helper saw it", async () => {
    const rig = await startedRig();
    await rig.at(0).position(3, { pnl: 0, currency: "USD" });
    await rig.at(10).scan({ position: 3, pnl: -480, currency: "USD" }, 3);
    dieAfterRecording(rig, 0, 10);
    await comeBack(rig, 14);
    const one = { position: 1, pnl: -140, currency: "USD" } as const;
    await rig.at(15).scan(one, 0);
    await rig.at(16).position(1, one);
    await close(rig, 30);
    expect(storedClips(rig)).toMatchObject([{ pnl: -320 - 140 }]);
  });

  test("does not pass for another instrument's, whose position the new helper sees first", async () => {
    const rig = await startedRig();
    const held = { price: 21_000, entryPriceTolerance: 1, currency: "USD" } as const;
    await rig.at(0).position(2, { ...held, pnl: 100 });
    dieAfterRecording(rig, 0, 10);
    await comeBack(rig, 12);
    await rig.at(13).position(5, { symbol: "ES1!", price: 6000, entryPriceTolerance: 1, pnl: -40 });
    await rig.at(30).position(2, { ...held, pnl: 300, leftAt: rig.at(29).now });
    await close(rig, 40);
    await saved(rig, 3);
    const [last, other, first] = storedClips(rig);
    expect(last).toMatchObject({ symbol: "NQ1!", quantity: 2, pnl: 300, continuesClipId: first!.id });
    expect([other, first].map((clip) => [clip?.symbol, clip?.quantity, clip?.pnl])).toEqual([
      ["ES1!", 5, undefined],
      ["NQ1!", 2, undefined],
    ]);
  });

  test("is not split by an add that the new helper sees after one missed label", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2, { price: 100, entryPriceTolerance: 1 });
    rig.at(10).helper.die();
    await comeBack(rig, 20);
    await rig.at(21).scan(nothing, 0);
    await rig.at(22).position(3, { price: 120, entryPriceTolerance: 1 });
    expect(storedClips(rig)).toEqual([]);
  });

  test("is not joined with the next one when the helper is lost again after its end", async () => {
    const rig = await startedRig();
    await rig.at(0).position(2, { price: 100, entryPriceTolerance: 1 });
    rig.at(10).helper.die();
    await comeBack(rig, 12);
    for (const second of [13, 14, 15, 16]) await rig.at(second).scan(nothing, 0);
    rig.at(17).helper.die();
    await comeBack(rig, 18);
    await rig.at(19).position(1, { price: 120, entryPriceTolerance: 1 });
    expect(storedClips(rig)).toMatchObject([{ quantity: 2 }]);
    expect(rig.controller.getOverlayState().mode).toBe("in-trade");
  });

  test("whose library was damaged comes back as its folder describes it, and nothing there changes", async () => {
    const rig = await startedRig();
    // The helper keeps the trade's footage, as one does that could not be told to release it.
    const keepTrades = () => {
      rig.helper.answers.releaseTrade = () => ({});
    };
    keepTrades();
    await rig.at(0).position(-3, { symbol: "ES1!" });
    await close(rig, 20);
    await rig.controller.stop();
    const before = storedClips(rig);
    const folder = before[0]!.vault!.directory;
    const contents = () => [
      readdirSync(folder, { recursive: true }),
      readFileSync(join(folder, "clip.json"), "utf8"),
    ];
    const untouched = contents();
    writeFileSync(defaultStatePath(rig.folder), "damaged");
    await rig.relaunch();
    keepTrades();
    await followFoundFolders(rig.store, dirname(folder), { isStart: true });
    await rig.controller.recoverOrphanedCaptures();
    expect(storedClips(rig)).toEqual(before);
    expect(contents()).toEqual(untouched);
  });

  test("has its camera also when the library is lost before that could be copied", async () => {
    const rig = createRig({}, new ScriptedCamera());
    await rig.store.updateSettings({ cameraEnabled: true });
    rig.controller.setSettings(rig.store.getSettings());
    await rig.controller.start(SOURCE);
    await rig.at(1).position(1);
    const folder = rig.vault.directoryFor(clipIdForSession(markedTrade(rig)));
    const obstacle = join(folder, "camera");
    mkdirSync(folder, { recursive: true });
    writeFileSync(obstacle, "");
    await close(rig, 20);
    await rig.controller.stop();
    const [clip] = storedClips(rig);
    expect(clip).toMatchObject({ vault: { directory: folder, cameraCopied: false } });
    const recording = clip!.webcamPath!;
    expect(dirname(recording)).toBe(cameraFolder(rig.videosFolder));

    for (const name of readdirSync(rig.folder).filter((file) => file.startsWith("velmora-")))
      rmSync(join(rig.folder, name), { recursive: true });
    await rig.relaunch();
    await followFoundFolders(rig.store, dirname(folder), { isStart: true });
    await rig.at(100).controller.start(SOURCE);
    await rig.controller.stop();
    expect(storedClips(rig)).toMatchObject([{ webcamPath: recording }]);
    expect(existsSync(recording)).toBe(true);

    rmSync(obstacle);
    expect((await rig.vault.adopt(clip!)).clip).toMatchObject({ vault: { cameraCopied: true } });
  });

  test("by a crash of everything is recovered once, with the trade's own facts, also after its folder moved", async () => {
    const rig = await startedRig();
    await rig.at(100).position(-3, { symbol: "ES1!", price: 5000, entryPriceTolerance: 1 });
    const { sessionId } = rig.commands("markTrade")[0]!;
    rig.helper.record(String(sessionId), rig.at(90).now, rig.at(130).now);
    rig.helper.record("session-unknown", rig.at(200).now, rig.at(210).now);
    const manifests = manifestFolder(rig.videosFolder);
    for (const name of readdirSync(manifests)) {
      const manifest = readFileSync(join(manifests, name), "utf8");
      writeFileSync(join(manifests, name), manifest.replaceAll(rig.videosFolder, "/where/it/was"));
    }

    await rig.relaunch();
    await expect(rig.controller.recoverOrphanedCaptures()).resolves.toBe(2);
    const [unknown, clip] = storedClips(rig);
    expect(clip).toMatchObject({
      symbol: "ES1!",
      side: "short",
      quantity: 3,
      detectedEntryPrice: 5000,
      durationSeconds: 40,
    });
    expect(clip?.markers.map(({ type }) => type)).toEqual(["setup", "entry", "exit"]);
    expect(unknown).toMatchObject({ symbol: "RECOVERED", side: "long", quantity: 1 });
    expect(rig.store.getOpenTrade()).toBeUndefined();

    await rig.relaunch();
    await expect(rig.controller.recoverOrphanedCaptures()).resolves.toBe(0);
    expect(storedClips(rig)).toHaveLength(2);
  });

  test("by a crash that left no footage of a closed trade fails its clip and says so", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    rig.helper.answers.endTrade = () => ({});
    await close(rig, 20);
    await rig.relaunch();
    await rig.controller.recoverOrphanedCaptures();
    expect(storedClips(rig)).toMatchObject([{ status: "failed", segments: [] }]);
    expect(rig.notices).toMatchObject([{ title: "No footage retained for this trade" }]);
  });

  test("by a crash is not called lost while its drive is away, and is whole once that is back", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1, { symbol: "ES1!" });
    rig.helper.answers.endTrade = () => ({});
    rig.helper.record(markedTrade(rig), rig.at(0).now, rig.at(20).now);
    await close(rig, 20);
    const drive = join(rig.videosFolder, "Velmora");
    renameSync(drive, `${drive} away`);
    await rig.relaunch();
    await rig.controller.recoverOrphanedCaptures();
    const failureReason = expect.stringContaining("on a drive that is not connected");
    expect(storedClips(rig)).toMatchObject([{ status: "failed", failureReason }]);
    renameSync(`${drive} away`, drive);
    await rig.controller.recoverLeftovers();
    expect(storedClips(rig)).toMatchObject([{ status: "raw", symbol: "ES1!", durationSeconds: 20 }]);
    expect(rig.store.getOpenTrade()).toBeUndefined();
  });

  test("that was saved changes nothing more, although its snapshot is still there", async () => {
    const rig = await startedRig();
    await rig.at(0).position(1);
    const snapshot = rig.store.getOpenTrade();
    await close(rig, 20);
    await saved(rig);
    const clip: ClipRecord = { ...storedClips(rig)[0]!, status: "ready" };
    await rig.store.upsertClip(clip);
    await rig.store.setOpenTrade(snapshot!);
    await rig.relaunch();
    await rig.controller.recoverOrphanedCaptures();
    expect(storedClips(rig)).toEqual([clip]);
    expect(rig.store.getOpenTrade()).toBeUndefined();
  });

  test("by a crash of the application waits for the helper to finish what it was writing", async () => {
    const rig = createRig();
    rig.helper.record("session-1", rig.at(0).now, rig.at(10).now);
    const unfinished = join(manifestFolder(rig.videosFolder), `session-1${UNFINISHED_MANIFEST}0.json`);
    writeFileSync(unfinished, "{}");
    const recovered = rig.controller.recoverOrphanedCaptures();
    await pause(100);
    rig.helper.record("session-1", rig.at(0).now, rig.at(15).now);
    rmSync(unfinished);
    await expect(recovered).resolves.toBe(1);
    expect(storedClips(rig)).toMatchObject([{ durationSeconds: 15 }]);
  });

  test("by a crash keeps its camera, which the next session would delete", async () => {
    const rig = createRig();
    const folder = cameraFolder(rig.videosFolder);
    mkdirSync(folder, { recursive: true });
    for (const [seconds, sound] of [
      [-4000, ""],
      [2, "A_OPUS"],
      [25, ""],
    ] as const)
      writeFileSync(join(folder, `webcam-${rig.at(seconds).now}.webm`), `webm V_VP9 ${sound}`);
    notePresence(folder, { sinceMs: rig.at(-3000).now, seen: false, heard: false });
    notePresence(folder, { sinceMs: rig.at(2).now, seen: true, heard: true });
    rig.helper.record("session-1", rig.at(0).now, rig.at(20).now);
    await rig.controller.recoverOrphanedCaptures();
    const [clip] = storedClips(rig);
    expect(clip).toMatchObject({
      webcamOffsetSeconds: 2,
      webcamHasAudio: true,
      vault: { cameraCopied: true },
    });
    expect(readFileSync(clip!.webcamPath!, "utf8")).toContain("A_OPUS");
  });

  test("has its footage on a full disk too, where the library cannot be written", async () => {
    const rig = createRig();
    const state = join(rig.folder, "velmora-clips.jsonl");
    const footage = () => storedClips(rig).map(({ segments }) => segments.length);
    rig.helper.record("session-1", rig.now, rig.now + 20_000);
    mkdirSync(state);
    await expect(rig.controller.recoverOrphanedCaptures()).rejects.toThrow("could not write");
    expect(footage()).toEqual([2]);
    await rig.controller.releaseDeletedClips();
    rmSync(state, { recursive: true });
    await rig.relaunch();
    expect(footage(), "a crash before it could be written").toEqual([]);
    await rig.controller.recoverOrphanedCaptures();
    expect(footage()).toEqual([2]);
  });

  test("is refused while a fragment is one byte short", async () => {
    const rig = createRig();
    const { segments } = rig.helper.record("session-1", rig.now, rig.now + 20_000);
    const [{ path }] = segments as [{ path: string }];
    truncateSync(path, statSync(path).size - 1);
    await expect(rig.controller.recoverOrphanedCaptures()).resolves.toBe(0);
    expect(storedClips(rig)).toEqual([]);
    expect(existsSync(join(manifestFolder(rig.videosFolder), `session-1-${rig.now}.json`))).toBe(true);
  });
});

// A record is only worth something when the next start can read it.
test("every clip survives a new start of the application", async () => {
  const rig = await startedRig();
  await rig.at(0).position(1, { pnl: 5, currency: "USD" });
  await close(rig, 20);
  await saved(rig);
  const before: ClipRecord[] = storedClips(rig);
  await rig.relaunch();
  expect(storedClips(rig)).toEqual(before);
});
