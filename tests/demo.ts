import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { startApplication, waitUntil } from "./driver/index.ts";

/**
 * The application beside a simulated chart, with a library of its own. With a display a person trades and looks;
 * with `--once`, or without a display, one trade runs by itself and ends as a video.
 */

const PROGRAMS = import.meta.dirname;
const TRADE_PATIENCE_MS = 100_000;

const SKIPPED = { status: "skipped", step: "demo" } as const;
const EVERYTHING_EXPLAINED = {
  welcomeCompleted: true,
  tutorials: { "local-device": { home: SKIPPED, library: SKIPPED } },
};

const home = mkdtempSync(join(tmpdir(), "velmora-demo-"));
const display = process.env.DISPLAY;
const alone = process.argv.includes("--once") || !display;

const scenario = join(home, "scenario.json");
const steps = [
  { at: 4, do: "trade", quantity: 2, takeProfit: 900, stopLoss: -400 },
  { at: 10, do: "trade", quantity: 1 },
  { at: 18, do: "trade", quantity: 0 },
];
writeFileSync(scenario, JSON.stringify(alone ? { steps } : {}));

const application = await startApplication({
  home,
  program: join(PROGRAMS, "main.js"),
  environment: {
    VELMORA_SIMULATED_CAPTURE: "win32",
    VELMORA_CAPTURE_HELPER: join(PROGRAMS, "capture-helper.js"),
    VELMORA_SCENARIO: scenario,
  },
  ...(display && !alone ? { display } : {}),
});

if (alone) await tradeOnce();
else
  console.log(
    "Start a session on the simulated chart: it trades every 80 seconds, and each trade becomes a clip.",
  );
process.exitCode = (await application.ended) ?? 1;

async function tradeOnce(): Promise<void> {
  try {
    const page = await application.window("Velmora");
    const clips = async () => (await page.evaluate<Promise<DesktopBootstrap>>("velmora.bootstrap()")).clips;
    await page.evaluate(`velmora.updateSettings(${JSON.stringify({ guides: EVERYTHING_EXPLAINED })})`);
    await page.click("Continue without an account");
    const source = { id: "window:4711", kind: "window", name: "NQ1! — TradingView", nativeWindowId: 4711 };
    await page.evaluate(`velmora.startCapture(${JSON.stringify({ source })})`);
    const clip = await waitUntil(
      "the trade's video",
      async () => (await clips()).find(({ exportPath, status }) => exportPath && status === "ready"),
      TRADE_PATIENCE_MS,
    );
    await page.evaluate("velmora.stopCapture()");
    await page.click("Clip library");
    await page.waitForText(clip.symbol);
    const picture = join(home, "library.png");
    await page.screenshot(picture);
    console.log(clip.exportPath);
    console.log(picture);
    await application.quit();
  } catch (error) {
    console.error(application.output);
    await application.quit();
    throw error;
  }
}
