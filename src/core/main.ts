import { createShell } from "#desktop/chromium/index.ts";
import { start } from "./shell/index.ts";

await start(await createShell());
