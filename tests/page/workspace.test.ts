/*
 * Drives the application from its first screen to a played clip, in one test whose steps each
 * depend on the one before. Control passes from the main window to the capture region window and
 * back, and the scripted trade then yields the clip that the library and editor steps open.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { type DrivenApplication, startApplication } from "../driver/index.ts";
import { simulatedChart } from "../driver/simulatedChart.ts";

const TRADE_PATIENCE_MS = 60_000;

let home: string;
let application: DrivenApplication | undefined;
afterEach(async () => {
  // Quitting comes before the folder goes, as the application runs on it; the handle is still
  // undefined if the start failed.
  await application?.quit();
  await removeFolder(home);
});

test("a person records a trade, finds it exported and plays it in the editor", async () => {
  home = mkdtempSync(join(tmpdir(), "velmora-road-"));
  // Going from 2 back to 0 closes the position, so the script holds one complete trade.
  const steps: ScenarioStep[] = [
    { at: 2, do: "trade", quantity: 2 },
    { at: 5, do: "trade", quantity: 0 },
  ];
  application = await startApplication({ home, environment: simulatedChart(home, "darwin", { steps }) });
  const page = await application.window("Velmora");
  await page.click({ role: "tab", name: /^5 of 5/ });
  await page.click("Take me to Velmora");
  await page.click("Continue without an account");
  await page.click("Skip tutorial");
  await page.waitForText("No clips yet");

  await page.click({ role: "button", name: "Start session" });
  await page.click("Skip tutorial");
  await page.click({ role: "button", name: /TradingView/ });
  await page.click({ role: "button", name: "Start rolling buffer" });
  const region = await application.window("Velmora capture region");
  await region.click("Skip tutorial");
  await region.click("Use this region");
  await page.waitForText("Session elapsed");

  await page.waitForText("Clip saved to your library", TRADE_PATIENCE_MS);
  await page.click("Open clip library");
  const [clip, still] = ["Open the NQ1! clip", "Frame from the NQ1! clip"];
  await page.waitForText("Ready", TRADE_PATIENCE_MS);
  // An image's naturalWidth is 0 until its data has loaded, so the element alone is not enough.
  // The label is passed as an argument because the callback works in the page, away from this
  // test's variables.
  await page.waitFor(
    "the clip's still",
    (alt: string) => document.querySelector<HTMLImageElement>(`img[alt="${alt}"]`)?.naturalWidth,
    still,
  );
  await page.click({ role: "button", name: clip });
  await page.click({ role: "button", name: "Play" });
  // A time past 0.2 seconds shows playback advancing, not merely a first frame.
  await page.waitFor("the moving video", () =>
    [...document.querySelectorAll("video")].some((video) => video.currentTime > 0.2),
  );
  await page.click({ role: "tab", name: "Information" });
  expect(await page.text()).toMatch(/verified export\s+\d+×\d+ h264/);
});
