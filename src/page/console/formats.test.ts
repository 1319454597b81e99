/*
 * Pins the exact texts of the formatters, mostly in tables whose rows each run as a test of their
 * own. The formatters use the runtime's default locale, so the expected texts need one that writes
 * numbers and dates as US English does.
 */
import { expect, test } from "vitest";
import {
  formatBytes,
  formatCents,
  formatCount,
  formatDateTime,
  formatRelative,
  humanLabel,
  prettyJson,
} from "./formats.ts";

/**
 * Passed to `formatRelative` as the present, so that the results don't depend on when the tests
 * run.
 */
const NOW = Date.parse("2026-03-04T12:00:00Z");
const DAY = 86_400;
const iso = (secondsFromNow: number) => new Date(NOW + secondsFromNow * 1000).toISOString();

test.each([
  [123456, " usd ", "$1,234.56"],
  [123456, "EURO", "1,234.56"],
  [123400, null, "1,234.00"],
  [123456, "U$D", "1,234.56 U$D"],
  [undefined, "USD", "not recorded"],
])("%s cents in %s read %s", (cents, currency, text) => expect(formatCents(cents, currency)).toBe(text));

// The unit is chosen before rounding: 999,960 bytes are 999.96 KB, which rounds to "1,000 KB" and
// not to 1 MB.
test.each([
  [999, "999 B"],
  [1000, "1 KB"],
  [1536, "1.5 KB"],
  [999_960, "1,000 KB"],
  [123_456_789, "123 MB"],
  [1e18, "1,000 PB"],
  [Number.NaN, "not recorded"],
])("%s bytes read %s", (bytes, text) => expect(formatBytes(bytes)).toBe(text));

// Halves round upwards: -1.5 minutes become -1, but 1.5 become 2.
test.each([
  [0, "now"],
  [-30, "30 seconds ago"],
  [-90, "1 minute ago"],
  [90, "in 2 minutes"],
  [-DAY, "yesterday"],
  [-45 * DAY, "last month"],
  [-800 * DAY, "2 years ago"],
])("%s seconds from now read %s", (seconds, text) => expect(formatRelative(iso(seconds), NOW)).toBe(text));

test.each([
  ["gross_cents", "Gross"],
  ["by_app_version", "By app version"],
  ["_cents", "_cents"],
  [undefined, "not recorded"],
])("the key %s reads %s", (key, text) => expect(humanLabel(key)).toBe(text));

test("a value that is missing or cannot be read is named so", () => {
  // An object that holds itself makes `JSON.stringify` throw.
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  expect([formatCount(null), formatDateTime("soon"), formatRelative("")]).toEqual(
    Array(3).fill("not recorded"),
  );
  expect(prettyJson(circle)).toBe("This record could not be displayed.");
});
