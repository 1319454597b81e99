import { expect, test } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import { silentLogger } from "#core/common/index.ts";
import { DeskStub } from "#core/panels/testing/deskStub.ts";
import { MainWindow } from "./mainWindow.ts";

test.each([
  ["win32", "idle", true],
  ["win32", "error", true],
  ["win32", "stalled", false],
  // There the tray brings it back, and the page's own request to stop.
  ["darwin", "idle", false],
])("on %s a session that is %s shows the window: %s", (platform, phase, isShown) => {
  const desk = new DeskStub();
  Object.assign(desk.shell.info, { platform, pageFolder: "/page" });
  const mainWindow = new MainWindow(desk.shell, silentLogger, undefined);
  mainWindow.open();
  mainWindow.show();
  const follow = (now: string) => mainWindow.followSession({ phase: now } as CaptureStatus);
  follow("idle");
  follow("buffering");
  mainWindow.leaveScreen();
  expect(desk.window.visible).toBe(false);
  follow(phase);
  expect(desk.window.visible).toBe(isShown);
});
