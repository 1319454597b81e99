import type { ShownMoment } from "#model/captions/shownMoment.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { MarketBar } from "./barsCache.ts";
import { type AutoEditInput, planAutoEdit } from "./planner.ts";
import { profitLevelsAt } from "./tradeLevels.ts";

const SECONDS = 3600;
const FRAGMENT_SECONDS = 12;
const OPTIONS: AutoEditInput["options"] = {
  targetSeconds: 10,
  slowNearLevels: true,
  keepEventsRealTime: true,
  maxSpeed: 16,
};

/** The time that a plan takes, compared with the longest after which the editor still seems to answer at once. */
export const figures = {
  "auto-edit-hour": async () => ({ value: fastest(20, restlessHour), unit: "ms", baseline: 20 }),
  /** Nothing else is answered meanwhile. */
  "auto-edit-weekend": async () => ({ value: fastest(3, longWeekend), unit: "ms", baseline: 1000, most: 1 }),
};

function fastest(runs: number, inputOf: () => AutoEditInput): number {
  const times = Array.from({ length: runs }, () => {
    const input = inputOf();
    const start = performance.now();
    planAutoEdit(input);
    return performance.now() - start;
  });
  return Math.min(...times);
}

/** A position that was held for 60 hours, while its stop was moved as often as a clip keeps it. */
function longWeekend(): AutoEditInput {
  const seconds = 60 * SECONDS;
  const samples = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ index, atSeconds: (seconds * index) / count }));
  const clip: ShownMoment["clip"] = {
    id: "weekend",
    ...{ symbol: "ES", side: "long", quantity: 1, durationSeconds: seconds },
    openedAt: "2026-01-02T10:00:00.000Z",
    closedAt: "2026-01-04T22:00:00.000Z",
    markers: [],
    pnlTimeline: samples(1800).map(({ index, atSeconds }) => ({
      atSeconds,
      pnl: 500 * Math.sin(index / 90),
      unit: "USD",
    })),
    levelTimeline: samples(500).map(({ index, atSeconds }) => ({
      atSeconds,
      stopLoss: { value: -600 + (index % 100), unit: "USD" },
    })),
  };
  return {
    sourceDurationSeconds: seconds,
    timeline: buildMediaTimeline([{ startedAt: 0, endedAt: seconds }]),
    trade: {},
    markers: clip.markers,
    pnlSamples: clip.pnlTimeline,
    levelsAt: (second) => profitLevelsAt(clip, second),
    options: OPTIONS,
  };
}

/** The hour that takes longest to plan: price moves every second, and a short target needs the most cuts. */
function restlessHour(): AutoEditInput {
  let price = 100;
  const bars = Array.from({ length: SECONDS }, (_, second): MarketBar => {
    price += Math.sin(second ** 2) / 2;
    return { t: second * 1000, o: price, h: price + 0.1, l: price - 0.1, c: price };
  });
  const fragments = Array.from({ length: SECONDS / FRAGMENT_SECONDS }, (_, index) => ({
    startedAt: index * FRAGMENT_SECONDS,
    endedAt: (index + 1) * FRAGMENT_SECONDS,
  }));
  return {
    sourceDurationSeconds: SECONDS,
    timeline: buildMediaTimeline(fragments),
    trade: { entryPrice: 100, takeProfitPrice: 108, stopLossPrice: 92 },
    markers: [
      { type: "entry", offsetSeconds: 60 },
      { type: "exit", offsetSeconds: SECONDS - 60 },
    ],
    bars,
    options: OPTIONS,
  };
}
