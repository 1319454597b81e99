import type { JsonObject } from "#contract/helperProtocol.ts";
import { SteadyClock } from "#contract/steadyClock.ts";
import { Feed } from "../../feed.ts";
import type { Picture } from "../../picture.ts";
import type { Scan, ScanRequest } from "../../reader/readChart.ts";
import { randomFrom } from "../../reader/testing/generatedChart.ts";
import { ChartWatcher } from "../chartWatcher.ts";

/** Pictures a second, and how many milliseconds it takes to get and to read one: the least and the most. */
export interface Pace {
  fps: number;
  takeMs: [number, number];
  scanMs: [number, number];
  /** From which second until which one the computer sleeps, if it does. */
  asleep?: [number, number];
  /** How many seconds after its chart the window's title changes; below zero, it comes first. */
  titleDelay?: number;
}

interface ShownPosition {
  /** Signed. */
  quantity: number;
  entryPrice: number;
  pnl: number;
  /** The last price, where the chart tags it. */
  price?: number;
  /** At this price stands an order, which it tags, too. */
  order?: number;
  /** Something lies over the numbers of its row. */
  isCovered?: boolean;
}

interface Told {
  /** In seconds. */
  at: number;
  event: { event: string; result: JsonObject };
}

const SCAN_INTERVAL_MS = 750;
const SCREEN = { width: 1920, height: 1080 };
/** The tag of the last price has the colour of the last candle, which began here. */
const CANDLE_OPEN = 1012;
const [RISING, FALLING, ORDER, CROSSHAIR] = [0x9aa626, 0x5053ef, 0x0098ff, 0x5e524c];

/** All that the watcher tells of a window while time passes. While that is minimised, it shows no symbol's chart. */
export async function watchChart(
  shownAt: (second: number) => ShownPosition | undefined,
  { fps, takeMs, scanMs, asleep: [asleepFrom, asleepUntil] = [0, 0], titleDelay = 0 }: Pace,
  pass: () => Promise<unknown>,
  symbolAt: (second: number) => string | undefined = () => "NQ1!",
): Promise<Told[]> {
  const { next } = randomFrom(fps);
  const startedAt = Date.now();
  const { now } = new SteadyClock(() => performance.now());
  const secondsNow = () => (now() - startedAt) / 1000;
  const wait = ([least, most]: [number, number]) => {
    const second = secondsNow();
    const rest = second >= asleepFrom && second < asleepUntil ? (asleepUntil - second) * 1000 : 0;
    return new Promise((done) => setTimeout(done, rest + least + next() * (most - least)));
  };
  const pictures = new Map<Picture, ShownPosition | undefined>();
  let title: string | undefined;
  const source = {
    // A minimised window keeps its title.
    name() {
      title = symbolAt(Math.max(0, secondsNow() - titleDelay)) ?? title;
      return title ?? "";
    },
    async take() {
      // As many bytes as a full screen has, but none of them is looked at.
      const picture = { ...SCREEN, pixels: { length: SCREEN.width * SCREEN.height * 4 } as Uint8Array };
      const isMinimised = !symbolAt(secondsNow());
      pictures.set(picture, shownAt(secondsNow()));
      await wait(takeMs);
      if (isMinimised) throw new Error("The window is minimised.");
      return picture;
    },
  };
  const reader = {
    async scan({ picture, title, held }: ScanRequest) {
      await wait(scanMs);
      return scanOf(title!, pictures.get(picture), held);
    },
    stop() {},
  };

  const told: Told[] = [];
  const connection = {
    event: (event: string, result: object) =>
      void told.push({ at: secondsNow(), event: { event, result: { ...result } } }),
  };
  const feed = new Feed(source, { frame() {}, stall() {} }, now);
  const session = { feed, source, recorder: { flatSince: undefined, mayOpenWith() {} } };
  feed.run(fps);
  const watcher = new ChartWatcher(session, "window:7", SCAN_INTERVAL_MS, connection, reader);
  await pass();
  watcher.stop();
  feed.rest();
  return told;
}

function scanOf(symbol: string, shown: ShownPosition | undefined, held: ScanRequest["held"]): Scan {
  const elsewhere = held && held.symbol !== symbol ? symbol : undefined;
  const chart = { symbol, elsewhere, sightings: [] };
  const seen = { priceAxisReadable: true, positionLinePresent: shown !== undefined };
  if (!shown) return { ...chart, observation: { ...seen, detected: false }, isGone: !!held && !elsewhere };
  const { quantity: position, entryPrice, pnl, price, order, isCovered } = shown;
  const tagAt = (at: number, ground: number) => ({ price: at, y: at, ground });
  // A crosshair on the row tags its own price, over that of the entry.
  const tags = [isCovered ? tagAt(entryPrice + 0.5, CROSSHAIR) : tagAt(entryPrice, RISING)];
  if (price !== undefined) tags.push(tagAt(price, price < CANDLE_OPEN ? FALLING : RISING));
  if (order !== undefined) tags.push(tagAt(order, ORDER));
  if (isCovered) return { ...chart, observation: { ...seen, detected: false }, isGone: false, tags };
  const observation = { ...seen, detected: true, position, pnl, currency: "USD", entryPrice } as const;
  const line = { y: entryPrice, colour: 0, ground: 0, isSolid: true, left: 0, length: 0 };
  return {
    ...chart,
    observation: { ...observation, entryPriceTolerance: 0.5 },
    anchor: { symbol, line, left: 0, x: 0, textHeight: 10, entryPrice, tolerance: 0.5 },
    isGone: false,
    tags,
  };
}
