/*
 * Serves the built page from memory to a real browser, at an address whose requests are all
 * answered by the test, with a stub in place of the desktop. Before the tests of a file, the build
 * is read, the stub is bundled into one script and the browser is started; `open` then gives a
 * test its page. After each test the page's recorded policy violations are read and must be empty.
 */
import { readdir, readFile } from "node:fs/promises";
import { extname, join, relative } from "node:path";
import type { Browser, Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import type { DesktopStub } from "#page/testing/desktopStub.ts";
import { launchBrowser } from "./browser.ts";

const PAGE = join(import.meta.dirname, "../../dist/page");
const STUB = join(import.meta.dirname, "../../src/page/testing/desktopStub.ts");
const ADDRESS = "https://velmora.test/";
const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".png": "image/png",
};

/** The page's `window`, as functions of a test see it that run in the page. */
export type StubbedWindow = Window & { stub: DesktopStub; violations: string[] };
declare const window: StubbedWindow;

export interface OpenOptions {
  /** Changes the desktop before the page loads. */
  prepare?: (stub: DesktopStub) => void;
  /**
   * Keeps animations; otherwise the page is told that the user prefers reduced motion.
   */
  moving?: boolean;
  /** Goes past the sign-in screen and the first tour. */
  inWorkspace?: boolean;
}

/**
 * The built page over a desktop in memory, for the tests of a file. Each page is closed after its test, and must have
 * kept to the installed page's content policy.
 */
export function stubbedPages(): { open(options?: OpenOptions): Promise<Page> } {
  let browser: Browser;
  // Holds the page opened last, the one that `afterEach` checks and closes, so a test should open
  // exactly one.
  let page: Page;
  let stubScript: string;
  const files = new Map<string, Buffer>();

  beforeAll(async () => {
    for (const file of await readdir(PAGE, { recursive: true, withFileTypes: true })) {
      const path = join(file.parentPath, file.name);
      if (file.isFile()) files.set(relative(PAGE, path), await readFile(path));
    }
    // The bundle stays in memory and leaves the project's own Vite configuration aside. As an
    // "iife" named Stub it defines a global `Stub`, which the init script calls.
    const [output] = (await build({
      configFile: false,
      logLevel: "error",
      publicDir: false,
      build: { write: false, lib: { entry: STUB, formats: ["iife"], name: "Stub" } },
    })) as Rolldown.RolldownOutput[];
    stubScript = output!.output[0].code;
    browser = await launchBrowser();
  });
  afterEach(async () => {
    // Read while the page still exists, but compared only after closing, so that a failed check
    // leaves no page open.
    const violations = await page.evaluate(() => window.violations);
    await page.close();
    expect(violations).toEqual([]);
  });
  // The browser is missing if the setup failed before launching it.
  afterAll(() => browser?.close());

  return {
    async open({ prepare = () => {}, moving = false, inWorkspace = false } = {}) {
      page = await browser.newPage({
        viewport: { width: 1180, height: 780 },
        reducedMotion: moving ? "no-preference" : "reduce",
      });
      // Set up before `goto`, so that the first request is answered from memory too; the bare
      // address stands for index.html.
      await page.route(`${ADDRESS}**`, async (route) => {
        const path = new URL(route.request().url()).pathname.slice(1) || "index.html";
        await route.fulfill({ body: files.get(path), contentType: TYPES[extname(path)] });
      });
      // Runs before the page's own scripts, and again on a reload, which therefore starts with a
      // fresh stub. `prepare` is passed as its source text, so it can use its argument and the
      // page's globals, but no variable of the test around it.
      await page.addInitScript(`${stubScript}
    window.violations = [];
    addEventListener("securitypolicyviolation", (event) => violations.push(event.violatedDirective + " " + event.blockedURI));
    window.velmora = window.stub = Stub.createDesktopStub();
    (${prepare})(window.stub);`);
      await page.goto(ADDRESS);
      if (inWorkspace) {
        await page.getByRole("button", { name: "Continue without an account" }).click();
        await skipTour(page);
      }
      return page;
    },
  };
}

export async function skipTour(page: Page): Promise<void> {
  const skip = page.locator(".tutorial footer").getByRole("button", { name: "Skip tutorial" });
  await skip.click();
  // Waits until the button has left the document, so that the tour is gone before the test goes
  // on.
  await skip.waitFor({ state: "detached" });
}
