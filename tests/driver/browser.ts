import { type Browser, chromium } from "playwright-core";
import { LEFT_OUT } from "#desktop/chromium/browser.ts";
import { findChromium } from "#desktop/chromium/findChromium.ts";

/** Where Electron shows the application, a browser that the computer has anyway or that the set-up brings. */
const CHANNELS: Partial<Record<NodeJS.Platform, string>> = { win32: "msedge", darwin: "chrome" };

/** Chromium heeds only the last list of these: the names from Playwright's that its pages rely on stand here again. */
export const WITHOUT_EXTRAS = `--disable-features=${[
  ...LEFT_OUT,
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsUpgrades",
  "PaintHolding",
  "ThirdPartyStoragePartitioning",
  // A process in reserve for another site, which no test visits.
  "SpareRendererForSitePerProcess",
]}`;

/** One for web pages, beside the application. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findChromium(),
    channel: CHANNELS[process.platform],
    args: ["--no-sandbox", WITHOUT_EXTRAS],
  });
