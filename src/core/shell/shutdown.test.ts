import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Shell, ShellEvents } from "#desktop/shell.ts";
import { finishesWithin, Shutdown, type ShutdownPlan } from "./shutdown.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A desktop that ends when nobody holds a quit request. */
function desktop(plan: Partial<ShutdownPlan>) {
  const steps: string[] = [];
  let listen: ShellEvents["quit-requested"] = () => {};
  const quit = () => {
    let held = false;
    listen({ hold: () => (held = true) });
    if (!held) steps.push("ended");
  };
  const shell = {
    info: { platform: "linux" },
    on: (_: string, listener: ShellEvents["quit-requested"]) => {
      listen = listener;
    },
    quit,
    exit: (code: number) => steps.push(`exit ${code}`),
    startAgain: () => steps.push("starts again"),
  } as unknown as Shell;
  const shutdown = new Shutdown(shell, {
    finishPage: () => undefined,
    detach: () => steps.push("detach"),
    steps: () => [],
    giveUp: () => steps.push("give up"),
    handOver: () => false,
    ...plan,
  });
  return { shutdown, quit, steps };
}

test("a quit ends every service once, whatever one of them says, and then the application", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { quit, steps } = desktop({
    steps: () => [
      { name: "capture", failure: "Capture shutdown failed", run: () => Promise.reject(new Error("stuck")) },
      { name: "webcam", failure: "Webcam shutdown failed", run: () => steps.push("webcam") },
    ],
  });
  quit();
  quit();
  await vi.runAllTimersAsync();
  expect(steps).toEqual(["detach", "webcam", "ended"]);
  expect(warned).toHaveBeenCalledWith("Capture shutdown failed:", "stuck");
});

test("a step that hangs is named and left behind", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { quit, steps } = desktop({
    steps: () => [{ name: "capture", failure: "Capture shutdown failed", run: () => new Promise(() => {}) }],
  });
  quit();
  await vi.advanceTimersByTimeAsync(9_999);
  expect(steps).toEqual(["detach"]);
  await vi.advanceTimersByTimeAsync(1);
  expect(steps).toEqual(["detach", "give up", "exit 0"]);
  expect(warned).toHaveBeenCalledWith("Shutdown deadline of 10000ms passed during: capture. Exiting anyway.");
});

test.each([
  ["gets it back once it has ended", false, ["detach", "starts again", "ended"]],
  ["gets it from an update that takes over", true, ["detach"]],
])("whoever opens the application while it ends %s", async (_, updates, expected) => {
  const { shutdown, quit, steps } = desktop({ handOver: () => updates });
  quit();
  shutdown.startAgain();
  await vi.runAllTimersAsync();
  expect(steps).toEqual(expected);
});

test("a timer that fires before its time by the clock ends nothing early", async () => {
  let now = 0;
  const inTime = finishesWithin(100, new Promise((resolve) => setTimeout(resolve, 150)), { now: () => now });
  await vi.advanceTimersByTimeAsync(100);
  now = 100;
  await vi.advanceTimersByTimeAsync(50);
  expect(await inTime).toBe(true);
});
