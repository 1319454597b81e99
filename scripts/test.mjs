/** `npm test`: types, lint, unused code, unit tests and application tests, after setting up what is missing. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build } from "./build.mjs";
import { installElectron, root, runsInElectron, setUp } from "./setup.mjs";

/** Fresh memory costs much time on virtual machines: programs take it in large pages, and keep what they have freed. */
const KEEP_MEMORY = [
  "hugetlb=1",
  "top_pad=67108864",
  "mmap_threshold=1073741824",
  "trim_threshold=4294967296",
]
  .map((setting) => `glibc.malloc.${setting}`)
  .join(":");

await setUp({ forTests: true });
const env = {
  ...process.env,
  ...(runsInElectron && { VELMORA_ELECTRON: installElectron() }),
  GLIBC_TUNABLES: KEEP_MEMORY,
};

const bin = (name) => join(root, "node_modules", name);
const CHECKS = {
  types: [bin("typescript/bin/tsc"), "-b"],
  lint: [bin("@biomejs/biome/bin/biome"), "ci", "--reporter=summary", "."],
  unused: [bin("knip/bin/knip.js"), "--no-progress"],
  unit: [bin("vitest/vitest.mjs"), "run", "--project", "unit"],
  application: [bin("vitest/vitest.mjs"), "run", "--project", "app"],
};

function check(name) {
  const started = Date.now();
  return new Promise((resolve) => {
    const child = spawn(process.execPath, CHECKS[name], {
      cwd: root,
      env,
      stdio: ["ignore", "inherit", "inherit"],
    });
    child.on("close", (code) => {
      console.log(
        `${code === 0 ? "passed" : "FAILED"}: ${name} (${((Date.now() - started) / 1000).toFixed(1)} s)`,
      );
      resolve(code === 0);
    });
  });
}

const [types, lint, unused] = await Promise.all([check("types"), check("lint"), check("unused"), build()]);
const unit = await check("unit");
const application = await check("application");
process.exit(types && lint && unused && unit && application ? 0 : 1);
