/**
 * `npm start` opens the application; `npm run demo` opens it beside a simulated chart and service; `npm run service`
 * starts that service alone.
 */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build } from "./build.mjs";
import { root, setUp } from "./setup.mjs";

const args = process.argv.slice(2);
const name = ["demo", "service"].find((other) => args.includes(`--${other}`)) ?? "main";

setUp();
await build();

if (name === "main" && process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
  console.log("There is no display here: Velmora runs without a window until you press Ctrl+C.");

const program = join(root, "dist/node", `${name}.js`);
const child = spawn(process.execPath, [program, ...args.filter((arg) => arg !== `--${name}`)], {
  cwd: root,
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => child.kill(signal));
child.on("close", (code) => process.exit(code ?? 1));
