import { type Browser, chromium } from "playwright-core";
import { LEFT_OUT } from "#desktop/chromium/browser.ts";
import { findHeadlessChromium } from "./findHeadlessChromium.ts";

/** The browser for web pages where Electron shows the application: the computer has it anyway, or the set-up brings it. */
const CHANNELS: Partial<Record<NodeJS.Platform, string>> = { win32: "msedge", darwin: "chrome" };

/** Chromium heeds only the last switch of this name, so this one repeats those of Playwright's that its pages rely on. */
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

/** A browser for web pages, beside the application. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: findHeadlessChromium(),
    channel: CHANNELS[process.platform],
    args: ["--no-sandbox", WITHOUT_EXTRAS],
  });
