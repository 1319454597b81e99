/*
 * Asks Chromium for its screens and converts them to the shell's `Display` records, with the full
 * area as `bounds` and the available part as `workArea`.
 */
import type { Display } from "../shell.ts";
import type { Browser } from "./browser.ts";

interface ScreenInfo {
  id: string;
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
  isPrimary: boolean;
}

/** The primary display first. */
export async function readDisplays(browser: Browser): Promise<Display[]> {
  const { screenInfos } = await browser.send<{ screenInfos: ScreenInfo[] }>("Emulation.getScreenInfos");
  // A primary screen compared with another gives 0 - 1 = -1 and moves ahead; the sort is stable,
  // so the others keep Chromium's order.
  return screenInfos
    .sort((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map((screen) => ({
      id: Number(screen.id),
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
      scaleFactor: screen.devicePixelRatio,
    }));
}
