/** `npm start` opens the application; `npm run demo` opens it beside a simulated chart. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build } from "./build.mjs";
import { root, setUp } from "./setup.mjs";

const args = process.argv.slice(2);
const demo = args.includes("--demo");

setUp();
await build();

if (!demo && process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
  console.log("There is no display here: Velmora runs without a window until you press Ctrl+C.");

const program = join(root, "dist/node", demo ? "demo.js" : "main.js");
const child = spawn(process.execPath, [program, ...args.filter((arg) => arg !== "--demo")], {
  cwd: root,
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => child.kill(signal));
child.on("close", (code) => process.exit(code ?? 1));
