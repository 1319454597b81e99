/*
 * Answers staff reads about stored events, as a paged list and as an overview. Both take their
 * events from one selection, bounded by the time window and narrowed by the filters and the
 * account. The overview also counts server errors, which live in a separate table and are selected
 * on their own.
 */
import type { EventsSummary, Overview } from "#contract/account/staffAnswers.ts";
import type { StoredEvent, World } from "../world/world.ts";
import { breakdown, is, mentions, Query, type Read, type Rules, sum, totalsBy } from "./query.ts";

/**
 * A zero for each source, spread under the totals of a bucket. totalsBy returns only the keys it
 * met, so without these a quiet day would lack values instead of showing 0.
 */
const QUIET = { activity: 0, audit: 0, billing: 0, email: 0, accounts: 0 };

/**
 * Subject and trade may be absent. Their filters then read undefined, which compares as empty text
 * and so fails any non-empty value asked for.
 */
const RULES: Rules<StoredEvent> = {
  sources: is((event) => event.source),
  kinds: is((event) => event.kind),
  actor_type: is((event) => event.actor.type),
  actor_id: is((event) => event.actor.id),
  subject_type: is((event) => event.subject?.type),
  subject_id: is((event) => event.subject?.id),
  request_id: is((event) => event.request_id),
  ticker: is((event) => event.trade?.ticker),
  direction: is((event) => event.trade?.direction),
  platform: is((event) => event.platform),
  app_version: is((event) => event.app_version),
  ip: is((event) => event.ip),
  search: mentions((event) => [event.reason, event.summary]),
};

function selectEvents(world: World, parameters: URLSearchParams) {
  const query = new Query(world, parameters, RULES);
  const recent = world.events.filter((event) => query.covers(event.at));
  return { query, events: query.select(recent, RULES, (event) => event.account_id) };
}

export const listEvents: Read = (world, parameters) => {
  const { query, events } = selectEvents(world, parameters);
  return query.page(events, { at: (event) => event.at });
};

export function eventsOverview(world: World, parameters: URLSearchParams): Overview<EventsSummary> {
  const { query, events } = selectEvents(world, parameters);
  // The empty rules mean that only the account and the window narrow the errors. A filter such as
  // kinds or platform changes the event figures but leaves this count as it is.
  const errors = query
    .select(world.errors, {}, (error) => error.account_id)
    .filter((error) => query.covers(error.occurred_at));
  const count = (kind: string) => sum(events, (event) => event.kind === kind);
  // In the series, an event outside the bucket gets a null key, which totalsBy skips, so one pass
  // per bucket both filters and groups.
  return {
    summary: {
      total: events.length,
      by_source: totalsBy(events, (event) => event.source),
      activity: {
        trades_started: count("trade_started"),
        trades_exited: count("trade_exited"),
        exports: count("exported_clip"),
        level_changes: count("level_changed"),
      },
      errors: errors.length,
    },
    series: query.series((within) => ({
      ...QUIET,
      ...totalsBy(events, (event) => (within(event.at) ? event.source : null)),
      errors: sum(errors, (error) => within(error.occurred_at)),
    })),
    breakdowns: {
      by_kind: breakdown(events, (event) => event.kind),
      by_platform: breakdown(events, (event) => event.platform),
      by_app_version: breakdown(events, (event) => event.app_version),
      by_ticker: breakdown(events, (event) => event.trade?.ticker),
    },
  };
}
