import { AccountApiClient, type CallOptions, toDesktopApiError } from "#core/account/index.ts";
import type { JournalEntry } from "../entry.ts";

/** Under its first key a request can be repeated after a restart; later ones have a random key each. */
export const keyFor = ({ needs_fresh_keys }: JournalEntry, firstKey: string): CallOptions =>
  needs_fresh_keys ? {} : AccountApiClient.idempotent(firstKey);

/** The clip has changed since the key was used first. */
export const isKeySpent = (thrown: unknown): boolean =>
  toDesktopApiError(thrown).code === "idempotency_conflict";
