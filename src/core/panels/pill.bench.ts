import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startDisplay } from "../../../tests/driver/display.ts";
import { startApplication } from "../../../tests/driver/index.ts";
import { ask, CHART, simulatedChart } from "../../../tests/driver/simulatedChart.ts";

const SETTLE_MS = 4000;
const MEASURE_MS = 10_000;
/** The kernel counts processor time in hundredths of a second. */
const TICKS_PER_SECOND = 100;

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

function processorSeconds(pid: number): number {
  const [, facts = ""] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ");
  const [user, system] = facts.split(" ").slice(11, 13).map(Number);
  return (user! + system!) / TICKS_PER_SECOND;
}

/** What the core uses while the pill floats over a quiet chart: it asks for the pointer 60 times a second. */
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
    const before = processorSeconds(application.pid!);
    await wait(MEASURE_MS);
    const used = processorSeconds(application.pid!) - before;
    return { value: (used / (MEASURE_MS / 1000)) * 100, unit: "% of one core", baseline: 1 };
  } finally {
    await application.quit();
    display.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 15, retryDelay: 100 });
  }
}

export const figures = { "pill-idle": idleCost };
