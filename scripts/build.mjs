/** Builds the page and the programs that run in Node, each only when something it is made of has changed. */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fail, root } from "./setup.mjs";

const TARGETS = [
  {
    name: "page",
    output: "dist/page/index.html",
    sources: ["src/page", "src/model", "src/contract", "src/core/shell/contentPolicy.ts"],
  },
  { name: "core", output: "dist/node/main.js", sources: ["src", "simulators", "tests"] },
];

function fingerprint(paths) {
  const hash = createHash("sha256");
  const add = (path) => {
    const facts = statSync(path);
    if (facts.isDirectory()) for (const name of readdirSync(path).sort()) add(join(path, name));
    else hash.update(`${path}\0${facts.size}\0${facts.mtimeMs}\n`);
  };
  for (const path of paths) add(join(root, path));
  return hash.digest("hex");
}

/** Builds "page" or "core" as its configuration says for `mode`, into the usual folder unless another is given. */
export async function vite(name, mode, folder) {
  const program = [
    join(root, "node_modules/vite/bin/vite.js"),
    "build",
    "--config",
    `vite.${name}.config.ts`,
  ];
  // Builds into folders of their own may run side by side.
  const elsewhere = folder ? ["--outDir", folder, "--bypass-lock"] : [];
  const options = ["--mode", mode, "--logLevel", "warn", ...elsewhere];
  // Any other NODE_ENV, such as the caller's, gives React's slow build for developers, with this computer's paths.
  const env = { ...process.env, NODE_ENV: "production" };
  const [code] = await once(
    spawn(process.execPath, [...program, ...options], { cwd: root, env, stdio: "inherit" }),
    "close",
  );
  if (code !== 0) fail(`The ${name} could not be built; the reason stands above.`);
}

export async function build() {
  const cache = join(root, ".cache");
  mkdirSync(cache, { recursive: true });
  const outdated = TARGETS.map(({ name, output, sources }) => {
    const stamp = join(cache, `built-${name}`);
    const state = fingerprint([...sources, "scripts", `vite.${name}.config.ts`, "package-lock.json"]);
    const built = existsSync(join(root, output)) && existsSync(stamp) && readFileSync(stamp, "utf8");
    return { name, stamp, state, built };
  }).filter(({ state, built }) => state !== built);
  if (outdated.length > 0) console.log("Building…");
  await Promise.all(
    outdated.map(async ({ name, stamp, state }) => {
      await vite(name, "uninstalled");
      writeFileSync(stamp, state);
    }),
  );
}
