import { type HelperEvent, replay, tradingDay } from "../testing/tradingDay.ts";

const MORNING = Date.UTC(2026, 0, 5, 14, 30);

/** A day of 500 trades, from the helper's events to the clips, beside only parsing the same lines. */
export const figures = {
  "trading-day": async () => {
    const day = tradingDay(MORNING);
    const events = day.flatMap((trade) => trade.events.map(({ event }) => event));
    const started = performance.now();
    await replay(day, MORNING);
    return { value: perSecond(events.length, started), unit: "events/s", baseline: parseOnly(events) };
  },
};

function parseOnly(events: HelperEvent[]): number {
  const lines = events.map((event) => JSON.stringify(event));
  const started = performance.now();
  for (const line of lines) JSON.parse(line);
  return perSecond(lines.length, started);
}

const perSecond = (count: number, started: number): number => (count / (performance.now() - started)) * 1000;
