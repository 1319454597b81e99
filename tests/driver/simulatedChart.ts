import { readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { StartCaptureInput } from "#contract/desktopApi.ts";
import type { CaptureManifest } from "#contract/helperProtocol.ts";
import type { Scenario, ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { ask } from "./bridge.ts";
import type { DrivenWindow } from "./drivenWindow.ts";
import { cameraPicture, cameraSwitches, ELECTRON } from "./electron.ts";
import { findHeadlessChromium } from "./findHeadlessChromium.ts";
import { waitUntil } from "./waiting.ts";

const CAPTURE_HELPER = join(import.meta.dirname, "../../dist/node/capture-helper.js");

/** The simulated chart's window, as the page's list of sources has it. */
export const CHART = {
  id: "window:4711",
  kind: "window",
  name: "NQ1! — TradingView",
  nativeWindowId: 4711,
} satisfies StartCaptureInput["source"];

/** The environment of an application beside a chart that trades as told, recorded as on this platform. */
export function simulatedChart(
  home: string,
  platform: "win32" | "darwin",
  scenario: Partial<Scenario>,
): Record<string, string> {
  // Small enough to be drawn, cut and exported quickly.
  writeScenario(home, { width: 320, height: 180, ...scenario });
  return {
    // The helper for macOS speaks through a socket with a path, which Windows does not have.
    VELMORA_SIMULATED_CAPTURE: process.platform === "win32" ? "win32" : platform,
    VELMORA_CAPTURE_HELPER: CAPTURE_HELPER,
    VELMORA_SCENARIO: scenarioPath(home),
  };
}

type Untimed<Step> = Step extends unknown ? Omit<Step, "at"> : never;

/** Makes the step happen on the chart now, at the price that the market has in second `at` of the recording. */
export function playStep(home: string, step: Untimed<ScenarioStep>, at = 0): void {
  changeScenario(home, ({ steps }) => ({ steps: [...steps, { ...step, at }] }));
}

/** Changes the scenario. A helper that runs takes up only new steps; all else holds from the next helper on. */
export function changeScenario(home: string, change: (scenario: Scenario) => Partial<Scenario>): void {
  const scenario: Scenario = JSON.parse(readFileSync(scenarioPath(home), "utf8"));
  writeScenario(home, { ...scenario, ...change(scenario) });
}

/** How long the chart has been recorded. */
export function recordedSeconds(home: string): number {
  const { startedAt } = JSON.parse(readFileSync(`${scenarioPath(home)}.progress`, "utf8"));
  return (Date.now() - startedAt) / 1000;
}

/** What the helper has written of its trades so far. */
export const cachedFootage = (home: string): CaptureManifest[] => footageIn(captureCache(home));

/** The folder that the one computer with this home records into. */
export function captureCache(home: string): string {
  const caches = join(home, "Videos", "Velmora", "CaptureCache");
  return join(caches, readdirSync(caches)[0]!);
}

export function footageIn(cache: string): CaptureManifest[] {
  const folder = join(cache, "manifests");
  return readdirSync(folder)
    .filter((name) => name.endsWith(".json"))
    .map((name) => JSON.parse(readFileSync(join(folder, name), "utf8")));
}

const scenarioPath = (home: string): string => join(home, "scenario.json");

/** Puts the file in place whole, as a helper may read it at any moment. */
function writeScenario(home: string, scenario: Partial<Scenario>): void {
  writeFileSync(`${scenarioPath(home)}.new`, JSON.stringify(scenario));
  renameSync(`${scenarioPath(home)}.new`, scenarioPath(home));
}

/** The environment of an application with a microphone, and a camera whose one small grey picture takes no time. */
export function simulatedCamera(home: string): Record<string, string> {
  const picture = `YUV4MPEG2 W160 H90 F5:1 Ip A1:1 C420jpeg\nFRAME\n${"x".repeat(160 * 90 * 1.5)}`;
  writeFileSync(cameraPicture(home), picture);
  // In Electron every test has this camera.
  if (ELECTRON) return {};
  const chromium = join(home, "chromium");
  // A Chromium without a browser around it cannot give its pages a camera otherwise.
  const switches = ["--use-fake-ui-for-media-stream", ...cameraSwitches(home)];
  // The camera has a Chromium of its own, which must start in time: a session gives it its own share of the processors.
  const command = ["exec setsid", findHeadlessChromium(), ...switches, '"$@"'];
  writeFileSync(chromium, `#!/bin/sh\n${command.join(" ")}\n`, { mode: 0o755 });
  return { VELMORA_CHROMIUM: chromium };
}

/** Starts a session, and waits until its camera records, too. */
export async function startSession(
  page: DrivenWindow,
  settings: StartCaptureInput["settings"],
): Promise<void> {
  const { cameraEnabled } = (await ask(page, "bootstrap")).settings;
  await ask(page, "startCapture", { source: CHART, settings });
  const hasCamera = async () => (await ask(page, "bootstrap")).capture.webcam?.status === "recording";
  if (cameraEnabled) await waitUntil("the session's camera", hasCamera, 100_000);
}
