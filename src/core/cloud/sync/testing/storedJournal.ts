import { existsSync, readFileSync } from "node:fs";
import { changesPathOf, markOf, withChanges } from "../journalFile.ts";

/** A journal as it stands on disk at this moment, by clip id. */
export function storedJournal(path: string): Record<string, Record<string, unknown>> {
  const stored: unknown = JSON.parse(readFileSync(path, "utf8"));
  const changes = changesPathOf(path, markOf(stored) ?? "");
  const text = existsSync(changes) ? readFileSync(changes, "utf8") : "";
  return (withChanges(stored, text) as { clips: Record<string, Record<string, unknown>> }).clips;
}
