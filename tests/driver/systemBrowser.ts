import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";

/** Takes the place of the desktop's browser, and remembers the addresses that it was asked to open. */
export function systemBrowser(home: string): { environment: { PATH: string }; opened(): string[] } {
  const folder = join(home, "browser");
  const list = join(folder, "opened");
  mkdirSync(folder, { recursive: true });
  writeFileSync(list, "");
  writeFileSync(join(folder, "xdg-open"), '#!/bin/sh\necho "$1" >> "$(dirname "$0")/opened"\n', {
    mode: 0o755,
  });
  return {
    environment: { PATH: `${folder}${delimiter}${process.env.PATH}` },
    opened: () => readFileSync(list, "utf8").split("\n").filter(Boolean),
  };
}
