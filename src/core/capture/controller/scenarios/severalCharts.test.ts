import { expect, onTestFinished, test, vi } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { type Pace, watchChart } from "#helper/watching/testing/watchedChart.ts";
import { tradesAcross } from "#model/trades.ts";
import { replay } from "../testing/tradingDay.ts";

const DAYS = Number(process.env.VELMORA_SEEDS ?? 4);
const DEEDS = 24;
/** A platform may draw a chart before or after it puts its name into the window's title. */
const TITLE_DELAYS = [0, 0.1, 0.5, -0.5];
const MORNING = Date.UTC(2026, 0, 5, 14, 30);
const POINT_VALUES: Record<string, number> = { "ES1!": 50, "MNQ1!": 2 };
const SYMBOLS = Object.keys(POINT_VALUES);
/** So long a price stands still. */
const PRICE_SECONDS = 2;

const priceAt = (at: number) => 6000 + Math.floor(at / PRICE_SECONDS);

type ShownAt = Parameters<typeof watchChart>[0];

interface Position {
  /** Signed. */
  quantity: number;
  entryPrice: number;
}

/** What the window shows from then on: nothing while it is minimised. */
interface Moment {
  at: number;
  symbol?: string;
  position?: Position;
}

/**
 * A trader turns from chart to chart, or away from all, while positions are opened and closed in sight and out of it. A
 * chart may draw its position some seconds late. Answers what was made by those whose exit was in sight.
 */
function randomDay(random: () => number) {
  const between = (least: number, most: number) => least + random() * (most - least);
  const pick = <T>(list: T[]) => list[Math.floor(random() * list.length)]!;
  const positions: Record<string, Position | undefined> = {};
  const moments: Moment[] = [];
  const results: string[] = [];
  let [at, shown] = [0, SYMBOLS[0]] as [number, string | undefined];
  const see = (symbol: string | undefined) => {
    shown = symbol;
    moments.push({ at, symbol });
    at += between(0, 4);
    moments.push({ at, symbol, position: positions[symbol ?? ""] });
  };
  const fill = (symbol: string) => {
    at = Math.ceil(at / PRICE_SECONDS) * PRICE_SECONDS + 1.5;
    const { quantity, entryPrice } = positions[symbol] ?? { quantity: 0, entryPrice: 0 };
    const price = priceAt(at);
    positions[symbol] = quantity ? undefined : { quantity: pick([-2, -1, 1, 3]), entryPrice: price };
    if (symbol !== shown) return;
    if (quantity) results.push(`${symbol} ${(price - entryPrice) * quantity * POINT_VALUES[symbol]!}`);
    moments.push({ at, symbol, position: positions[symbol] });
  };
  see(shown);
  for (let deed = 0; deed < DEEDS; deed++) {
    // Sooner, the next position could pass for the last one that has turned.
    at += between(13, 18);
    if (shown && random() < 0.5) fill(shown);
    else {
      see(pick([...SYMBOLS, undefined].filter((symbol) => symbol !== shown)));
      at += between(6, 10);
      for (let fills = Math.floor(between(0, 3)); fills > 0; fills--) {
        fill(pick(SYMBOLS.filter((symbol) => symbol !== shown)));
        at += between(6, 10);
      }
    }
  }
  return { moments, results, seconds: at + 20 };
}

/** The clips of a session that ends after so many seconds. */
async function clipsOf(
  shownAt: ShownAt,
  symbolAt: (second: number) => string | undefined,
  seconds: number,
  { titleDelay = 0, scanMs = [60, 140] }: Partial<Pace> = {},
) {
  vi.useFakeTimers({ now: MORNING });
  onTestFinished(() => void vi.useRealTimers());
  const pace: Pace = { fps: 10, takeMs: [2, 8], scanMs, titleDelay };
  const pass = () => vi.advanceTimersByTimeAsync(seconds * 1000);
  const events = await watchChart(shownAt, pace, pass, symbolAt);
  vi.useRealTimers();
  return (await replay([{ events }], MORNING)).clips;
}

test("each trade whose exit was in sight has its own result, whatever the window showed before, and no other has one", async () => {
  for (let seed = 0; seed < DAYS; seed++) {
    const { moments, results, seconds } = randomDay(seededRandom(seed));
    const momentAt = (second: number) => moments.findLast(({ at }) => at <= second);
    const shownAt = (second: number) => {
      const { symbol, position } = momentAt(second) ?? {};
      if (!symbol || !position) return undefined;
      const { quantity, entryPrice } = position;
      return { ...position, pnl: (priceAt(second) - entryPrice) * quantity * POINT_VALUES[symbol]! };
    };
    const titleDelay = TITLE_DELAYS[seed % TITLE_DELAYS.length];
    const clips = await clipsOf(shownAt, (second) => momentAt(second)?.symbol, seconds, { titleDelay });
    const told = tradesAcross(clips).filter(({ pnl }) => pnl !== undefined);
    expect(told.map(({ symbol, pnl }) => `${symbol} ${pnl}`).sort(), `day ${seed}`).toEqual(results.sort());
  }
});

