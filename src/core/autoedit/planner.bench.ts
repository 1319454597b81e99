import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { MarketBar } from "./barsCache.ts";
import { type AutoEditInput, planAutoEdit } from "./planner.ts";

const SECONDS = 3600;
const FRAGMENT_SECONDS = 12;
const LIMIT_MS = 20;

/** The time that a plan takes, compared with the longest after which the editor still seems to answer at once. */
export const figures = {
  async "auto-edit-hour"() {
    const input = restlessHour();
    let fastest = Number.POSITIVE_INFINITY;
    for (let run = 0; run < 20; run++) {
      const start = performance.now();
      planAutoEdit(input);
      fastest = Math.min(fastest, performance.now() - start);
    }
    return { value: fastest, unit: "ms", baseline: LIMIT_MS };
  },
};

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
    options: { targetSeconds: 10, slowNearLevels: true, keepEventsRealTime: true, maxSpeed: 16 },
  };
}
