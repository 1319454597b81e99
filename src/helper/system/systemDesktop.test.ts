import { afterEach, expect, test, vi } from "vitest";
import { SystemDesktop } from "./systemDesktop.ts";

/** A window as the system tells it: in pixels on Windows, in points on macOS. */
const shown = { width: 0, scale: 1 };
const window = {
  id: () => 7,
  pid: () => process.pid,
  appName: () => "Charts",
  isMinimized: () => false,
  width: () => shown.width,
  currentMonitor: () => ({ scaleFactor: () => shown.scale }),
  captureImage: vi.fn(),
};
vi.mock("../runtime.ts", () => ({
  loadScreenshots: () => ({ Monitor: { all: () => [] }, Window: { all: () => [window] } }),
}));

const { platform } = process;
afterEach(() => void Object.defineProperty(process, "platform", { value: platform }));

test.each([
  ["on a 150 % screen", "win32", 2400, [2400, 1.5], [2400, 1.5], 1.5],
  ["that goes to a 150 % screen", "win32", 1600, [1600, 1], [1600, 1.5], 1.5],
  ["that comes from a 150 % screen", "win32", 1600, [1600, 1.5], [1600, 1], 1.5],
  ["of a program that Windows enlarges", "win32", 1600, [2400, 1.5], [2400, 1.5], 1],
  ["on a Retina screen", "darwin", 3200, [1600, 1], [1600, 1], 2],
  ["that becomes smaller", "darwin", 800, [1600, 1], [800, 1], 1],
] as const)("the scale of a window %s (%s)", async (_, system, pixels, before, after, scale) => {
  Object.defineProperty(process, "platform", { value: system });
  Object.assign(shown, { width: before[0], scale: before[1] });
  window.captureImage.mockImplementation(async () => {
    Object.assign(shown, { width: after[0], scale: after[1] });
    return { width: pixels, height: 900, toRaw: async () => Buffer.alloc(4) };
  });
  expect((await new SystemDesktop().open("window:7").take()).scale).toBe(scale);
});
