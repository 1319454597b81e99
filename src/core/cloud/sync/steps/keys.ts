import { AccountApiClient, type CallOptions, toDesktopApiError } from "#core/account/index.ts";
import type { JournalEntry } from "../entry.ts";

/** Under its first key a request can be repeated after a restart. Once that no longer holds, each has a random one. */
export async function sendKeyed<T>(
  { needs_fresh_keys }: JournalEntry,
  firstKey: string,
  send: (key: CallOptions) => Promise<T>,
): Promise<T> {
  if (needs_fresh_keys) return send({});
  return send(AccountApiClient.idempotent(firstKey)).catch((thrown) =>
    toDesktopApiError(thrown).code === "idempotency_conflict" ? send({}) : Promise.reject(thrown),
  );
}
