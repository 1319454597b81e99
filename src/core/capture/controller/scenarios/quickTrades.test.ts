import { expect, onTestFinished, test, vi } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { reopenedTrades } from "#helper/watching/testing/reopenedTrades.ts";
import { type Pace, watchChart } from "#helper/watching/testing/watchedChart.ts";
import { Market } from "#simulators/capture-helper/market.ts";
import { ScenarioRun, type ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { replay } from "../testing/tradingDay.ts";

const DAYS = Number(process.env.VELMORA_SEEDS ?? 3);
const TRADES = 12;
const MORNING = Date.UTC(2026, 0, 5, 14, 30);

interface Trade {
  openedAt: number;
  closedAt: number;
  markers: string[];
}

/**
 * Trades of some seconds, and the steps of a market that show them. Every third one begins after a while, on the other
 * side; the others soon and at another price.
 */
function playDay(seed: number) {
  const random = seededRandom(seed);
  const between = (least: number, most: number) => least + random() * (most - least);
  const steps: ScenarioStep[] = [];
  const trades: Trade[] = [];
  let at = 0;
  let size = 0;
  for (let index = 0; index < TRADES; index++) {
    const markers: string[] = [];
    const change = (to: number, price?: number) => {
      markers.push(to === 0 ? "exit" : size === 0 ? "entry" : to > size ? "add" : "partial");
      size = to;
      steps.push({ at, do: "trade", quantity: Math.floor(index / 3) % 2 ? -size : size, price });
    };
    at += index % 3 ? between(1.5, 8) : 20;
    const openedAt = at;
    change(Math.ceil(between(0, 4)), index % 2 ? 21_000 : 22_000);
    for (let left = Math.floor(between(0, 3)); left > 0; left--) {
      at += between(1.5, 6);
      change(size > 1 && random() < 0.6 ? Math.ceil(between(0, size - 1)) : size + 1);
    }
    at += between(2, 8);
    change(0);
    trades.push({ openedAt, closedAt: at, markers });
  }
  return { steps, trades, seconds: at + 20 };
}

/** What a computer of this pace tells of the day, and what the broker has booked. */
async function liveThrough({ steps, seconds }: ReturnType<typeof playDay>, pace: Pace) {
  const market = new Market({ ...new ScenarioRun(undefined).scenario, steps, repeatSeconds: 0 });
  const shownAt = (second: number) => {
    market.advance(second);
    const { position } = market;
    return position ? { ...position, pnl: market.profit(second) } : undefined;
  };
  return { events: await watch(shownAt, pace, seconds), market };
}

async function watch(shownAt: Parameters<typeof watchChart>[0], pace: Pace, seconds: number) {
  vi.useFakeTimers({ now: MORNING });
  onTestFinished(() => void vi.useRealTimers());
  const events = await watchChart(shownAt, pace, () => vi.advanceTimersByTimeAsync(seconds * 1000));
  vi.useRealTimers();
  return events;
}

const secondOf = (time: string) => (Date.parse(time) - MORNING) / 1000;

test.each<[string, Pace, { seconds: number; points: number }]>([
  ["an idle", { fps: 30, takeMs: [2, 8], scanMs: [60, 140] }, { seconds: 0.15, points: 1 }],
  ["a busy", { fps: 2, takeMs: [50, 300], scanMs: [200, 600] }, { seconds: 0.9, points: 4 }],
])(
  "quick trades on %s computer each become one clip, with all that was done in them",
  async (_, pace, off) => {
    for (let seed = 0; seed < DAYS; seed++) {
      const day = playDay(seed);
      const { events, market } = await liveThrough(day, pace);
      const { clips } = await replay([{ events }], MORNING);
      expect(clips.map(({ markers }) => markers.map(({ type }) => type))).toEqual(
        day.trades.map(({ markers }) => markers),
      );
      for (const [index, { openedAt, closedAt }] of day.trades.entries()) {
        const clip = clips[index]!;
        const missed = (clip.pnl! - market.book[index]!.result) / clip.quantity / market.scenario.pointValue;
        expect(Math.abs(missed)).toBeLessThan(off.points);
        expect(secondOf(clip.openedAt) - openedAt).toBeLessThan(off.seconds);
        expect(secondOf(clip.closedAt) - closedAt).toBeLessThan(off.seconds);
      }
    }
  },
);

test("trades on a chart that takes over three seconds to read have their results, as it was in sight all the time", async () => {
  const steps = Array.from({ length: TRADES }, (_, index): ScenarioStep[] => [
    { at: 20 + index * 40, do: "trade", quantity: index % 2 ? 2 : -3 },
    { at: 35 + index * 40, do: "trade", quantity: 0 },
  ]).flat();
  const day = { steps, trades: [], seconds: TRADES * 40 + 40 };
  const { events, market } = await liveThrough(day, { fps: 5, takeMs: [20, 400], scanMs: [3100, 3500] });
  const { clips } = await replay([{ events }], MORNING);
  expect(clips).toHaveLength(TRADES);
  for (const [index, { pnl = Number.NaN, quantity }] of clips.entries()) {
    const missed = (pnl - market.book[index]!.result) / quantity / market.scenario.pointValue;
    expect(Math.abs(missed)).toBeLessThan(4);
  }
});

test("trades that follow each other on one side within two seconds made what the broker has booked", async () => {
  const pace: Pace = { fps: 30, takeMs: [2, 8], scanMs: [60, 140] };
  for (let seed = 0; seed < DAYS; seed++) {
    const random = seededRandom(seed);
    const gaps = Array.from({ length: TRADES }, () => Math.floor(random() * 8) / 4);
    const { moments, results, seconds } = reopenedTrades(gaps, 21_000, random);
    const shownAt = (second: number) => {
      const { price, position } = moments.findLast(({ at }) => at <= second) ?? {};
      return position && { ...position, pnl: (price! - position.entryPrice) * position.quantity };
    };
    const { clips } = await replay([{ events: await watch(shownAt, pace, seconds) }], MORNING);
    expect(sumOf(clips.map(({ pnl }) => pnl!))).toBe(sumOf(results));
  }
});

const sumOf = (amounts: number[]) => amounts.reduce((sum, amount) => sum + amount, 0);
