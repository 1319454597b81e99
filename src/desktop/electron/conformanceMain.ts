import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CONFORMANCE, CONFORMANCE_SCHEME } from "../conformance.ts";
import { ElectronShell } from "./electronShell.ts";

/** `npm run conformance`: what the core relies on, tried on the real Electron. */

const CHECK_LIMIT_MS = 60_000;

const home = mkdtempSync(join(tmpdir(), "velmora-conformance-"));
writeFileSync(join(home, "index.html"), "<!doctype html><title>Velmora</title><body>Hello");
const shell = new ElectronShell({
  name: "Velmora conformance",
  version: "1.0.0",
  pageFolder: home,
  preload: join(import.meta.dirname, "preload.cjs"),
  folders: { userData: join(home, "user-data"), videos: home, pictures: home, temp: home, logs: home },
});
shell.registerMediaScheme(CONFORMANCE_SCHEME);

// Electron gets ready only after this module has run, so nothing may be awaited at its top.
void shell.whenReady().then(async () => {
  let failed = 0;
  for (const { name, run } of CONFORMANCE) {
    const limit = new Promise((_, reject) =>
      setTimeout(reject, CHECK_LIMIT_MS, new Error("It did not end.")),
    );
    try {
      await Promise.race([run(shell), limit]);
      console.log(`passed: ${name}`);
    } catch (error) {
      failed++;
      console.log(`FAILED: ${name}\n`, error);
    }
  }
  console.log(`${CONFORMANCE.length - failed} passed, ${failed} failed`);
  shell.exit(failed > 0 ? 1 : 0);
});
