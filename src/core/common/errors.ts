/** An error's message; anything else that was thrown, as text. */
export const describeError = (thrown: unknown): string =>
  thrown instanceof Error ? thrown.message : String(thrown);

/** Whether `thrown` is a system error with this code, such as "ENOENT". */
export const isNodeError = (thrown: unknown, code: string): thrown is NodeJS.ErrnoException =>
  typeof thrown === "object" && thrown !== null && (thrown as { code?: unknown }).code === code;
