import { inspect } from "node:util";
import { onTestFinished } from "vitest";
import { ask } from "./bridge.ts";
import type { DrivenApplication, DrivenWindow } from "./index.ts";

/** A test that fails says what the application knew of the chart, its trades and its helper. */
export function explainFailure(application: DrivenApplication, page: DrivenWindow): void {
  onTestFinished(async ({ task }) => {
    if (task.result?.state !== "fail") return;
    const { capture, clips, nativeEngine } = await ask(page, "bootstrap");
    // The texts say enough without their boxes.
    if (capture.chartWatcher.lastObservation) capture.chartWatcher.lastObservation.candidates = [];
    const known = inspect({ capture, clips, nativeEngine }, { depth: 8, compact: 8, breakLength: 160 });
    console.error(`${known}\n${application.output.slice(-5000)}`);
  });
}
