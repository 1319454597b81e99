import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createChromiumShell } from "#desktop/chromium/index.ts";

/** Where the build lies: this program in "dist/node", the page beside it. */
const root = join(import.meta.dirname, "../..");
const { version } = JSON.parse(readFileSync(join(root, "package.json"), "utf8")) as { version: string };

const shell = createChromiumShell({
  name: "Velmora",
  version,
  packaged: false,
  pageFolder: join(root, "dist/page"),
});
shell.startAhead();
const { start } = await import("./shell/index.ts");
await start(shell);
