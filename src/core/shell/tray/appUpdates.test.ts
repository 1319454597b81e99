import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Listeners } from "#desktop/common/listeners.ts";
import type { Updater, UpdaterEvents } from "#desktop/shell.ts";
import { AppUpdates, type AppUpdatesOptions } from "./appUpdates.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp(promptAtLaunch: AppUpdatesOptions["promptAtLaunch"], workOver = async () => {}) {
  const calls: string[] = [];
  const events = new Listeners<UpdaterEvents>();
  let endCheck = () => {};
  const updater: Updater = {
    on: (event, listener) => events.on(event, listener),
    check: () => {
      calls.push("check");
      return new Promise((resolve) => (endCheck = resolve));
    },
    cancelInstall: () => calls.push("cancel"),
    installAndRestart: () => calls.push("install"),
  };
  const updates = new AppUpdates({
    updater,
    changed: () => {},
    requestQuit: () => calls.push("quit"),
    workOver,
    log: () => {},
    promptAtLaunch,
    launchInstallFailed: () => calls.push("tell that it failed"),
    installing: (version) => calls.push(`install ${version}`),
    installRefused: () => calls.push("start again"),
  });
  /** The last word that the updater has on an update also ends its check. */
  const last =
    <Args extends unknown[]>(emit: (...args: Args) => void) =>
    (...args: Args) => {
      emit(...args);
      endCheck();
    };
  const tell: UpdaterEvents = {
    available: (version) => events.emit("available", version),
    progress: (percent) => events.emit("progress", percent),
    "not-available": last(() => events.emit("not-available")),
    downloaded: last((version) => events.emit("downloaded", version)),
    error: last((error) => events.emit("error", error)),
  };
  return { updates, calls, tell };
}

test("an update that the user accepts at launch installs itself once it is there and no session runs", async () => {
  let endSession = () => {};
  const session = new Promise<void>((resolve) => (endSession = resolve));
  const { updates, calls, tell } = setUp(
    async () => true,
    () => session,
  );
  updates.start();
  vi.advanceTimersByTime(3000);
  tell.available("2.0");
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toEqual(["check"]);
  tell.progress(41.6);
  expect(updates.status).toEqual({ phase: "downloading", version: "2.0", percent: 42 });
  tell.downloaded("2.0");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(calls).toEqual(["check"]);
  endSession();
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toEqual(["check", "quit"]);
  updates.stop();
  expect(updates.installAfterShutdown()).toBe(true);
  expect(calls.slice(-2)).toEqual(["install 2.0", "install"]);
});

test("an update that the system refuses after the application has ended starts it again, once", async () => {
  const { updates, calls, tell } = setUp(async () => true);
  updates.start();
  vi.advanceTimersByTime(3000);
  tell.available("2.0");
  tell.downloaded("2.0");
  await vi.advanceTimersByTimeAsync(0);
  updates.stop();
  updates.installAfterShutdown();
  tell.error(new Error("read-only volume"));
  tell.error(new Error("read-only volume"));
  expect(calls.slice(-2)).toEqual(["install", "start again"]);
});

test("only the first check asks; a ready update waits for the user and stops further checks", async () => {
  const prompt = vi.fn(async () => false);
  const { updates, calls, tell } = setUp(prompt);
  updates.start();
  await vi.advanceTimersByTimeAsync(3000);
  tell["not-available"]();
  await vi.advanceTimersByTimeAsync(6 * 60 * 60 * 1000);
  tell.available("2.0");
  tell.downloaded("2.0");
  expect(prompt).not.toHaveBeenCalled();
  await updates.check();
  expect(calls).toEqual(["check", "check"]);
  expect(updates.installAfterShutdown()).toBe(false);
});

test("a download that fails after the user agreed is told", async () => {
  const { updates, calls, tell } = setUp(async () => true);
  updates.start();
  vi.advanceTimersByTime(3000);
  tell.available("2.0");
  await vi.advanceTimersByTimeAsync(0);
  tell.error(new Error("offline"));
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toEqual(["check", "tell that it failed"]);
  expect(updates.status).toEqual({ phase: "error" });
});

test("a download that fails before the user has answered restarts nothing later", async () => {
  let agree = (_: boolean) => {};
  const { updates, calls, tell } = setUp(() => new Promise((resolve) => (agree = resolve)));
  updates.start();
  vi.advanceTimersByTime(3000);
  tell.available("2.0");
  tell.error(new Error("offline"));
  agree(true);
  await vi.advanceTimersByTimeAsync(0);
  tell.downloaded("2.0");
  expect(calls).toEqual(["check", "tell that it failed"]);
});
