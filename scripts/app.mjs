/**
 * `npm run app`: the application's tests, in its real windows. Words name the files to run.
 *
 *   -- --electron   in Electron on Linux too, beside a display such as `xvfb-run` gives
 */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build } from "./build.mjs";
import { installElectron, root, runsInElectron, setUp } from "./setup.mjs";

const args = process.argv.slice(2);
await setUp({ forTests: true });
const electron = runsInElectron || args.includes("--electron") ? installElectron() : undefined;
await build();

const vitest = join(root, "node_modules/vitest/vitest.mjs");
const files = args.filter((arg) => arg !== "--electron");
const child = spawn(process.execPath, [vitest, "run", "--project", "app", ...files], {
  cwd: root,
  stdio: "inherit",
  env: { ...process.env, VELMORA_ELECTRON: electron, ELECTRON_RUN_AS_NODE: undefined },
});
child.on("close", (code) => process.exit(code ?? 1));
