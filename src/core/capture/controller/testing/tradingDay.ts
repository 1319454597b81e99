import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { JsonObject } from "#contract/helperProtocol.ts";
import { SteadyClock } from "#contract/steadyClock.ts";
import type { ClipRecord } from "#model/clip.ts";
import { CaptureController } from "../captureController.ts";
import { captureCacheFolder } from "../captureFolders.ts";
import { MemoryLibrary } from "./memoryLibrary.ts";
import { ScriptedHelper } from "./scriptedHelper.ts";

interface HelperEvent {
  event: string;
  result: JsonObject;
}

export interface PlayedTrade {
  /** When the chart shows the position's end, in epoch milliseconds. */
  closedAtMs: number;
  /** The largest size it reaches. */
  quantity: number;
  side: "long" | "short";
  /** Everything the helper sends until the close is confirmed. */
  events: { at: number; event: HelperEvent }[];
}

const TRADES = 500;
const DAY_SECONDS = 8 * 3600;
const CYCLE_SECONDS = DAY_SECONDS / TRADES;
const SCAN_SECONDS = 0.75;

/** Eight hours of a busy trader: 500 trades that are added to, cut, misread and now and then scrolled off screen. */
export const tradingDay = (startMs: number): PlayedTrade[] =>
  Array.from({ length: TRADES }, (_, index) => playTrade(index, startMs));

/** Plays the day through a controller as fast as it takes the events, and answers both with the clips it made. */
export async function replay(
  day: Pick<PlayedTrade, "events">[],
  startMs: number,
): Promise<{ controller: CaptureController; clips: ClipRecord[] }> {
  const folder = mkdtempSync(join(tmpdir(), "velmora-day-"));
  const library = new MemoryLibrary();
  const helper = new ScriptedHelper(captureCacheFolder(folder));
  let now = startMs;
  const time = () => now;
  // Clips own their footage at once, and the helper releases it.
  const vault = {
    adopt: async (clip: ClipRecord) => ({ clip, adopted: false }),
    isAdopted: () => true,
    writeSidecar: async () => {},
  };
  const options = { videosFolder: folder, vault, clock: new SteadyClock(time, time) };
  const controller = new CaptureController(helper, library, undefined, options);
  try {
    await controller.start({ source: { id: "window:7", kind: "window", name: "Chart" } });
    for (const trade of day)
      for (const { at, event } of trade.events) {
        now = startMs + at * 1000;
        helper.see(event.event, event.result);
        // Nothing here waits for a disk, so by the next turn the event has been handled.
        await nextTurn();
      }
    await controller.stop();
    await controller.footageSettled();
    const clips = library.getClips();
    library.clips.clear();
    helper.requests.length = 0;
    return { controller, clips };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function playTrade(index: number, startMs: number): PlayedTrade {
  const side = index % 3 === 0 ? "short" : "long";
  const sign = side === "short" ? -1 : 1;
  const size = 1 + (index % 5);
  const start = index * CYCLE_SECONDS;
  const steps = [
    { at: start + 5, position: sign * size },
    { at: start + 15, position: sign * (size + 2) },
    ...(index % 7 === 0 ? [{ at: start + 18, position: 5000 }] : []),
    { at: start + 25, position: sign },
    { at: start + 35, position: 0 },
  ];
  const events: PlayedTrade["events"] = [];
  let position = 0;
  let closedAtMs = 0;
  for (let at = start; at < start + CYCLE_SECONDS; at += SCAN_SECONDS) {
    while (steps[0] && steps[0].at <= at) {
      const step = steps.shift()!;
      events.push({
        at,
        event: { event: "position", result: reading(step.position, startMs + at * 1000, index) },
      });
      if (Math.abs(step.position) < 1000) position = step.position;
      if (position === 0) closedAtMs = startMs + at * 1000;
    }
    const isHidden = index % 11 === 0 && at > start + 28 && at < start + 30;
    events.push({ at, event: scan(position, startMs + at * 1000, isHidden, index) });
    if (Math.round(at / SCAN_SECONDS) % 2 === 0)
      events.push({
        at,
        event: { event: "capture-status", result: { segmentCount: 18, retainedSeconds: 180 } },
      });
  }
  return { closedAtMs, quantity: size + 2, side, events };
}

const reading = (position: number, occurredAt: number, index: number): JsonObject => ({
  symbol: "ES1!",
  position,
  occurredAt,
  confidence: 0.9,
  ...(position !== 0 && { price: 5000 + index, entryPriceTolerance: 1, pnl: 0, currency: "USD" }),
});

function scan(position: number, observedAt: number, isHidden: boolean, index: number): HelperEvent {
  const isSeen = position !== 0 && !isHidden;
  const pnl = Math.round(400 * Math.sin(observedAt / 9000));
  return {
    event: "chart-watcher-status",
    result: {
      phase: position === 0 ? "watching" : "trade-open",
      positionOpen: position !== 0,
      currentPosition: position,
      lastObservation: {
        observedAt,
        detected: isSeen,
        priceAxisReadable: true,
        positionOffScreen: isHidden,
        evidence: ["ES1!", "+$100"],
        ...(isSeen && {
          position,
          pnl,
          currency: "USD",
          entryPrice: 5000 + index,
          entryPriceTolerance: 1,
          takeProfit: { value: 800, unit: "USD" },
        }),
      },
    },
  };
}
