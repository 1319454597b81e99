import { runHelper } from "#helper/program.ts";
import { DrawnDesktop } from "./desktop.ts";
import { Market } from "./market.ts";
import { ScenarioRun } from "./scenario.ts";
import { SimulatedHelper } from "./simulatedHelper.ts";

/**
 * The capture helper on a desktop that is drawn: it shows a chart and trades on it as a scenario file
 * (VELMORA_SCENARIO) says.
 */
const run = new ScenarioRun();
const market = new Market(run.scenario);
const desktop = new DrawnDesktop(process.argv.includes("--socket") ? "darwin" : "win32", run, market);

await runHelper(desktop, (connection, hello) => {
  if (!run.scenario.isSilent)
    connection.event("hello", {
      ...hello,
      version: `${hello.version}-simulated`,
      responsibleIsSelf: true,
      responsibleName: "Velmora Capture",
    });
  return new SimulatedHelper(connection, desktop, run, market);
});
