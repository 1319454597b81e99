import { type Browser, chromium } from "playwright-core";
import { findChromium } from "#desktop/chromium/findChromium.ts";

/** Where Electron shows the application, a browser that the computer has anyway or that the set-up brings. */
const CHANNELS: Partial<Record<NodeJS.Platform, string>> = { win32: "msedge", darwin: "chrome" };

/** One for web pages, beside the application. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findChromium(),
    channel: CHANNELS[process.platform],
    args: ["--no-sandbox"],
  });
