export { type ChromiumShellOptions, createChromiumShell } from "./chromiumShell.ts";
