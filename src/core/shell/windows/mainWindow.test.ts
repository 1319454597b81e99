import { expect, test, vi } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import { IPC } from "#contract/desktopApi.ts";
import { silentLogger } from "#core/common/index.ts";
import { DeskStub } from "#core/panels/testing/deskStub.ts";
import { MainWindow } from "./mainWindow.ts";

function openOn(platform: string) {
  const desk = new DeskStub();
  Object.assign(desk.shell.info, { platform, pageFolder: "/page" });
  const mainWindow = new MainWindow(desk.shell, silentLogger, undefined);
  mainWindow.open();
  mainWindow.show();
  const follow = (phase: string) => mainWindow.followSession({ phase } as CaptureStatus);
  return { desk, mainWindow, follow };
}

test.each([
  ["win32", "idle", true],
  ["win32", "error", true],
  ["win32", "stalled", false],
  // On macOS the tray brings the window back, and the page's own request to stop.
  ["darwin", "idle", false],
])("on %s a session that is %s shows the window: %s", (platform, phase, isShown) => {
  const { desk, mainWindow, follow } = openOn(platform);
  const giveKeyboardBack = vi.fn(() => expect(desk.window.visible).toBe(false));
  Object.assign(desk.shell, { giveKeyboardBack });
  follow("idle");
  follow("buffering");
  mainWindow.leaveScreen();
  expect(giveKeyboardBack).toHaveBeenCalledOnce();
  follow(phase);
  expect(desk.window.visible).toBe(isShown);
});

test.each([
  ["leaves the chart free again", false],
  ["stays where the trader had opened it", true],
])("when a lost helper goes on by itself the window %s", (_, wasOpened) => {
  const { desk, mainWindow, follow } = openOn("win32");
  follow("in-trade");
  mainWindow.leaveScreen();
  if (wasOpened) mainWindow.show();
  follow("error");
  expect(desk.window.visible).toBe(true);
  follow("arming");
  follow("in-trade");
  expect(desk.window.visible).toBe(wasOpened);
});

test("a request that comes while the application is still being built is answered afterwards", async () => {
  const { desk, mainWindow } = openOn("win32");
  const answer = desk.window.ask(IPC.bootstrap, "early");
  mainWindow.handle(IPC.bootstrap, (_, args) => args);
  mainWindow.beginToAnswer();
  expect(await answer).toEqual(["early"]);
});

test.each([
  ["https://velmora.app/support", true],
  ["http://velmora.app/support", false],
  ["file:///etc/passwd", false],
])("the page's link to %s is opened in the system's browser: %s", (address, isOpened) => {
  const { desk } = openOn("win32");
  const openExternal = vi.fn(async () => {});
  Object.assign(desk.shell, { openExternal });
  desk.window.askToOpen(address);
  expect(desk.window.navigate(address)).toBe("deny");
  expect(openExternal.mock.calls).toEqual(isOpened ? [[address], [address]] : []);
});
