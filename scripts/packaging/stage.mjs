/*
 * Assembles under one folder what electron-builder needs: the bundled application in "app", the
 * programs and licences beside it in "resources", the icon and the configuration. The page, the
 * core, the resources and the icon are made side by side, each at a path of its own. Licences are
 * gathered only when all four are done, and the configuration is checked last.
 */
import { spawnSync } from "node:child_process";
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { createCanvas, loadImage } from "@napi-rs/canvas";
import { vite } from "../build.mjs";
import { fail, root } from "../setup.mjs";
import { checkedConfiguration } from "./configuration.mjs";
import { copyHelperPackages, makeHelperProgram } from "./helperProgram.mjs";
import { executable, LICENCES, MEDIA_PROGRAMS, mediaProgram } from "./settings.mjs";

const ICON_SIZE = 1024;
const PARTS = ["app", "resources", "icon.png", "configuration.json"];

/** Gathers all of an installed build but Electron's own program, and answers electron-builder's configuration for it. */
export async function stage(folder, platform, trial) {
  // Stands before the recursive removal, since the folder may be one that the user named. Only
  // what an earlier run left there may be deleted.
  if (existsSync(folder) && readdirSync(folder).some((name) => !PARTS.includes(name) && name !== ".DS_Store"))
    fail(`${folder} holds other files: name an empty folder.`);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(join(folder, "app"), { recursive: true });

  const { name, version, description } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const manifest = { name, productName: "Velmora", author: "Velmora", version, description, type: "module" };
  writeJson(join(folder, "app/package.json"), { ...manifest, main: "dist/node/electron.js" });
  await Promise.all([
    vite("page", "installed", join(folder, "app/dist/page")),
    vite("core", "installed", join(folder, "app/dist/node")),
    stageResources(join(folder, "resources"), platform, version),
    drawIcon(join(folder, "icon.png")),
  ]);
  // Must wait for both builds, as it moves the "licences.md" that each leaves in its output.
  gatherLicences(folder);

  const configuration = await checkedConfiguration(folder, trial);
  writeJson(join(folder, "configuration.json"), configuration);
  return configuration;
}

function stageMediaPrograms(folder) {
  mkdirSync(folder, { recursive: true });
  for (const name of MEDIA_PROGRAMS) {
    const copy = join(folder, executable(name));
    copyFileSync(mediaProgram(name), copy);
    // Runs the copy instead of its source, so a program that relies on files beside it fails here.
    // After a timeout or a failed start the status is null, which is refused too.
    if (spawnSync(copy, ["-version"], { timeout: 60_000 }).status !== 0)
      fail(
        `${mediaProgram(name)} does not run by itself: VELMORA_RELEASE_PROGRAMS must hold a static build.`,
      );
  }
}

/** Gathers the licences of all that is packaged. electron-builder adds Electron's and Chromium's. */
function gatherLicences(folder) {
  const gathered = join(folder, "resources/licences");
  mkdirSync(gathered, { recursive: true });
  if (existsSync(LICENCES)) cpSync(LICENCES, gathered, { recursive: true });
  for (const part of ["page", "node"])
    renameSync(join(folder, "app/dist", part, "licences.md"), join(gathered, `packages-${part}.md`));
}

/** The programs beside the application: all that differs from one system to the next. */
export async function stageResources(folder, platform, version) {
  stageMediaPrograms(join(folder, "bin"));
  if (platform === "linux") return;
  // For "win32" this is "native/helper", beside the program; for "darwin" it lies inside the
  // bundle. The build and the packages must go exactly there, because the program holds a relative
  // path to its "start.cjs".
  const codeFolder = await makeHelperProgram(join(folder, "native"), platform, version);
  await vite("core", "helper", codeFolder);
  copyHelperPackages(codeFolder);
}

/** electron-builder makes every system's icon from one large picture. */
async function drawIcon(path) {
  const drawing = readFileSync(join(root, "src/page/public/brand/velmora-icon.svg"), "utf8");
  // Sets the size in the first "<svg " tag, so that the drawing is rasterised at 1024 pixels
  // instead of being enlarged from a smaller picture.
  const sized = drawing.replace("<svg ", `<svg width="${ICON_SIZE}" height="${ICON_SIZE}" `);
  const canvas = createCanvas(ICON_SIZE, ICON_SIZE);
  canvas.getContext("2d").drawImage(await loadImage(Buffer.from(sized)), 0, 0);
  writeFileSync(path, canvas.toBuffer("image/png"));
}

const writeJson = (path, value) => writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
