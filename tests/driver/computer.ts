/*
 * Gives a test its own temporary home folder, with simulated camera and chart, and removes it
 * after the test. The fixture builds the computer, lends it to the test and then cleans up, which
 * needs an application to have been opened by then.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { type DrivenApplication, type DrivenWindow, startApplication } from "./index.ts";
import { simulatedCamera, simulatedChart } from "./simulatedChart.ts";

/** One user's computer with a camera. The application can be started on it again and again. */
export class Computer {
  readonly home = mkdtempSync(join(tmpdir(), "velmora-capture-"));
  platform: "darwin" | "win32" = "darwin";
  application!: DrivenApplication;

  async openApplication(...steps: ScenarioStep[]): Promise<DrivenWindow> {
    // Because the home is passed in, the application leaves the folder in place when it quits, so
    // a later start finds the same data.
    this.application = await startApplication({
      home: this.home,
      environment: {
        ...simulatedCamera(this.home),
        ...simulatedChart(this.home, this.platform, { steps, legibility: 1, clockMark: true }),
      },
    });
    return this.application.window("Velmora");
  }

  async remove(): Promise<void> {
    // Quitting comes first, so that the application has ended before its folder goes.
    await this.application.quit();
    await removeFolder(this.home);
  }
}

export const testOn = test.extend<{ computer: Computer }>({
  computer: async ({ task: _task }, use) => {
    const computer = new Computer();
    await use(computer);
    await computer.remove();
  },
});
