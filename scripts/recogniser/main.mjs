/**
 * `npm run train`: makes the chart reader's `weights.json` anew, in about half an hour. Only needed when the network or
 * what it must read has changed. Wants PyTorch (on Debian `python3-torch`; `PYTHON` names another interpreter), and fetches the faces from npm.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runnerImport } from "vite";
import { root, setUp } from "../setup.mjs";

const FACES =
  `roboto roboto-condensed roboto-mono roboto-slab open-sans noto-sans noto-serif inter inter-tight
  source-sans-3 source-code-pro lato ibm-plex-sans ibm-plex-sans-condensed ibm-plex-mono fira-sans
  fira-mono pt-sans ubuntu ubuntu-mono dm-sans dm-mono jetbrains-mono montserrat poppins nunito
  nunito-sans work-sans rubik barlow barlow-semi-condensed mulish karla cabin heebo hind overpass
  overpass-mono public-sans red-hat-text red-hat-mono plus-jakarta-sans figtree geist geist-mono archivo
  libre-franklin titillium-web exo-2 oxygen space-grotesk inconsolata cousine arimo tinos carlito
  cascadia-mono instrument-sans onest sora lexend asap`.split(/\s+/);
const SYSTEM_FACES = [
  "DejaVu Sans",
  "DejaVu Sans Condensed",
  "DejaVu Sans Mono",
  "Liberation Sans",
  "Liberation Sans Narrow",
  "Nimbus Sans",
];
/** How many samples, and how their text is smoothed. */
const LOTS = [
  [100_000, { hinting: "slight", kind: "grey" }],
  [100_000, { hinting: "slight", kind: "subpixel" }],
  [70_000, { hinting: "none", kind: "grey" }],
  [25_000, { hinting: "none", kind: "subpixel" }],
  [45_000, { hinting: "full", kind: "grey" }],
  [50_000, { hinting: "full", kind: "subpixel" }],
  [12_000, { hinting: "full", kind: "off" }],
];

await setUp({ forTests: true });
const folder = mkdtempSync(join(tmpdir(), "velmora-train-"));
const run = (program, ...args) => execFileSync(program, args, { cwd: folder, stdio: "inherit" });
try {
  run("npm", "install", "--prefix", folder, ...FACES.map((face) => `@fontsource/${face}`));
  const { module } = await runnerImport(join(import.meta.dirname, "samples.ts"));
  const files = LOTS.map((_, index) => join(folder, `samples-${index}`));
  await Promise.all(
    LOTS.map(([count, smoothing], index) =>
      module.makeSamples(
        files[index],
        count,
        join(folder, "node_modules"),
        [...FACES, ...SYSTEM_FACES],
        smoothing,
      ),
    ),
  );
  run(
    process.env.PYTHON ?? "python3",
    join(import.meta.dirname, "train.py"),
    ...files,
    join(root, "src/helper/reader/text/weights.json"),
  );
} finally {
  rmSync(folder, { recursive: true, force: true });
}
