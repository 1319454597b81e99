import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { ask } from "../../../tests/driver/bridge.ts";
import { startDisplay } from "../../../tests/driver/display.ts";
import { startApplication } from "../../../tests/driver/index.ts";
import { CHART, simulatedChart } from "../../../tests/driver/simulatedChart.ts";

const SETTLE_MS = 4000;
const MOMENT_MS = 3000;
const MOMENTS = 7;

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** The processor time that all threads of the process have used, in milliseconds. */
function processorTime(pid: number): number {
  const threads = readdirSync(`/proc/${pid}/task`);
  const nanoseconds = threads.map((thread) =>
    Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, "utf8").split(" ")[0]),
  );
  return nanoseconds.reduce((sum, time) => sum + time) / 1e6;
}

/**
 * What the core uses while the pill floats over a quiet chart. Other work on the machine makes the same few steps dearer
 * and never cheaper, so the quietest of several moments tells the pill's own cost.
 */
async function idleCost() {
  const home = mkdtempSync(join(tmpdir(), "velmora-pill-"));
  const display = await startDisplay();
  const application = await startApplication({
    home,
    display: display.name,
    environment: simulatedChart(home, "win32", { steps: [] }),
  });
  try {
    const page = await application.window("Velmora");
    await ask(page, "startCapture", { source: CHART });
    await (await application.window("Velmora Status")).waitForText("Watching");
    await wait(SETTLE_MS);
    const shares: number[] = [];
    for (let moment = 0; moment < MOMENTS; moment++) {
      const before = processorTime(application.pid!);
      await wait(MOMENT_MS);
      shares.push((processorTime(application.pid!) - before) / MOMENT_MS);
    }
    return { value: Math.min(...shares) * 100, unit: "% of one core", baseline: 1 };
  } finally {
    await application.quit();
    display.stop();
    await removeFolder(home);
  }
}

export const figures = { "pill-idle": idleCost };