test("no quick trade on another chart is lost beside a position that stays open", async () => {
  const [quick, kept] = SYMBOLS as [string, string];
  const open: Position = { quantity: 2, entryPrice: priceAt(5) };
  for (let seed = 0; seed < DAYS; seed++) {
    const random = seededRandom(seed);
    const moments: Moment[] = [{ at: 0, symbol: kept }];
    const results: number[] = [];
    let at = 5;
    for (let trade = 0; trade < 8; trade++) {
      moments.push({ at, symbol: kept, position: open });
      at += 13 + random() * 5;
      moments.push({ at, symbol: quick });
      at += 0.3 + random() * 4;
      const position = { quantity: random() < 0.5 ? -1 : 3, entryPrice: priceAt(at) };
      moments.push({ at, symbol: quick, position });
      at = (Math.ceil((at + 2 + random() * 5) / PRICE_SECONDS) + 0.75) * PRICE_SECONDS;
      moments.push({ at, symbol: quick });
      results.push((priceAt(at) - position.entryPrice) * position.quantity);
      at += 1.6 + random() * 2;
    }
    moments.push({ at, symbol: kept, position: open });
    const momentAt = (second: number) => moments.findLast((moment) => moment.at <= second)!;
    const shownAt: ShownAt = (second) => {
      const { position } = momentAt(second);
      return position && { ...position, pnl: (priceAt(second) - position.entryPrice) * position.quantity };
    };
    const clips = await clipsOf(shownAt, (second) => momentAt(second).symbol, at + 5);
    const told = clips.filter(({ symbol }) => symbol === quick).map(({ pnl }) => pnl);
    expect(told, `day ${seed}`).toEqual(results);
  }
});

test("a position that is still open has no result, though its chart had not drawn it again when it was last seen", async () => {
  const shownAt: ShownAt = (second) =>
    second < 10 ? { quantity: 2, entryPrice: 6000, pnl: 300 } : undefined;
  const symbolAt = (second: number) => SYMBOLS[second < 10 || (second >= 11 && second < 14) ? 0 : 1];
  const [clip, ...others] = await clipsOf(shownAt, symbolAt, 30);
  expect([clip?.symbol, clip?.pnl, others]).toEqual(["ES1!", undefined, []]);
});

test("a trader who looks from one position to the other has one trade, as the last pictures of a chart may be read under the next one's title", async () => {
  const symbolAt = (second: number) => SYMBOLS[Math.floor(second / 5.3) % 2]!;
  const positions: Record<string, ReturnType<ShownAt>> = {
    "ES1!": { quantity: 2, entryPrice: 6000, pnl: 300 },
    "MNQ1!": { quantity: 5, entryPrice: 21_000, pnl: -40 },
  };
  const clips = await clipsOf((second) => positions[symbolAt(second)], symbolAt, 120);
  expect(clips.map(({ symbol, quantity }) => [symbol, quantity])).toEqual([["ES1!", 2]]);
});

test("a slow computer records a trade that ended a second before the trader turned to another chart", async () => {
  const lost: number[] = [];
  for (let from = 5; from < 8; from += 0.25) {
    const shownAt: ShownAt = (second) =>
      second >= from && second < from + 1.5 ? { quantity: 2, entryPrice: 6000, pnl: 300 } : undefined;
    const symbolAt = (second: number) => SYMBOLS[second < from + 2.5 ? 0 : 1];
    const clips = await clipsOf(shownAt, symbolAt, 25, { scanMs: [600, 900] });
    if (clips.length !== 1) lost.push(from);
  }
  expect(lost).toEqual([]);
});

test.each<[string, Pace["scanMs"]]>([
  ["an idle", [60, 140]],
  ["a slow", [900, 1300]],
])(
  "%s computer tells the result of a trade that ended two seconds before the trader turned to another chart",
  async (_, scanMs) => {
    const results: (number | undefined)[] = [];
    for (let from = 5; from < 8; from += 0.25) {
      const shownAt: ShownAt = (second) =>
        second >= from && second < from + 6 ? { quantity: 2, entryPrice: 6000, pnl: 300 } : undefined;
      const symbolAt = (second: number) => SYMBOLS[second < from + 8 ? 0 : 1];
      const clips = await clipsOf(shownAt, symbolAt, 30, { scanMs });
      results.push(...clips.map(({ pnl }) => pnl));
    }
    expect(results).toEqual(Array(12).fill(300));
  },
);

test("a trade is recorded though the window's title turns from one instrument to another every second", async () => {
  const shownAt: ShownAt = (second) =>
    second >= 40 && second < 60 ? { quantity: 2, entryPrice: 6000, pnl: 300 } : undefined;
  const clips = await clipsOf(shownAt, (second) => SYMBOLS[Math.floor(second) % 2], 80);
  expect(clips.map(({ quantity, pnl }) => [quantity, pnl])).toEqual([[2, 300]]);
});
