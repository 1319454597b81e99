import { appendFileSync, mkdirSync } from "node:fs";
import { readFile, rename } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { KeyedKeychain } from "../common/keyedKeychain.ts";
import type { ElectronShell } from "./electronShell.ts";

const LOOK_AGAIN_MS = 100;
const LOOKS = 600;

/**
 * Tests leave the user's own desktop alone. A development run with VELMORA_DESKTOP set trashes into that folder, lists
 * there what it would open in the browser, and asks nobody for the camera. VELMORA_KEYCHAIN names the file with the key of
 * its keychain, which is locked until that file exists; without a name there is no keychain.
 */
export function openTestDesktop(shell: ElectronShell): void {
  const { VELMORA_DESKTOP: folder, VELMORA_KEYCHAIN: keyFile } = process.env;
  if (!folder) return;
  const trash = join(folder, "Trash/files");
  mkdirSync(trash, { recursive: true });
  shell.moveToTrash = (path) => rename(path, join(trash, basename(path)));
  shell.openExternal = async (address) => appendFileSync(join(folder, "opened"), `${address}\n`);
  shell.mediaAccessStatus = () => "granted";
  shell.askForMediaAccess = async () => true;
  shell.keychain = new KeyedKeychain(async () => {
    for (let look = 0; keyFile && look < LOOKS; look++) {
      const key = await readFile(keyFile).catch(() => undefined);
      if (key) return key;
      await pause(LOOK_AGAIN_MS, undefined, { ref: false });
    }
    return undefined;
  });
}
