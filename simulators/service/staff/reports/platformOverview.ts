/*
 * Builds the front page of the staff console from the overviews of the other reports, each asked
 * for the window its figures need. Counts those overviews do not offer, such as new accounts,
 * queued mail and errors of the last 7 days, are taken straight from the world. The number of open
 * sockets is passed in by the caller. The daily series of accounts, revenue and events are merged
 * into one.
 */
import type { PlatformOverview } from "#contract/account/staffAnswers.ts";
import { DAY_MS, iso, type World } from "../world/world.ts";
import { accountsOverview } from "./accounts.ts";
import { clipsOverview } from "./clips.ts";
import { eventsOverview } from "./events.ts";
import { sum } from "./query.ts";
import { revenueOverview } from "./revenue.ts";
import { storageOverview } from "./storage.ts";

/** Uses the overviews of the other tabs, so that its figures agree with theirs. */
export function platformOverview(world: World, socketsOpen: number): PlatformOverview {
  const since = (days: number) => iso(world.now - days * DAY_MS);
  // Each call makes fresh parameters. The revenue overview writes a default environment into the
  // ones it gets, and the events overview would refuse that key if they shared an object.
  const last = (days: number) => new URLSearchParams({ from: since(days) });
  const [accounts, revenue, events] = [
    accountsOverview(world, last(30)),
    revenueOverview(world, last(30)),
    eventsOverview(world, last(30)),
  ];
  const clips = clipsOverview(world, last(7)).summary;
  // The storage summary ignores the window, so one day is enough and keeps its unused series
  // short.
  const storage = storageOverview(world, last(1)).summary;
  const today = eventsOverview(world, last(1)).summary;
  const { total, active, signed_in_7d } = accounts.summary;
  const { mrr_cents, gross_cents, subscribers, currency } = revenue.summary;
  // Times are compared as ISO strings, whose text order is their time order.
  const weekAgo = since(7);
  // The series are joined by position, which works because they share the same 30 days and the
  // default day bucket. Changing the window of one would put its values on the wrong days. Where
  // two use the same name, the later spread wins.
  return {
    accounts: {
      total,
      active,
      signed_in_7d,
      new_7d: sum(world.state.accounts.all, (one) => one.created_at > weekAgo),
    },
    revenue: {
      mrr_cents,
      subscribers_active: subscribers.active,
      gross_30d_cents: gross_cents,
      currency: currency!,
    },
    clips: {
      posted_total: clips.posted_total,
      posted_7d: clips.posted_in_range,
      views_total: clips.views_total,
    },
    storage: { total_bytes: storage.total_bytes, clips: storage.clip_count },
    events: { activity_24h: today.by_source.activity ?? 0, audit_24h: today.by_source.audit ?? 0 },
    errors: { count_24h: today.errors, count_7d: sum(world.errors, (error) => error.occurred_at > weekAgo) },
    email: {
      queued: sum(world.outbox, ({ state }) => state === "queued" || state === "retry"),
      dead_letter_7d: sum(
        world.outbox,
        ({ state, created_at }) => state === "dead_letter" && created_at > weekAgo,
      ),
    },
    live: { sockets_open: socketsOpen },
    series: events.series.map(({ at, values }, day) => ({
      at,
      values: { ...accounts.series[day]?.values, ...revenue.series[day]?.values, ...values },
    })),
    server_time: iso(world.now),
  };
}
