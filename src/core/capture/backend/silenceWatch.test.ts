/*
 * Runs the silence watch on fake timers.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { SilenceWatch } from "./silenceWatch.ts";

test("a helper is given up once, after 25 seconds of silence", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const giveUp = vi.fn();
  const watch = new SilenceWatch(giveUp);
  watch.begin();
  // Five rounds make 120 seconds, yet each word restarts the count of 25.
  for (let told = 0; told < 5; told++) {
    vi.advanceTimersByTime(24_000);
    watch.heard();
  }
  vi.advanceTimersByTime(24_000);
  expect(giveUp).not.toHaveBeenCalled();
  // Long enough for two spells of 25 seconds; the watch must still report once.
  vi.advanceTimersByTime(60_000);
  expect(giveUp).toHaveBeenCalledTimes(1);
});
