/*
 * Answers staff reads about recorded server errors, as a paged list and as an overview with
 * totals, a time series and breakdowns. Both start from the same selection, which cuts the world's
 * errors to the query's time window and then applies the filters and the account. For the same
 * parameters the two therefore agree on the total.
 */
import type { ErrorsSummary, Overview, ServerErrorDetail } from "#contract/account/staffAnswers.ts";
import type { World } from "../world/world.ts";
import { breakdown, distinct, is, mentions, Query, type Read, type Rules, sum, totalsBy } from "./query.ts";

/**
 * The query checks parameter names against these keys, and its select runs the functions, so a
 * filter added here is both accepted and applied.
 */
const RULES: Rules<ServerErrorDetail> = {
  route: is((error) => error.route),
  method: is((error) => error.method),
  status: is((error) => error.status),
  code: is((error) => error.code),
  request_id: is((error) => error.request_id),
  search: mentions((error) => [error.error, error.panic]),
};

function selectErrors(world: World, parameters: URLSearchParams) {
  const query = new Query(world, parameters, RULES);
  const recent = world.errors.filter((error) => query.covers(error.occurred_at));
  return { query, errors: query.select(recent, RULES, (error) => error.account_id) };
}

export const listErrors: Read = (world, parameters) => {
  const { query, errors } = selectErrors(world, parameters);
  // Each row loses its stack before it is listed. Unless ascending order is asked for, the latest
  // errors come first.
  return query.page(
    errors.map(({ stack: _, ...row }) => row),
    { occurred_at: (error) => error.occurred_at },
  );
};

export function errorsOverview(world: World, parameters: URLSearchParams): Overview<ErrorsSummary> {
  const { query, errors } = selectErrors(world, parameters);
  // Errors with a null or empty panic are left out here but still count towards the total.
  const panics = errors.filter((error) => error.panic);
  return {
    summary: {
      total: errors.length,
      panics: panics.length,
      unique_routes: distinct(errors, (error) => error.route),
      affected_accounts: distinct(errors, (error) => error.account_id),
      by_status: totalsBy(errors, (error) => error.status),
    },
    series: query.series((within) => ({
      count: sum(errors, (error) => within(error.occurred_at)),
      panics: sum(panics, (error) => within(error.occurred_at)),
    })),
    breakdowns: {
      by_route: breakdown(errors, (error) => error.route),
      by_code: breakdown(errors, (error) => error.code),
      by_client: breakdown(errors, (error) => error.session_client),
    },
  };
}
