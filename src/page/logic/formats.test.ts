import { afterEach, expect, test, vi } from "vitest";
import { formatPnl, localTime } from "./formats.ts";

afterEach(() => {
  vi.unstubAllEnvs();
});

test.each([
  [12.5, "GBP", "+£12.50"],
  [-12, "EUR", "−€12.00"],
  [1, "TICKS", "+1 tick"],
  [-2.5, "POINTS", "−2.5 points"],
  [12.3456, "PERCENT", "+12.35%"],
  [0, undefined, "+$0.00"],
  [undefined, "USD", "P&L pending"],
] as const)("a result of %s %s reads %s", (pnl, unit, text) => {
  expect(formatPnl(pnl, unit)).toBe(text);
});

test("a time is written in the zone where the computer is now", () => {
  vi.stubEnv("TZ", "UTC");
  const write = localTime({ dateStyle: "short", timeStyle: "short", hourCycle: "h23" });
  const evening = new Date("2026-03-02T20:30:00Z");
  const inLondon = write(evening);
  vi.stubEnv("TZ", "Asia/Tokyo");
  expect([inLondon, write(evening)]).toEqual(["3/2/26, 20:30", "3/3/26, 05:30"]);
  expect(write(new Date("+275760-09-13T00:00:00Z")), "beyond the last day there").toBe("");
});

test("a date that is written from right to left keeps together among other words", () => {
  class Arabic extends Intl.DateTimeFormat {
    constructor(_: unknown, options: Intl.DateTimeFormatOptions) {
      super("ar", options);
    }
  }
  vi.stubGlobal("Intl", { DateTimeFormat: Arabic });
  expect(localTime({ dateStyle: "medium" })(0)).toMatch(/^\u2068.+\u2069$/);
});
