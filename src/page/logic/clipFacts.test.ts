import { expect, test } from "vitest";
import { NO_SYMBOL } from "#model/trade.ts";
import { clipName } from "#model/trades.ts";
import { devClip } from "../testing/clips.ts";
import { clipsSummaryLine, findClips, formatKeptDuration } from "./clipFacts.ts";
import { clipLine } from "./clipLine.ts";

const parts = ["AAPL", "TSLA", "AAPL"].map((symbol, index) => ({ symbol, clipId: `${index}` }));
const merged = devClip(0, { symbol: "AAPL", merge: { parts } as never });

test("a merged clip is named after its distinct symbols, and has no one trade's side", () => {
  expect(clipName(merged)).toBe("AAPL + TSLA");
  expect(clipLine(merged)).toMatch(/^AAPL \+ TSLA · Merged · 3 clips · \d/);
});

test.each(["", NO_SYMBOL])("a clip whose ticker was not read (%j) has a name all the same", (symbol) => {
  expect(clipName(devClip(0, { symbol }))).toBe("Unknown ticker");
});

test.each([
  ["  ", 2],
  [" aapl", 1],
  ["tsla", 1],
  ["AAPL + TSLA", 1],
  ["es1", 1],
])("the search %j finds %i clips", (search, found) => {
  expect(findClips([merged, devClip(1, { symbol: "ES1!" })], search)).toHaveLength(found);
});

test.each([
  [3900, "1h05m"],
  [720, "12m"],
  [30, "1m"],
  [29, "0m"],
  [3599, "1h00m"],
  [-50, "0m"],
])("%i seconds are %s kept", (seconds, text) => {
  expect(formatKeptDuration(seconds)).toBe(text);
});

test("the library is summed up in one line", () => {
  const clips = [devClip(0, { durationSeconds: 720 }), devClip(1, { status: "raw", durationSeconds: 0 })];
  expect(clipsSummaryLine(clips)).toBe("2 clips · 1 ready · 1 awaiting export · 12m kept");
  expect(clipsSummaryLine(clips.slice(0, 1))).toBe("1 clip · 1 ready · 0 awaiting export · 12m kept");
});
