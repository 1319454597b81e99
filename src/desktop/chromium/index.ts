export { createChromiumShell } from "./chromiumShell.ts";
