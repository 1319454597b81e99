import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createChromiumShell } from "#desktop/chromium/index.ts";

/** The application in the computer's own Chromium, as it runs in development on Linux. */

/** The project's folder: this program is built into "dist/node", the page into "dist/page". */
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
