import { describe, expect, test } from "vitest";
import { timestamp } from "./fieldChecks.ts";
import { readCandidates, readChartPosition, readChartWatcherStatus, readObservation } from "./readings.ts";

test.each([
  ["seconds", 1.7e9, 1.7e12],
  ["milliseconds", 1.7e12, 1.7e12],
  ["digits", " 1700000000 ", 1.7e12],
  ["the last second", 1e11 - 1, 1e14 - 1000],
  ["the first millisecond", 1e11, 1e11],
  ["a date", "2026-01-05T14:30:00Z", Date.UTC(2026, 0, 5, 14, 30)],
  ["a number beyond every date", 1e16, undefined],
  ["blanks", "  ", undefined],
  ["words", "soon", undefined],
  ["true", true, undefined],
  ["no number", Number.NaN, undefined],
])("a time given as %s", (_, value, expected) => {
  expect(timestamp(value)).toBe(expected);
});

describe("a position", () => {
  const reading = { symbol: " mnq1! ", position: -0, occurredAt: 1.7e9 };

  test("is read field by field, and what is wrong is left out", () => {
    const level = { value: 120, unit: " usd ", text: " +$120 " };
    const read = readChartPosition({
      ...reading,
      symbol: `  ${"a".repeat(30)} `,
      price: "101",
      confidence: 1.2,
      currency: "eur",
      takeProfit: level,
      stopLoss: { ...level, unit: "LOTS" },
    });
    expect(read).toEqual({
      symbol: "A".repeat(24),
      position: 0,
      occurredAt: 1.7e12,
      currency: "EUR",
      takeProfit: { value: 120, unit: "USD", text: "+$120" },
    });
    expect(Object.is(read?.position, 0)).toBe(true);
  });

  test.each([
    ["no symbol", { ...reading, symbol: " " }],
    ["a size in words", { ...reading, position: "2" }],
    ["no time", { ...reading, occurredAt: null }],
    ["a list", [reading]],
    ["nothing", null],
  ])("is refused with %s", (_, payload) => {
    expect(readChartPosition(payload)).toBeUndefined();
  });
});

test("a watcher's state is refused without a phase that we know", () => {
  expect(readChartWatcherStatus({ phase: "position-open", scansCompleted: -1 })).toEqual({
    phase: "trade-open",
  });
  expect(readChartWatcherStatus({ phase: "dreaming" })).toBeUndefined();
});

test("recognised texts keep the first 80 and a place for each", () => {
  const texts = Array.from({ length: 100 }, (_, index) => ({ text: index === 0 ? "" : `${index}`, x: 0.5 }));
  const candidates = readCandidates([{ text: 7 }, "text", ...texts]);
  expect(candidates).toHaveLength(80);
  expect(candidates?.[0]).toEqual({ text: "", confidence: 0, x: 0.5, y: 0, width: 0, height: 0 });
  expect(readObservation({ evidence: ["", " a ", 3], candidates: [] })).toEqual({ evidence: ["a"] });
});
