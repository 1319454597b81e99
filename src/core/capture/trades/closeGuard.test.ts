import { expect, test } from "vitest";
import { TradeCloseGuard } from "./closeGuard.ts";

function openGuard(size = 2, holdSeconds = 12) {
  const misreads: string[] = [];
  const guard = new TradeCloseGuard(holdSeconds, (message) => misreads.push(message));
  guard.observe(size, 0);
  return { guard, misreads };
}

test("a flat reading ends the trade once it has stood for the whole hold", () => {
  const { guard } = openGuard();
  expect(guard.observe(0, 1000)).toEqual({ type: "hold" });
  expect(guard.observe(0, 6000)).toEqual({ type: "hold" });
  expect(guard.remainingSeconds(9000)).toBe(4);
  expect(guard.tick(12_999)).toBeUndefined();
  expect(guard.tick(13_000)).toEqual({ position: 0, timestamp: 1000, reason: "confirmed-flat" });
  expect([guard.isOpen(), guard.tick(99_000)]).toEqual([false, undefined]);
});

test("a position that is back within the hold was never gone", () => {
  const { guard } = openGuard();
  guard.observe(0, 1000);
  expect(guard.observe(-3, 5000)).toEqual({ type: "pass", release: { position: -3, timestamp: 5000 } });
  expect([guard.isOpen(), guard.isHolding(), guard.tick(99_000)]).toEqual([true, false, undefined]);
});

test.each([
  ["5000 against 2", 2, 5000, "misread"],
  ["999 against 2", 2, 999, "pass"],
  ["1200 against 30", 30, 1200, "pass"],
  ["-1500 against 30", 30, -1500, "misread"],
])("a reading of %s open contracts", (_, size, reading, verdict) => {
  const { guard, misreads } = openGuard(size);
  expect(guard.observe(reading, 1000).type).toBe(verdict);
  expect(misreads).toHaveLength(verdict === "misread" ? 1 : 0);
});

test("an entry is never a misread", () => {
  const guard = new TradeCloseGuard(12, () => {});
  expect(guard.observe(100_000, 0).type).toBe("pass");
});

test("the user's stop is dated to the flat reading that was being held", () => {
  const { guard } = openGuard();
  guard.observe(0, 3000);
  expect(guard.release(8000)).toMatchObject({ timestamp: 3000, reason: "manual" });
  expect(guard.release(9000)).toBeUndefined();
  guard.observe(1, 10_000);
  expect(guard.release(11_000)).toMatchObject({ timestamp: 11_000 });
});

test("without a hold a flat reading closes at once", () => {
  const { guard } = openGuard(2, -1);
  expect(guard.observe(0, 1000)).toMatchObject({ type: "pass", release: { timestamp: 1000 } });
});
