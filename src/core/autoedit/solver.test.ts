/*
 * Runs hand-made plans through solveWithCuts and checks which seconds survive, how fast they play
 * and what was cut. The cases go from mere speeding up, through cutting quiet chart and scenes too
 * short to follow, to narrowing an event when nothing else helps.
 */
import { expect, test } from "vitest";
import { type PlanRun, runSpeed, solveWithCuts, type Tier } from "./solver.ts";

const run = (from: number, to: number, tier: Tier, kind: PlanRun["kind"] = "context"): PlanRun => ({
  from,
  to,
  tier,
  kind,
  slow: false,
});

/** Solves for a length that leaves exactly this many seconds to fill. */
function solve(runs: PlanRun[], budget: number, events: number[] = []) {
  const seconds = runs.at(-1)!.to + 1;
  const signal = { event: new Uint8Array(seconds), interest: new Float64Array(seconds) };
  for (const cell of events) signal.event[cell] = 1;
  // The quarter second cancels the margin that solveWithCuts takes off the target; 16 is the top
  // speed.
  const outcome = solveWithCuts(runs, seconds, budget + 0.25, 16, signal, 0);
  return {
    ...outcome,
    kept: outcome.runs.map((each) => [each.from, each.to, runSpeed(each, seconds, outcome.solved)]),
  };
}

test("the dullest chart is sped up just enough", () => {
  const { kept, cuts } = solve([run(0, 9, "cool"), run(10, 12, "hot"), run(13, 32, "cool")], 7);
  // The hot run takes 3 of the 7 seconds, so 30 cool ones must fit into 4: 30 / 4 = 7.5.
  expect(kept).toEqual([
    [0, 9, 7.5],
    [10, 12, 1],
    [13, 32, 7.5],
  ]);
  expect(cuts).toEqual([]);
});

test("quiet chart goes although all would fit, unless there is nothing else", () => {
  const quiet = run(0, 19, "quiet");
  expect(solve([quiet, run(20, 29, "hot")], 60)).toMatchObject({
    kept: [[20, 29, 1]],
    cuts: [{ atSeconds: 0, sourceSeconds: 20 }],
  });
  expect(solve([quiet], 60).kept).toEqual([[0, 19, 16]]);
});

test("what would only flash by is cut, and the rest gets its time", () => {
  const scenes = Array.from({ length: 40 }, (_, i) =>
    run(10 + i * 20, 10 + i * 20 + (i % 4 ? 5 : 15), "hot"),
  );
  const { kept } = solve([run(0, 2, "event", "entry"), ...scenes], 20, [1]);
  expect(kept.length).toBeGreaterThan(8);
  // A six-second scene lasts a full second only up to speed 6, so some must go before the others
  // can slow down.
  const lengths = kept.map(([from, to, speed]) => (to! - from! + 1) / speed!);
  expect(Math.min(...lengths)).toBeGreaterThanOrEqual(1);
  expect(lengths.reduce((sum, seconds) => sum + seconds)).toBeGreaterThan(18);
  // Both scenes last 2 / 4 = 0.5 seconds, yet the last one left is never cut as a flash.
  expect(solve([run(0, 1, "cool"), run(10, 11, "cool")], 20).kept).toHaveLength(1);
});

test("as a last resort an event keeps its middle", () => {
  const { kept, cuts, squeezed } = solve([run(0, 20, "event", "entry")], 1, [2, 3, 4]);
  // Even at 16 the 21 seconds take 1.31. The event's middle is second 3, so 3 and 4 stay, and two
  // source seconds may play no faster than 2 / 0.4 = 5.
  expect(kept).toEqual([[3, 4, 5]]);
  expect(cuts).toEqual([
    { atSeconds: 0, sourceSeconds: 3 },
    { atSeconds: 5, sourceSeconds: 16 },
  ]);
  expect(squeezed).toBe(true);
});
