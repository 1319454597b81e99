import { readFileSync } from "node:fs";
import { join } from "node:path";
import { IS_INSTALLED_BUILD } from "#core/common/index.ts";
import { openDriverChannel } from "#desktop/common/driverChannel.ts";
import { homeFolders } from "#desktop/common/homeFolders.ts";
import { ElectronShell, openTestDesktop } from "#desktop/electron/index.ts";
import { start } from "./shell/index.ts";

/** The application in Electron: on macOS and Windows, and in every installed build. */

const root = join(import.meta.dirname, "../..");
const { version } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));

const shell = new ElectronShell({
  name: "Velmora",
  version,
  pageFolder: join(root, "dist/page"),
  preload: join(import.meta.dirname, "preload.cjs"),
  folders: IS_INSTALLED_BUILD ? undefined : homeFolders(),
});
if (!IS_INSTALLED_BUILD) {
  openTestDesktop(shell);
  openDriverChannel(shell, shell.windows);
}

// Electron gets ready only after this module has run, so nothing may be awaited at its top.
start(shell).catch((error: Error) => {
  shell.showErrorBox("Velmora cannot start", error.message);
  shell.exit(1);
});
