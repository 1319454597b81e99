import { expect, onTestFinished, test, vi } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { type Pace, watchChart } from "#helper/watching/testing/watchedChart.ts";
import { replay } from "../testing/tradingDay.ts";

const DAYS = Number(process.env.VELMORA_SEEDS ?? 4);
const MORNING = Date.UTC(2026, 0, 5, 14, 30);
const IDLE: Pace = { fps: 30, takeMs: [2, 8], scanMs: [60, 140] };
const STEP_SECONDS = 0.2;
const TICK = 0.25;
const POINT_VALUE = 4;

/** The price goes there in so many seconds, while this is held. */
interface Stretch {
  to: number;
  seconds: number;
  held?: { quantity: number; entryPrice: number; order?: number };
  isCovered?: boolean;
}

/** What the journal says that these stretches made; undefined where a trade has no result. */
async function toldOf(stretches: Stretch[], random: () => number, pace: Partial<Pace> = {}) {
  const moments: (Omit<Stretch, "to" | "seconds"> & { at: number; price: number })[] = [];
  let [at, price] = [3 + random(), 1000];
  for (const { to, seconds, ...shown } of stretches) {
    const steps = Math.max(1, Math.round(seconds / STEP_SECONDS));
    for (let step = 1; step <= steps; step++) {
      const noise = step < steps ? Math.round((random() - 0.5) * 4) * TICK : 0;
      const between = price + ((to - price) * step) / steps;
      moments.push({ ...shown, at, price: Math.round(between / TICK) * TICK + noise });
      at += seconds / steps;
    }
    price = to;
  }
  const shownAt = (second: number) => {
    const moment = moments.findLast((each) => each.at <= second);
    if (!moment?.held || second >= at) return undefined;
    const { held, price, isCovered } = moment;
    return { ...held, price, isCovered, pnl: (price - held.entryPrice) * held.quantity * POINT_VALUE };
  };
  vi.useFakeTimers({ now: MORNING });
  onTestFinished(() => void vi.useRealTimers());
  const passed = () => vi.advanceTimersByTimeAsync((at + 20) * 1000);
  const events = await watchChart(shownAt, { ...IDLE, ...pace }, passed);
  vi.useRealTimers();
  const { clips } = await replay([{ events }], MORNING);
  return clips.reduce<number | undefined>((sum, { pnl }) => sum && pnl && sum + pnl, 1e-9);
}

type Day = (random: () => number, seconds: number) => [Stretch[], made: number | undefined, Partial<Pace>?];

const one = { quantity: 1, entryPrice: 1000 };
const reopened =
  (isMore: boolean): Day =>
  (random, seconds) => {
    const quantity = 1 + Math.floor(random() * 3);
    const next = isMore ? quantity + 1 : 1 + Math.floor(random() * quantity);
    const exit = 1000 + (random() < 0.5 ? -1 : 1) * (5 + Math.round(random() * 10));
    const first = { quantity, entryPrice: 1000 };
    const second = { quantity: next, entryPrice: exit };
    return [
      [
        { to: exit, seconds: 5, held: first },
        { to: exit, seconds: 1, held: first },
        { to: exit, seconds },
        { to: exit + 10, seconds: 6, held: second },
        { to: exit + 10, seconds: 2, held: second },
      ],
      ((exit - 1000) * quantity + 10 * next) * POINT_VALUE,
    ];
  };

test.each<[string, number[], Day, least?: number]>([
  [
    "its P&L falls by more than half while its line is missing",
    [0.3, 1],
    (_, seconds) => [
      [
        { to: 1025, seconds: 5, held: one },
        { to: 1011.25, seconds },
        { to: 1050, seconds: 8, held: one },
        { to: 1050, seconds: 2, held: one },
      ],
      200,
    ],
  ],
  [
    "it is added to while its line is missing",
    [0.15, 0.3, 1],
    (_, seconds) => {
      const added = { quantity: 2, entryPrice: 1005 };
      return [
        [
          { to: 1010, seconds: 5, held: one },
          { to: 1010, seconds },
          { to: 1030, seconds: 8, held: added },
          { to: 1030, seconds: 2, held: added },
        ],
        200,
      ];
    },
  ],
  ["it is reopened with no more contracts", [0.15, 0.3, 1], reopened(false)],
  // What goes on between two looks may always be an add.
  ["it is reopened with more contracts", [0.15, 0.3, 1], reopened(true), 0.75],
  [
    "an order closes it after its row was covered for a while",
    [4, 10, 30],
    (random, seconds) => {
      const exit = 1003 + Math.round(random() * 20);
      const held = { quantity: random() < 0.5 ? -2 : 2, entryPrice: 1000, order: exit };
      return [
        [
          { to: 1010, seconds: 6, held },
          { to: exit, seconds, held, isCovered: true },
          { to: exit, seconds: 1, held, isCovered: true },
        ],
        (exit - 1000) * held.quantity * POINT_VALUE,
      ];
    },
  ],
  [
    "its row is covered right after an add, until it is closed",
    [4, 10],
    (_, seconds) => {
      const added = { quantity: 2, entryPrice: 1005 };
      return [
        [
          { to: 1010, seconds: 6, held: one },
          { to: 1012, seconds: 1.5, held: added },
          { to: 1030, seconds, held: added, isCovered: true },
          { to: 1030, seconds: 1, held: added, isCovered: true },
        ],
        200,
      ];
    },
  ],
  [
    "it is closed while the computer sleeps",
    [30, 90],
    (random, seconds) => {
      const held = { quantity: 2, entryPrice: 1000 };
      const from = 10 + random();
      return [
        [
          { to: 1100, seconds: 9, held },
          { to: 800, seconds: seconds / 2, held },
        ],
        undefined,
        { asleep: [from, from + seconds] },
      ];
    },
  ],
  [
    "it is closed while the computer sleeps, and turned right after",
    [30, 90],
    (random, seconds) => {
      const from = 10 + random();
      return [
        [
          { to: 1100, seconds: 9, held: { quantity: 2, entryPrice: 1000 } },
          { to: 800, seconds: seconds / 2, held: { quantity: 2, entryPrice: 1000 } },
          { to: 900, seconds: seconds / 2 + 6 },
          { to: 890, seconds: 6, held: { quantity: -1, entryPrice: 900 } },
        ],
        undefined,
        { asleep: [from, from + seconds] },
      ];
    },
  ],
])(
  "a position has the result that the broker has booked, or none, where %s",
  async (_, lengths, day, least = 1) => {
    for (const seconds of lengths) {
      let right = 0;
      for (let seed = 0; seed < DAYS; seed++) {
        const random = seededRandom(seed);
        const [stretches, made, pace] = day(random, seconds);
        const told = await toldOf(stretches, random, pace);
        if (told === made || Math.abs((told ?? Number.NaN) - (made ?? Number.NaN)) < 0.01) right++;
      }
      expect(right / DAYS, `${seconds} s`).toBeGreaterThanOrEqual(least);
    }
  },
);
