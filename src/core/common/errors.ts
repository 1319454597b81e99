/** An error's message; anything else that was thrown, as text. */
export function describeError(thrown: unknown): string {
  // A connection to a host with several addresses fails with one error for each, and no message of its own.
  if (thrown instanceof AggregateError && !thrown.message) return describeError(thrown.errors[0]);
  return thrown instanceof Error ? thrown.message : String(thrown);
}

/** Whether `thrown` is a system error with this code, such as "ENOENT". */
export const isNodeError = (thrown: unknown, code: string): thrown is NodeJS.ErrnoException =>
  typeof thrown === "object" && thrown !== null && (thrown as { code?: unknown }).code === code;

/** The code of an error that a full disk has caused. */
export const FULL_DISK = "ENOSPC";
