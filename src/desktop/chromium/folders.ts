import { readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { ShellFolder } from "../shell.ts";

/** Where a Linux desktop keeps the user's files. */
export function desktopFolders(name: string): Record<ShellFolder, string> {
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  const userData = join(config, name);
  return {
    userData,
    videos: userFolder(config, "VIDEOS") ?? join(homedir(), "Videos"),
    pictures: userFolder(config, "PICTURES") ?? join(homedir(), "Pictures"),
    temp: tmpdir(),
    logs: join(userData, "logs"),
  };
}

/** The desktop's own record of where the user keeps such files, in the user's language. */
function userFolder(config: string, kind: string): string | undefined {
  try {
    const text = readFileSync(join(config, "user-dirs.dirs"), "utf8");
    const path = new RegExp(`^XDG_${kind}_DIR="(.+)"`, "m").exec(text)?.[1];
    return path?.replace(/^\$HOME/, homedir());
  } catch {
    return undefined;
  }
}
