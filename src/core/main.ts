import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createChromiumShell } from "#desktop/chromium/index.ts";
import { start } from "./shell/index.ts";

/** Where the build lies: this program in "dist/node", the page beside it. */
const root = join(import.meta.dirname, "../..");
const { version } = JSON.parse(readFileSync(join(root, "package.json"), "utf8")) as { version: string };

await start(
  createChromiumShell({ name: "Velmora", version, packaged: false, pageFolder: join(root, "dist/page") }),
);
