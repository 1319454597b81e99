/*
 * Works out what the live view shows from the list of held events: how many came in the last
 * minute, and which match the filter. Both functions leave the list as it is.
 */
import type { DeveloperLiveEvent } from "#contract/account/staff.ts";
import type { LiveFilter } from "./liveStore.ts";

const RATE_WINDOW_MS = 60_000;

/** `events` are newest first. One whose time cannot be read is not counted. */
export function eventsPerMinute(events: DeveloperLiveEvent[], now: number): number {
  let count = 0;
  for (const { at } of events) {
    const time = Date.parse(at);
    // Newest first means that the rest are older still. An unreadable time is NaN, which fails
    // this comparison and so doesn't end the count.
    if (time < now - RATE_WINDOW_MS) break;
    if (!Number.isNaN(time)) count++;
  }
  return count;
}

export function filterLiveEvents(events: DeveloperLiveEvent[], filter: LiveFilter): DeveloperLiveEvent[] {
  const wanted = filter.text.trim().toLowerCase();
  // A null text gives undefined, which counts as no match.
  const holdsText = (text: string | null) => text?.toLowerCase().includes(wanted);
  return events.filter(
    (event) =>
      (filter.stream === "all" || filter.stream === event.stream) &&
      (wanted === "" || holdsText(event.summary) || holdsText(event.kind) || holdsText(event.account_id)),
  );
}
