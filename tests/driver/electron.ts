import { join } from "node:path";

/** Electron's program, where the demonstration or the tests run in it. */
export const ELECTRON = process.env.VELMORA_ELECTRON;

/** Chromium's switches for a camera that shows `cameraPicture`, and a microphone. */
export const cameraSwitches = (home: string): string[] => [
  "--use-fake-device-for-media-stream",
  `--use-file-for-fake-video-capture=${cameraPicture(home)}`,
];
export const cameraPicture = (home: string): string => join(home, "camera.y4m");

/** The tests' windows lie on each other on one display. */
const COVERED_WINDOWS_WORK = [
  "--disable-backgrounding-occluded-windows",
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
];

/** The switches that have to stand before the program's name in Electron's command line. */
export const electronSwitches = (home: string): string[] => [
  // Freshly fetched, Electron has no sandbox on Linux that an ordinary user or root may start.
  ...(process.platform === "linux" ? ["--no-sandbox"] : []),
  ...(process.env.VITEST ? [...COVERED_WINDOWS_WORK, ...cameraSwitches(home)] : []),
];
