import { consoleLogger } from "#core/common/index.ts";
import type { ShellWindow } from "#desktop/shell.ts";

const DELAYS_MS = [100, 1000, 5000, 30_000];
/** A page that has lived so long starts with the shortest delay again. */
const HEALTHY_AFTER_MS = 60_000;

const logger = consoleLogger("window");

/** Loads a page again when its process has died; one that keeps dying is given more time with every death. */
export function reloadAfterCrash(window: ShellWindow, page: string, load: () => void): void {
  let deaths = 0;
  let lastDeathAt = 0;
  window.on("crashed", (reason) => {
    logger.error("page_crashed", { page, reason });
    if (Date.now() - lastDeathAt > HEALTHY_AFTER_MS) deaths = 0;
    lastDeathAt = Date.now();
    const delay = DELAYS_MS[Math.min(deaths++, DELAYS_MS.length - 1)];
    setTimeout(() => window.isDestroyed() || load(), delay).unref();
  });
}
