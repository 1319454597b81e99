/*
 * Answers staff reads about landing page visits, as a paged list and as an overview. One table of
 * dimensions drives both the filters and the breakdowns, so a value shown in a breakdown can be
 * asked for by the matching key. The selection keeps visits within the window that pass the rules,
 * and the same figures are then computed for the whole window and for each bucket.
 */
import type { LandingRow, LandingsSummary, Overview } from "#contract/account/staffAnswers.ts";
import type { World } from "../world/world.ts";
import { breakdown, distinct, is, mentions, Query, type Read, type Rules, sum } from "./query.ts";

/** What visits can be filtered by, each with the name of its breakdown. */
const DIMENSIONS: [key: string, breakdown: string, read: (row: LandingRow) => string | undefined][] = [
  ["utm", "by_utm", (row) => row.utm],
  ["utm_source", "by_source", (row) => row.utm_source],
  ["utm_medium", "by_medium", (row) => row.utm_medium],
  ["utm_campaign", "by_campaign", (row) => row.utm_campaign],
  ["path", "by_path", (row) => row.path],
  ["referrer_host", "by_referrer_host", (row) => row.referrer_host],
  ["device_type", "by_device", (row) => row.ua.device_type],
  ["browser", "by_browser", (row) => row.ua.browser],
  ["os", "by_os", (row) => row.ua.os],
  ["language", "by_language", (row) => row.client.language],
  ["timezone", "by_timezone", (row) => row.client.timezone],
];

/**
 * visitor_id matches on any part of the id, unlike the dimensions and ip, which need the whole
 * value.
 */
const RULES: Rules<LandingRow> = {
  ...Object.fromEntries(DIMENSIONS.map(([key, , read]) => [key, is(read)])),
  returning: is((row) => row.returning),
  ip: is((row) => row.ip),
  visitor_id: mentions((row) => [row.visitor_id]),
  search: mentions((row) => [row.utm, row.utm_campaign, row.path, row.referrer, row.ua.browser, row.ua.os]),
};

function selectLandings(world: World, parameters: URLSearchParams) {
  const query = new Query(world, parameters, RULES);
  // No account reader is given to select because visits are not tied to accounts here. A query
  // that names an account therefore gets no rows.
  return {
    query,
    rows: query.select(
      world.landings.filter((row) => query.covers(row.received_at)),
      RULES,
    ),
  };
}

export const listLandings: Read = (world, parameters) => {
  const { query, rows } = selectLandings(world, parameters);
  return query.page(rows, { received_at: (row) => row.received_at });
};

/**
 * Visitors are counted once per set of rows. Someone who comes on two days adds 1 to each daily
 * point but only 1 to the summary, so the points can add up to more than the summary.
 */
const visits = (rows: LandingRow[]) => ({
  landings: rows.length,
  unique_visitors: distinct(rows, (row) => row.visitor_id),
  new_visitors: sum(rows, (row) => !row.returning),
});

export function landingsOverview(world: World, parameters: URLSearchParams): Overview<LandingsSummary> {
  const { query, rows } = selectLandings(world, parameters);
  const breakdowns = Object.fromEntries(DIMENSIONS.map(([, name, read]) => [name, breakdown(rows, read)]));
  // For returning_visitors, a first visit reads as false, which distinct drops, so only ids from
  // returning rows are counted. top_utm relies on breakdown putting the largest group first and is
  // null when no row has a utm.
  return {
    summary: {
      ...visits(rows),
      returning_visitors: distinct(rows, (row) => row.returning && row.visitor_id),
      campaigns: distinct(rows, (row) => row.utm),
      bots: sum(rows, (row) => row.ua.device_type === "bot"),
      unique_ips: distinct(rows, (row) => row.ip),
      top_utm: breakdowns.by_utm?.items[0]?.key ?? null,
    },
    series: query.series((within) => visits(rows.filter((row) => within(row.received_at)))),
    breakdowns,
  };
}
