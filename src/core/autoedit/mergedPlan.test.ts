import { expect, test } from "vitest";
import type { AutoEditOptions } from "#contract/desktopApi.ts";
import type { MergePart } from "#model/clip.ts";
import { combinePartPlans, partAutoEditInput, splitAutoEditBudget } from "./mergedPlan.ts";
import { planAutoEdit } from "./planner.ts";

test.each([
  [60, [120, 60, 20], [36, 18, 6]],
  [30, [300, 10, 5], [20, 5, 5]],
  [20, [100, 0], [15, 5]],
  [10, [7.3, 7.3, 7.4], [3, 3, 4]],
  [10, Array(12).fill(30), [...Array(10).fill(1), 0, 0]],
  [25.5, [1], [26]],
])("%s s over parts of %j s", (target, lengths, budgets) => {
  expect(
    splitAutoEditBudget(
      lengths.map((durationSeconds) => ({ durationSeconds })),
      target,
    ),
  ).toEqual(budgets);
});

test("each trade of a merged clip is planned by itself and laid back where it plays", () => {
  const part = (offsetSeconds: number): MergePart => ({
    clipId: `from-${offsetSeconds}`,
    offsetSeconds,
    durationSeconds: 60,
    timeline: [{ startedAt: 1000, endedAt: 1060, durationSeconds: 60 }],
    symbol: "ES1!",
    side: "long",
    quantity: 1,
    openedAt: "2026-01-02T10:00:00.000Z",
    closedAt: "2026-01-02T10:01:00.000Z",
  });
  const at = (type: "entry" | "exit", offsetSeconds: number) => ({ id: "", label: "", type, offsetSeconds });
  const clip = {
    durationSeconds: 119.9,
    markers: [at("entry", 10), at("exit", 50), at("entry", 70), at("exit", 119.5)],
  };
  const options: AutoEditOptions = {
    targetSeconds: 10,
    slowNearLevels: true,
    keepEventsRealTime: true,
    maxSpeed: 16,
  };
  const results = [part(0), part(60)].map((each) => ({
    part: each,
    planned: planAutoEdit(partAutoEditInput(clip, each, options)),
    dataSource: each.clipId,
  }));
  const { plan, summary, dataSource } = combinePartPlans(clip, results);
  expect(plan.segments.map(({ start }) => start)).toEqual([9, 12, 48, 69, 72, 118]);
  expect(plan.segments.at(-1)!.end).toBe(119.9);
  expect(summary).toBe("Auto Edit · 2 clips · 2:00 → 0:19 · 6 segments");
  expect(dataSource).toBe("from-0 · from-60");
  const stops = [70, 90].map((atSeconds) => ({
    atSeconds,
    stopLoss: { value: -atSeconds, unit: "USD" as const },
  }));
  const read = { pnlTimeline: [{ atSeconds: 70, pnl: 0, unit: "USD" as const }], levelTimeline: stops };
  const { levelsAt } = partAutoEditInput({ ...clip, ...read }, part(60), options);
  expect([29, 30].map((second) => levelsAt!(second).stopLoss)).toEqual([-70, -90]);
});
