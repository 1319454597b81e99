import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { replay, tradingDay } from "../testing/tradingDay.ts";

const MORNING = Date.UTC(2026, 0, 5, 14, 30);
const MEGABYTE = 1e6;

setFlagsFromString("--expose_gc");
const collectGarbage: () => void = runInNewContext("gc");
const heapMegabytes = () => {
  collectGarbage();
  return process.memoryUsage().heapUsed / MEGABYTE;
};

test("a day of 500 trades loses none, doubles none and leaves no memory behind", {
  timeout: 180_000,
}, async () => {
  const day = tradingDay(MORNING);
  await replay(day.slice(0, 20), MORNING);
  const before = heapMegabytes();
  const { controller, clips } = await replay(day, MORNING);

  expect(
    clips.map(({ closedAt, side, quantity, segments }) => [closedAt, side, quantity, segments.length > 0]),
  ).toEqual(
    day.map(({ closedAtMs, side, quantity }) => [new Date(closedAtMs).toISOString(), side, quantity, true]),
  );
  clips.length = 0;
  // The clips alone take four, and what other tests have left in this process up to two.
  expect(heapMegabytes() - before).toBeLessThan(3);
  expect(controller.getStatus().phase).toBe("idle");
});
