/*
 * Checks that days, weeks and months keep their UTC names in zones on both sides of UTC, while
 * hours follow the reader's zone.
 */
import { afterEach, expect, test } from "vitest";
import { bucketLabel, dayToIso, isoToDay, lonePointLabel } from "./serviceCalendar.ts";

const { TZ } = process.env;
afterEach(() => {
  // An assignment of undefined would leave the text "undefined" in the environment, so a variable
  // that was unset is deleted.
  if (TZ === undefined) delete process.env.TZ;
  else process.env.TZ = TZ;
});

test.each(["America/Los_Angeles", "Asia/Tokyo"])(
  "in %s periods bear the names that the service gives them",
  (zone) => {
    process.env.TZ = zone;
    const start = dayToIso("2026-12-01")!;
    expect(start).toBe("2026-12-01T00:00:00.000Z");
    expect(isoToDay(start)).toBe("2026-12-01");
    expect(["day", "week", "month", undefined].map((bucket) => bucketLabel(start, bucket))).toEqual([
      "Dec 1",
      "Dec 1",
      "Dec 26",
      "Dec 1",
    ]);
    // Midnight UTC on 1 December is 9 AM that day in Tokyo, but 4 PM on 30 November in Los
    // Angeles.
    expect(bucketLabel(start, "hour")).toBe(zone === "Asia/Tokyo" ? "9 AM" : "4 PM");
    expect(lonePointLabel(start, "hour")).toBe(zone === "Asia/Tokyo" ? "Dec 1, 9 AM" : "Nov 30, 4 PM");
    expect(lonePointLabel(start, "month")).toBe("Dec 26");
  },
);

test("a text that is no time is shown as it is, and an emptied date field gives no time", () => {
  expect([bucketLabel("soon", "day"), dayToIso("")]).toEqual(["soon", undefined]);
});
