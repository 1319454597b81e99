import { describeError, type Logger } from "#core/common/index.ts";
import type { Shell } from "#desktop/shell.ts";

export const isExternallyOpenable = (address: string): boolean => address.startsWith("https://");

/** Opens the address in the system's browser without waiting for it. */
export function openExternalSafely(
  shell: Pick<Shell, "openExternal">,
  address: string,
  logger: Logger,
): void {
  shell.openExternal(address).catch((error) => {
    logger.error("open_external_failed", { error: describeError(error) });
  });
}
