import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { describeAccounts, startService } from "#simulators/service/index.ts";
import { startApplication, waitUntil } from "./driver/index.ts";
import { ask, CHART, simulatedChart } from "./driver/simulatedChart.ts";

/**
 * The application beside a simulated chart and service, with a library of its own. With a display a person trades and looks;
 * with `--once`, or without a display, one trade runs by itself and ends as a video.
 */

const TRADE_PATIENCE_MS = 100_000;

const SKIPPED = { status: "skipped", step: "demo" } as const;
const EVERYTHING_EXPLAINED = {
  welcomeCompleted: true,
  tutorials: { "local-device": { home: SKIPPED, library: SKIPPED } },
};

const home = mkdtempSync(join(tmpdir(), "velmora-demo-"));
const display = process.env.DISPLAY;
const alone = process.argv.includes("--once") || (process.platform === "linux" && !display);

const steps: ScenarioStep[] = [
  { at: 7, do: "trade", quantity: 2, takeProfit: 900, stopLoss: -400 },
  { at: 16, do: "trade", quantity: 1 },
  { at: 26, do: "trade", quantity: 0 },
];

const service = await startService();
const application = await startApplication({
  home,
  environment: {
    ...service.environment,
    ...simulatedChart(home, "win32", { width: 1280, height: 720, readings: "read", ...(alone && { steps }) }),
  },
  ...(display && !alone ? { display } : {}),
});

if (alone) await tradeOnce();
else {
  service.state.backOffice.startBustle();
  console.log(describeAccounts(service));
  console.log(
    "Start a session on the simulated chart: it trades every 80 seconds, and each trade becomes a clip.",
  );
}
process.exitCode = (await application.ended) ?? 1;
await service.stop();

async function tradeOnce(): Promise<void> {
  try {
    const page = await application.window("Velmora");
    await ask(page, "updateSettings", { guides: EVERYTHING_EXPLAINED });
    await page.click("Continue without an account");
    await ask(page, "startCapture", { source: CHART });
    const clip = await waitUntil(
      "the trade's video",
      async () => (await ask(page, "bootstrap")).clips.find(({ status }) => status === "ready"),
      TRADE_PATIENCE_MS,
    );
    await ask(page, "stopCapture");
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
