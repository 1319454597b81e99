import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Shell, ShellWindow } from "#desktop/shell.ts";
import { CornerWindow } from "./cornerWindow.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A desktop whose windows load after 100 ms, unless a newer page interrupts them. */
function desktop() {
  const windows: { shown: string[]; closed: boolean; navigate: (address: string) => void }[] = [];
  const createWindow = () => {
    const state = { shown: [] as string[], closed: false, navigate: (_: string) => {} };
    windows.push(state);
    let html = "";
    let interrupt = () => {};
    return {
      loadDocument: (page: string) => {
        interrupt();
        return new Promise<void>((resolve, reject) => {
          const timer = setTimeout(() => {
            html = page;
            resolve();
          }, 100);
          interrupt = () => {
            clearTimeout(timer);
            reject(new Error("interrupted"));
          };
        });
      },
      showInactive: () => state.shown.push(/<h1>(.*)<\/h1>/.exec(html)![1]!),
      close: () => {
        state.closed = true;
      },
      isDestroyed: () => state.closed,
      setContentProtection() {},
      onNavigate: (decide: (address: string) => string) => {
        state.navigate = decide;
      },
      on() {},
    } as unknown as ShellWindow;
  };
  const workArea = { x: 0, y: 0, width: 1920, height: 1080 };
  const shell = {
    info: { platform: "darwin" },
    createWindow,
    displays: () => [{ id: 1, bounds: workArea, workArea, scaleFactor: 1 }],
    cursorPosition: () => undefined,
  } as unknown as Shell;
  return { corner: new CornerWindow(shell), windows };
}
const notice = (title: string) => ({ level: "info" as const, title, message: "" });

test("two notices share one card, which closes eight seconds after the second", async () => {
  const { corner, windows } = desktop();
  corner.show(notice("first"));
  await vi.advanceTimersByTimeAsync(1000);
  corner.show(notice("second"));
  await vi.advanceTimersByTimeAsync(8099);
  expect(windows).toMatchObject([{ shown: ["first", "second"], closed: false }]);
  await vi.advanceTimersByTimeAsync(1);
  expect(windows).toMatchObject([{ closed: true }]);
});

test("a warning does not give way to a success before it was seen", async () => {
  const { corner, windows } = desktop();
  corner.show({ ...notice("flawed"), level: "warning" });
  corner.show({ ...notice("saved"), level: "success" });
  await vi.advanceTimersByTimeAsync(9000);
  corner.show({ ...notice("next saved"), level: "success" });
  await vi.advanceTimersByTimeAsync(1000);
  expect(windows.map(({ shown }) => shown)).toEqual([["flawed"], ["next saved"]]);
});

test("a card that is replaced before it has loaded is never shown and closes nothing", async () => {
  const { corner, windows } = desktop();
  corner.show(notice("first"));
  await vi.advanceTimersByTimeAsync(50);
  corner.show(notice("second"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(windows).toMatchObject([{ shown: ["second"], closed: false }]);
});

test("a card closed while it loads stays closed", async () => {
  const { corner, windows } = desktop();
  corner.show(notice("first"));
  corner.close();
  await vi.advanceTimersByTimeAsync(1000);
  expect(windows).toMatchObject([{ shown: [], closed: true }]);
});

test.each([
  ["velmora-render-notice://open", 1],
  ["velmora-render-notice://close", 0],
])("a click on %s closes the card", async (address, opened) => {
  const { corner, windows } = desktop();
  const open = vi.fn();
  corner.show({ ...notice("Clip saved"), open });
  await vi.advanceTimersByTimeAsync(11_000);
  windows[0]!.navigate(address);
  expect(open).toHaveBeenCalledTimes(opened);
  expect(windows[0]!.closed).toBe(true);
});
