import type { z } from "zod";
import type { ErrorCode } from "#contract/account/errors.ts";

/** Thrown by a route; the caller receives it in the service's error envelope. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: ErrorCode | "idempotency_mismatch" | "download_limit",
    message: string,
    readonly details: { fields?: { field: string; message: string }[]; retryAfterSeconds?: number } = {},
  ) {
    super(message);
  }
}

/** A body or query as the schema reads it; anything else is refused field by field. */
export function parse<T>(schema: z.ZodType<T>, input: unknown): T {
  const checked = schema.safeParse(input);
  if (checked.success) return checked.data;
  const fields = checked.error.issues.map(({ path, message }) => ({ field: path.join("."), message }));
  throw new Refusal(400, "invalid_request", "The request is not valid.", { fields });
}
