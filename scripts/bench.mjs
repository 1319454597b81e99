/**
 * `npm run bench [-- NAME]`: one line per figure, or per figure whose name begins so: name, value, unit, the value it is
 * compared with, ratio. A figure that has a bound and exceeds it says so, and fails the run.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { runnerImport } from "vite";
import { build } from "./build.mjs";
import { root, setUp } from "./setup.mjs";

// Fresh memory costs much time on virtual machines, and little on a trader's computer.
process.env.GLIBC_TUNABLES = "glibc.malloc.hugetlb=1";
await setUp({ forTests: true });
await build();
const { module: temporaryFolder } = await runnerImport("src/core/common/testing/temporaryFolder.ts");
const removeTemporaryFiles = await temporaryFolder.default();

const wanted = process.argv[2];
const files = ["src", "simulators", "tests"]
  .flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true }).map((file) => join(root, folder, file)),
  )
  .filter((file) => file.endsWith(".bench.ts"))
  .sort();

let found = false;
for (const file of files) {
  const { module } = await runnerImport(file);
  for (const [name, measure] of Object.entries(module.figures)) {
    if (wanted && !name.startsWith(wanted)) continue;
    found = true;
    const { value, unit, baseline, most = Number.POSITIVE_INFINITY } = await measure();
    const isTooMuch = value > most * baseline;
    if (isTooMuch) process.exitCode = 1;
    console.log(
      [name, value.toFixed(1), unit, baseline.toFixed(1), (value / baseline).toFixed(2)]
        .concat(isTooMuch ? `more than ${most}` : [])
        .join("\t"),
    );
  }
}
await removeTemporaryFiles();
if (!found) {
  console.error(`No figure's name begins with ${wanted}.`);
  process.exitCode = 1;
}
