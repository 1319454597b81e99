import { chromium } from "playwright-core";
import { environmentFor } from "#desktop/chromium/browser.ts";
import { findChromium } from "#desktop/chromium/findChromium.ts";
import { WITHOUT_EXTRAS } from "./browser.ts";

interface ChartWindowOptions {
  display: string;
  /** The folder of the browser's own files. */
  profile: string;
  /** The program that the display takes it for. */
  program?: string;
  size?: { width: number; height: number };
  /** How large the system shows everything; as the display says unless given. */
  scale?: number;
}

interface WindowBounds {
  windowState?: "minimized" | "normal" | "fullscreen";
  left?: number;
  top?: number;
  width?: number;
  height?: number;
}

/** A browser window of its own for a chart, on a display with a window manager. */
export async function openChartWindow({
  display,
  profile,
  program = "Chart",
  size,
  scale,
}: ChartWindowOptions) {
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: findChromium(),
    headless: false,
    viewport: null,
    env: { ...environmentFor(profile), DISPLAY: display },
    // Whoever opened it closes it.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      "--no-sandbox",
      "--test-type",
      WITHOUT_EXTRAS,
      "--ozone-platform=x11",
      "--force-dark-mode",
      `--class=${program}`,
      "--app=data:text/html,<html style='background:%23131722'><title>Chart</title>",
      "--window-position=0,0",
      ...(size ? [`--window-size=${size.width},${size.height}`] : []),
      ...(scale ? [`--force-device-scale-factor=${scale}`] : []),
    ],
  });
  const page = browser.pages()[0] ?? (await browser.waitForEvent("page"));
  const devtools = await browser.newCDPSession(page);
  const { windowId } = await devtools.send("Browser.getWindowForTarget");
  return {
    page,
    async setBounds(bounds: WindowBounds): Promise<void> {
      await devtools.send("Browser.setWindowBounds", { windowId, bounds });
    },
    close: () => browser.close(),
  };
}
