import { CaptureHelper } from "./helper.ts";
import { runHelper } from "./program.ts";
import { SystemDesktop } from "./system/systemDesktop.ts";
import { chartDetector } from "./watching/chartWatcher.ts";

/** The capture helper: it lists, records and reads the windows and screens of this computer. */
const desktop = new SystemDesktop();

void runHelper(desktop, (connection, hello) => {
  connection.event("hello", hello);
  return new CaptureHelper(connection, desktop, chartDetector(connection));
});
