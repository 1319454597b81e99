/**
 * `npm start` opens the application; `npm run demo` opens it beside a simulated chart and service; `npm run service`
 * starts that service alone; `npm run conformance` tries the Electron layer.
 */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build } from "./build.mjs";
import { installElectron, onWindows, root, runsInElectron, setUp } from "./setup.mjs";

const args = process.argv.slice(2);
const name = ["demo", "service", "conformance"].find((other) => args.includes(`--${other}`)) ?? "main";

// The service calls ffmpeg only for exports that the application asks for, and the application's own start installs it.
await setUp({ programs: name !== "service" });
const needsElectron = name === "conformance" || (name !== "service" && runsInElectron);
const electron = needsElectron ? installElectron() : undefined;
await build();

if (name === "main" && process.platform === "linux")
  console.log('Velmora cannot record on Linux. To see a trade become a clip, run "npm run demo".');

const inElectron = electron && { main: "electron", conformance: "conformance" }[name];
const script = join(root, "dist/node", `${inElectron ?? name}.js`);
const child = spawn(
  inElectron ? electron : process.execPath,
  [script, ...args.filter((arg) => arg !== `--${name}`)],
  {
    cwd: root,
    stdio: "inherit",
    // In a group of its own Ctrl+C does not reach Chromium, which would close the windows before their work is saved.
    detached: !onWindows,
    // The demonstration starts the application itself. Some editors' terminals tell Electron to be plain Node.
    env: { ...process.env, VELMORA_ELECTRON: electron, ELECTRON_RUN_AS_NODE: undefined },
  },
);
// On Windows a signal would end the program before it has saved its work.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
  process.on(signal, () => onWindows || child.kill(signal));
child.on("close", (code) => process.exit(code ?? 1));
