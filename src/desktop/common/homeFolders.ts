import { join } from "node:path";
import type { ShellFolder } from "../shell.ts";

/**
 * A development run with VELMORA_HOME set keeps all files below that one folder, so that tests and demonstrations
 * never touch the user's own.
 */
export function homeFolders(): Record<ShellFolder, string> | undefined {
  const home = process.env.VELMORA_HOME;
  if (!home) return undefined;
  return {
    userData: join(home, "user-data"),
    videos: join(home, "Videos"),
    pictures: join(home, "Pictures"),
    temp: join(home, "temp"),
    logs: join(home, "logs"),
  };
}
