/*
 * Checks the rules behind the merge tray without drawing it: the summary and its reasons, the
 * matching of picked ids with clips, the reordering of parts and the drop position. All of it is
 * plain functions on made-up clips and boxes.
 */
import { expect, test } from "vitest";
import { reorderParts } from "../logic/reorderParts.ts";
import { devClip, devClips } from "../testing/clips.ts";
import { dropIndexFor, trayItems, traySummary } from "./mergeTrayModel.ts";

/**
 * Each argument holds the changes to one development clip, and all of them are picked in the order
 * given.
 */
const summary = (...clips: Parameters<typeof devClip>[1][]) => {
  const records = clips.map((changes, index) => devClip(index, changes));
  return traySummary(
    trayItems(
      records.map(({ id }) => id),
      records,
    ),
  );
};

test("the total counts only lengths that are known", () => {
  const total = summary(
    { durationSeconds: 3600 },
    { durationSeconds: 75.6 },
    { durationSeconds: Number.NaN },
  );
  // 3600 + 75.6 is 3675.6 seconds, shown as 1:01:16. The clip of unknown length is still counted
  // and does not block the merge.
  expect(total).toEqual({ count: "3 clips", totalLabel: "1:01:16", disabledReason: undefined });
});

test.each([
  ["one clip", [{}], "Select at least 2 clips"],
  ["too many clips", Array.from({ length: 13 }, () => ({})), "At most 12 clips"],
  [
    "a clip that renders",
    [{}, { symbol: "CL1!", status: "rendering" as const }],
    "CL1!: Wait for this clip to finish rendering",
  ],
])("%s cannot be merged", (_, clips, reason) => {
  expect(summary(...clips).disabledReason).toBe(reason);
});

test("a picked clip that left the library is skipped", () => {
  expect(trayItems(["gone", devClip(1).id], devClips(2))).toHaveLength(1);
});

test.each([
  [0, 2, "bca"],
  [2, 0, "cab"],
  [1, 1, "abc"],
  [3, 0, "abc"],
  [-1, 0, "abc"],
  [0.5, 1, "abc"],
])("moving from %f to %i", (from, to, order) => {
  // A start that is no index of the three parts, such as 3, -1 or 0.5, leaves the order alone.
  expect(reorderParts(["a", "b", "c"], from, to).join("")).toBe(order);
});

test.each([
  ["in its own place on the second line", 90, 70, 3],
  ["into its neighbour's place", 120, 20, 1],
  ["past the end of the short second line", 315, 70, 4],
  ["far above the first line", 999, -200, 2],
])("an item is dropped %s", (_, x, y, index) => {
  // Three boxes on the first line and two on the second, with line centres at 20 and 70.
  const items = [0, 1, 2, 3, 4].map((at) => ({
    x: (at % 3) * 110,
    y: at < 3 ? 0 : 50,
    width: 100,
    height: 40,
  }));
  expect(dropIndexFor({ x, y }, items)).toBe(index);
});
