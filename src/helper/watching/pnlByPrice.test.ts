import { expect, test } from "vitest";
import { readChart } from "../reader/readChart.ts";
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
