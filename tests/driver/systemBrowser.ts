import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { ELECTRON } from "./electron.ts";

/** Takes the place of the desktop's browser, and remembers the addresses that it was asked to open. */
export function systemBrowser(home: string): { environment: Record<string, string>; opened(): string[] } {
  const list = join(home, "data/opened");
  const opened = () => (existsSync(list) ? readFileSync(list, "utf8").split("\n").filter(Boolean) : []);
  // In Electron the application writes the list itself.
  if (ELECTRON) return { environment: {}, opened };

  const folder = join(home, "browser");
  for (const path of [folder, join(home, "data")]) mkdirSync(path, { recursive: true });
  writeFileSync(join(folder, "xdg-open"), `#!/bin/sh\necho "$1" >> "${list}"\n`, { mode: 0o755 });
  return { environment: { PATH: `${folder}${delimiter}${process.env.PATH}` }, opened };
}
