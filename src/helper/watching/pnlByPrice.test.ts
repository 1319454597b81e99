import { expect, test } from "vitest";
import { readChart, type Scan } from "../reader/readChart.ts";
import { generateChart } from "../reader/testing/generatedChart.ts";
import { recognize } from "../reader/text/recognize.ts";
import { TextReader } from "../reader/text/textReader.ts";
import type { Held } from "./held.ts";
import { PnlByPrice } from "./pnlByPrice.ts";

const reader = new TextReader(recognize);

test.each([1, 28])("under a crosshair a position's P&L follows the last price (%i)", async (seed) => {
  const pnlByPrice = new PnlByPrice();
  let held: Held | undefined;
  const look = async (moment: object) => {
    const { picture, truth } = await generateChart(seed, moment);
    const scan = readChart({ picture, title: truth.symbol, held: held?.anchor }, reader);
    return { scan, pnl: truth.position!.pnl };
  };
  for (let tick = 0; tick < 4; tick++) {
    const { scan } = await look({ tick });
    held = { size: scan.observation.position!, anchor: scan.anchor!, seen: scan.observation };
    pnlByPrice.learn(scan, held);
  }
  const { scan, pnl } = await look({ tick: 5, crosshair: 0.1 });
  expect(scan.observation.pnl).toBeUndefined();
  // The chart rounds its prices more than its amounts.
  expect(pnlByPrice.uncover(scan, held!).observation.pnl! / pnl).toBeCloseTo(1, 2);
});

const [GREEN, RED, ORANGE, GREY] = [0x9aa626, 0x4536f2, 0x0098ff, 0x6b605d];
const tagOf = (price: number, ground: number) => ({ price, y: -price, ground });
const line = { y: 0, colour: RED, ground: 0, isSolid: true, left: 0, length: 0 };
const anchor = { line, left: 0, x: 0, textHeight: 10, entryPrice: 6002, tolerance: 0.2 };

test.each([
  ["its P&L follows the last price", [tagOf(6012, GREEN), tagOf(6005, GREEN)], 300],
  ["it has none where only its take-profit shows", [tagOf(6012, GREEN)], undefined],
  ["it has none where the crosshair's tag hides the last price's", [tagOf(6005, GREY)], undefined],
])("under a stop-loss at a position's entry price, %s", (_, lastPrice, pnl) => {
  const pnlByPrice = new PnlByPrice();
  const scanOf = (tags: Scan["tags"], seen: object): Scan => ({
    observation: { detected: true, position: 2, currency: "USD", ...seen },
    tags: [tagOf(6002, RED), ...tags!],
    isGone: false,
    sightings: [],
  });
  // The take-profit was set later, and the pointer rested beside the last price for a while.
  for (const [price, isHidden] of [
    [6002.5, false],
    [6003.25, false],
    [6004, false],
    [6006, true],
    [6007, true],
  ] as const) {
    const takeProfit = price > 6003 ? [tagOf(6012, GREEN)] : [];
    const tags = [tagOf(5990, ORANGE), isHidden ? tagOf(6009, GREY) : tagOf(price, GREEN)];
    const scan = scanOf([...tags, ...takeProfit], { pnl: (price - 6002) * 100 });
    pnlByPrice.learn(scan, { size: 2, anchor, seen: scan.observation });
  }
  const observation = { detected: false, position: undefined, positionLinePresent: true };
  const covered = scanOf([tagOf(6002, ORANGE), ...lastPrice], observation);
  const held = { size: 2, anchor, seen: { detected: true, currency: "USD" } } as Held;
  expect(pnlByPrice.uncover(covered, held).observation.pnl).toBe(pnl);
});
