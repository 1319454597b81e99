import { expect, onTestFinished, test, vi } from "vitest";
import { SilenceWatch } from "./silenceWatch.ts";

test.each([
  ["that falls silent while it records", 30, 0.5, 6],
  ["that has never said anything", 0, 0.5, 20],
  ["that has sent one message while it was starting", 1, 0.5, 19],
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
