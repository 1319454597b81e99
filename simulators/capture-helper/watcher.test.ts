import { expect, test } from "vitest";
import { Market } from "./market.ts";
import { ScenarioRun, type ScenarioStep } from "./scenario.ts";
import { ScriptedWatcher } from "./watcher.ts";

test("the watcher reports each change of size once, and a flat only when the line has really gone", () => {
  const steps: ScenarioStep[] = [
    { at: 2, do: "trade", quantity: 2, price: 100 },
    { at: 5, do: "trade", quantity: 4, price: 110 },
    { at: 8, do: "hide-position" },
    { at: 14, do: "show-position" },
    { at: 16, do: "trade", quantity: -1, price: 120 },
    { at: 20, do: "trade", quantity: 0 },
  ];
  const market = new Market({
    ...new ScenarioRun(undefined).scenario,
    steps,
    repeatSeconds: 0,
    legibility: 0.5,
  });
  const watcher = new ScriptedWatcher(market, "window:1", 500);
  const readings: unknown[] = [];
  for (let seconds = 0; seconds < 30; seconds += 0.5) {
    market.advance(seconds);
    const { position } = watcher.scan(seconds * 1000, seconds, seconds === 10 ? 5000 : undefined);
    if (position) readings.push([position.position, position.price]);
  }
  expect(readings).toEqual([
    [2, 100],
    [4, 105],
    [5000, 105],
    [4, 105],
    [-1, 120],
    [0, undefined],
  ]);
});
