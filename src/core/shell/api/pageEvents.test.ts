import { expect, test, vi } from "vitest";
import type { ClipStore } from "#core/library/index.ts";
import { DeskStub } from "#core/panels/testing/deskStub.ts";
import type { MainWindow } from "../windows/mainWindow.ts";
import { PageEvents } from "./pageEvents.ts";

const EXPORT = import.meta.filename;
test.each([
  ["the export", "ready", EXPORT, "revealed"],
  ["the library when the export was moved away", "ready", "/moved/away.mp4", "main window"],
  ["no earlier export while a new one is made", "rendering", EXPORT, "main window"],
])("a click on a notice about a clip shows %s", (_, status, exportPath, expected) => {
  const desk = new DeskStub();
  const shown = vi.fn();
  Object.assign(desk.shell, { revealInFolder: () => shown("revealed") });
  const mainWindow = {
    current: { isVisible: () => false, send() {} },
    show: () => shown("main window"),
  } as unknown as MainWindow;
  const store = { getListedClip: () => ({ status, exportPath }) } as unknown as ClipStore;
  const events = new PageEvents(desk.shell, mainWindow, store, undefined);
  events.notify({ level: "success", title: "Exported", message: "", clipId: "a" });
  desk.window.navigate("velmora-render-notice://open");
  expect(shown.mock.calls).toEqual([[expected]]);
});
