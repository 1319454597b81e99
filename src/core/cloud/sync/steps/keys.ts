import { type CallOptions, toDesktopApiError } from "#core/account/index.ts";
import type { JournalEntry } from "../entry.ts";

/**
 * Sends a request under the same idempotency key as before a restart, so that the service does the work only once. When
 * the service refuses that key, or the clip needs fresh ones, the request goes under a random key.
 */
export async function sendKeyed<T>(
  { needs_fresh_keys }: JournalEntry,
  firstKey: string,
  send: (key: CallOptions) => Promise<T>,
): Promise<T> {
  if (needs_fresh_keys) return send({});
  return send({ idempotencyKey: firstKey }).catch((thrown) =>
    toDesktopApiError(thrown).code === "idempotency_conflict" ? send({}) : Promise.reject(thrown),
  );
}
