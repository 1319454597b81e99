/**
 * `npm run package`: the installer for this system, in "dist/release". `packaging/settings.mjs` lists its settings.
 *
 *   -- --trial               without signature and updates, to be tried on this computer
 *   -- --stage FOLDER        only gathers and checks what goes into it, which needs no Electron
 *      [--layout PLATFORM]   with the helper laid out as for "darwin" or "win32", though made of this system's Node
 */
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { missingSettings } from "./packaging/settings.mjs";
import { fail, installElectron, root, setUp } from "./setup.mjs";

const { values: options } = parseArgs({
  options: { trial: { type: "boolean" }, stage: { type: "string" }, layout: { type: "string" } },
});
const { trial = false } = options;
const platform = (options.stage && options.layout) || process.platform;
if (!["darwin", "win32", "linux"].includes(platform)) fail(`Velmora cannot be packaged for ${platform}.`);
// Tests stage with the Node that they run on.
if (!options.stage && Number.parseFloat(process.versions.node) < 22)
  fail(
    "Package with Node 22 or newer, best the current one from https://nodejs.org: older ones get no more security fixes.",
  );

await setUp();
const missing = await missingSettings(platform, trial);
if (missing.length > 0) fail(missing.join("\n"));
if (!options.stage) installElectron();

const { stage } = await import("./packaging/stage.mjs");
const folder = resolve(options.stage ?? join(root, "dist/stage"));
const config = await stage(folder, platform, trial);
if (options.stage) console.log(folder);
else {
  const { build } = await import("electron-builder");
  const files = await build({ projectDir: join(folder, "app"), config, publish: "never" });
  console.log(files.join("\n"));
}
