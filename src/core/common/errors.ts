/** An error's message; anything else that was thrown, as text. */
export function describeError(thrown: unknown): string {
  // A connection to a host with several addresses fails with one error for each, and no message of its own.
  if (thrown instanceof AggregateError && !thrown.message) return describeError(thrown.errors[0]);
  // The system's own words are no sentence for a trader.
  if (isNodeError(thrown, FULL_DISK) && thrown.syscall)
    return "The disk is full. Free some space and try again.";
  return thrown instanceof Error ? thrown.message : String(thrown);
}

/** Whether `thrown` is a system error with this code, such as "ENOENT". */
export const isNodeError = (thrown: unknown, code: string): thrown is NodeJS.ErrnoException =>
  typeof thrown === "object" && thrown !== null && (thrown as { code?: unknown }).code === code;

/** The code of an error that a full disk has caused. */
export const FULL_DISK = "ENOSPC";

/** Whether a full disk has caused it, also where the error has got another sentence since. */
export const isFullDisk = (thrown: unknown): boolean =>
  isNodeError(thrown, FULL_DISK) || (thrown instanceof Error && isFullDisk(thrown.cause));
