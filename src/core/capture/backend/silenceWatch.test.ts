import { expect, onTestFinished, test, vi } from "vitest";
import { SilenceWatch } from "./silenceWatch.ts";

test.each([
  ["that has told its status", 30, 0.5, 6],
  ["that has not begun to", 0, 0.5, 20],
  ["that has told one before its long work", 1, 0.5, 19],
  ["on an overloaded computer", 60, 4, 24],
])("a helper %s is given up once, and no sooner than it should be", (_, statuses, crowding, seconds) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const giveUp = vi.fn();
  const watch = new SilenceWatch(giveUp, () => crowding);
  watch.begin();
  for (let told = 0; told < statuses; told++) {
    vi.advanceTimersByTime(1000);
    watch.heard();
  }
  vi.advanceTimersByTime((seconds - 1) * 1000);
  expect(giveUp).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(giveUp).toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(giveUp).toHaveBeenCalledTimes(1);
});
