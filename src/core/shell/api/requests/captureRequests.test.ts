import { expect, test, vi } from "vitest";
import type { Services } from "../services.ts";
import { captureRequests } from "./captureRequests.ts";

test("a region that a full disk cannot store frames the session all the same", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const region = { x: 0, y: 0, width: 0.5, height: 1 };
  const setSettings = vi.fn();
  const { pickCaptureRegion } = captureRequests({
    shell: { info: { platform: "linux" } },
    mainWindow: { hiddenDuring: (work: () => unknown) => work() },
    controller: { setSettings },
    store: {
      updateSettings: () => Promise.reject(new Error("ENOSPC: no space left on device, write")),
      getSettings: () => ({ captureRegion: region }),
    },
    panels: {
      listSources: async () => ({ sources: [{ id: "window:1" }] }),
      bringForward: async () => undefined,
      pickRegion: async () => ({ status: "confirmed", region }),
    },
  } as unknown as Services);

  expect(await pickCaptureRegion({ sourceId: "window:1" })).toMatchObject({ status: "confirmed", region });
  expect(setSettings).toHaveBeenCalledWith({ captureRegion: region });
});

test.each([
  ["leaves the screen when a tray", true, false, true],
  ["leaves the screen when the pill", false, true, true],
  ["stays when neither", false, false, false],
])("the main window %s leads back to it", async (_, hasTray, overlayEnabled, leaves) => {
  const leaveScreen = vi.fn();
  const { startCapture } = captureRequests({
    shell: { info: { platform: "linux" }, ...(hasTray && { createTray() {} }) },
    mainWindow: { leaveScreen },
    controller: { start: async () => ({ phase: "buffering" }) },
    store: { getSettings: () => ({ overlayEnabled }) },
  } as unknown as Services);
  await startCapture({ source: { id: "window:1", kind: "window", name: "Chart" } });
  expect(leaveScreen).toHaveBeenCalledTimes(leaves ? 1 : 0);
});
