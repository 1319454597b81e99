import { expect, test } from "vitest";
import type { ProtectiveLevel } from "#model/clip.ts";
import { LevelChangeReporter } from "./levelChanges.ts";
import { LevelStabiliser } from "./levelStabiliser.ts";

const usd = (value: number): ProtectiveLevel => ({ value, unit: "USD" });

test.each([
  ["a first level shows at once", [100], [100]],
  ["a move needs three scans", [100, 150, 150, 150], [100, 100, 100, 150]],
  ["a missed scan starts the move again", [100, 150, null, 150, 150, 150], [100, 100, 100, 100, 100, 150]],
  ["a third value starts it again", [100, 150, 150, 170, 170, 170], [100, 100, 100, 100, 100, 170]],
  ["a removal needs three scans", [100, null, null, null], [100, 100, 100, undefined]],
  ["a rounding is no move", [100, 100.004], [100, 100.004]],
])("%s", (_, seen, shown) => {
  const levels = new LevelStabiliser();
  const values = seen.map(
    (value) => levels.observe({ takeProfit: value === null ? undefined : usd(value) }).takeProfit?.value,
  );
  expect(values).toEqual(shown);
});

test("level moves are reported once they have stood, at most every two seconds", () => {
  const reporter = new LevelChangeReporter({ takeProfit: usd(100) }, 0);
  const seen: [number, number | undefined, number | undefined][] = [
    [1000, 150, undefined],
    [2500, 150, undefined],
    [3000, 200, undefined],
    [4600, 200, undefined],
    [5000, 200, -50],
    [5500, 300, -50],
    [6000, 200, -50],
    [7000, undefined, -50],
  ];
  const reports = seen.flatMap(([atMs, takeProfit, stopLoss]) =>
    reporter.observe(
      {
        takeProfit: takeProfit ? usd(takeProfit) : undefined,
        stopLoss: stopLoss ? usd(stopLoss) : undefined,
      },
      atMs,
    ),
  );
  expect(reports).toEqual([
    { level: "take_profit", kind: "take_profit_moved", from: usd(100), to: usd(150), atMs: 2500 },
    { level: "take_profit", kind: "take_profit_moved", from: usd(150), to: usd(200), atMs: 4600 },
    { level: "stop_loss", kind: "stop_loss_set", to: usd(-50), atMs: 5000 },
    { level: "take_profit", kind: "take_profit_cleared", from: usd(200), atMs: 7000 },
  ]);
});
