import { existsSync } from "node:fs";
import { findChromium } from "#desktop/chromium/findChromium.ts";

const HEADLESS_SHELL = "/usr/lib/chromium/chromium-headless-shell";

/** For pages that no display shows. Debian also has Chromium without the browser around them, which starts faster. */
export const findHeadlessChromium = (): string | undefined =>
  process.env.VELMORA_CHROMIUM || !existsSync(HEADLESS_SHELL) ? findChromium() : HEADLESS_SHELL;
