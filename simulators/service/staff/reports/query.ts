/*
 * Turns the URL parameters of a staff read into filtered, sorted and paged rows and into time
 * series, and offers the counting helpers that the reports share. A report defines its rules with
 * is, mentions or atLeast, builds a Query that checks the parameters, and passes its rows through
 * select and covers. The result goes to page for a list, or to series, sum, distinct and breakdown
 * for an overview. Bad parameters end in a Refusal with status 400 that names the field.
 */
import type { Breakdown, RowPage, SeriesPoint } from "#contract/account/staffAnswers.ts";
import { Refusal } from "../../refusal.ts";
import { DAY_MS, iso, type World } from "../world/world.ts";

type Value = string | number | boolean | null | undefined;
/** For each filter key of a route, whether a row passes the values asked for. */
export type Rules<Row> = Record<string, (row: Row, wanted: string[]) => boolean>;

/**
 * Keys that every route accepts, on top of those in its own rules.
 */
const COMMON_KEYS = ["from", "to", "bucket", "cursor", "limit", "sort", "order", "account"];
const DEFAULT_PAGE_SIZE = 25;
const MAX_BUCKETS = 2500;
const BREAKDOWN_ITEMS = 8;
/**
 * A month has 31 days here so that adding it to the first of any month reaches the next one. With
 * 30, January 1 would lead to January 31, which rounds back to January 1, and the loop in series
 * would never end.
 */
const BUCKET_MS: Record<string, number> = {
  hour: DAY_MS / 24,
  day: DAY_MS,
  week: 7 * DAY_MS,
  month: 31 * DAY_MS,
};
/**
 * Weeks are counted from this day so that they start on Mondays. It is also midnight UTC, so hours
 * and days line up with the clock.
 */
const A_MONDAY = Date.UTC(1970, 0, 5);

const lower = (value: Value) => String(value ?? "").toLowerCase();

/**
 * Passes when any value of the row equals any value asked for, ignoring case. The reader may
 * return one value or a list.
 */
export const is =
  <Row>(read: (row: Row) => Value | Value[]) =>
  (row: Row, wanted: string[]) =>
    [read(row)].flat().some((value) => wanted.some((one) => lower(one) === lower(value)));
/**
 * Looks for the text anywhere in the values, ignoring case. Only the first value asked for counts,
 * and a blank one matches every row whose list is not empty.
 */
export const mentions =
  <Row>(read: (row: Row) => Value[]) =>
  (row: Row, [wanted]: string[]) =>
    read(row).some((value) => lower(value).includes(lower(wanted).trim()));
export const atLeast =
  <Row>(read: (row: Row) => number) =>
  (row: Row, [wanted]: string[]) =>
    read(row) >= Number(wanted);

export const invalid = (field: string, message: string) =>
  new Refusal(400, "invalid_request", "The request is not valid.", { fields: [{ field, message }] });

/** The query of a staff read: which rows, over which window, in which order, and which page of them. */
export class Query {
  private readonly from: string;
  private readonly to: string;
  private readonly accountId: string | undefined;

  /** Refuses a query with a key that none of the rules knows, instead of ignoring it. */
  constructor(
    world: World,
    private readonly parameters: URLSearchParams,
    rules: object = {},
  ) {
    for (const key of parameters.keys())
      if (!COMMON_KEYS.includes(key) && !(key in rules)) throw invalid(key, "is not a filter of this route");
    // The end must be set first, because the default start is 30 days before it.
    this.to = this.time("to", world.now);
    this.from = this.time("from", Date.parse(this.to) - 30 * DAY_MS);
    const account = this.get("account")?.trim();
    // An account that is not found becomes "nobody", which matches no row. Leaving it undefined
    // would lift the filter and return the rows of everyone.
    this.accountId = account && (world.findAccount(account)?.id ?? "nobody");
  }

  get(key: string): string | undefined {
    return this.parameters.get(key) ?? undefined;
  }

  select<Row>(rows: Row[], rules: Rules<Row>, accountOf?: (row: Row) => string | undefined): Row[] {
    // Rules whose key is absent are dropped. A repeated key gives several wanted values, and a row
    // has to pass every rule that is left.
    const asked = Object.entries(rules)
      .map(([key, passes]) => ({ passes, wanted: this.parameters.getAll(key) }))
      .filter(({ wanted }) => wanted.length > 0);
    return rows.filter(
      (row) =>
        (!this.accountId || accountOf?.(row) === this.accountId) &&
        asked.every(({ passes, wanted }) => passes(row, wanted)),
    );
  }

  /**
   * Both ends of the window are included, and a row without a time is never covered.
   */
  covers(time: string | null): boolean {
    return time !== null && time >= this.from && time <= this.to;
  }

  /** The first of `sorts` holds unless another is asked for. Rows without the value come last. */
  page<Row>(rows: Row[], sorts: Record<string, (row: Row) => string | number | null>): RowPage<Row> {
    const read = sorts[this.get("sort") ?? Object.keys(sorts)[0]!];
    if (!read) throw invalid("sort", `must be one of ${Object.keys(sorts).join(", ")}`);
    const direction = this.get("order") === "asc" ? 1 : -1;
    const sorted = rows.toSorted((first, second) => {
      const [a, b] = [read(first), read(second)];
      // This returns before the direction is applied, which keeps missing values last in ascending
      // order too.
      if (a === null || b === null) return Number(a === null) - Number(b === null);
      return a === b ? 0 : a < b ? -direction : direction;
    });
    // The cursor is the offset of the next row in base64url, and a missing one means 0. With 60
    // rows and the default size, the pages start at 0, 25 and 50, and the last has no next cursor
    // because 75 is past the end.
    const start = Number(Buffer.from(this.get("cursor") ?? "", "base64url").toString());
    if (!Number.isInteger(start)) throw invalid("cursor", "is not one that the service handed out");
    const end = start + Number(this.get("limit") ?? DEFAULT_PAGE_SIZE);
    const next_cursor = end < rows.length ? Buffer.from(String(end)).toString("base64url") : null;
    return { rows: sorted.slice(start, end), next_cursor, total: rows.length };
  }

  /** One point for every bucket of the window. `valuesOf` is given the test of whether a time lies in its bucket. */
  series(valuesOf: (within: (time: string | null) => boolean) => SeriesPoint["values"]): SeriesPoint[] {
    const bucket = this.get("bucket") ?? "day";
    const size = BUCKET_MS[bucket];
    if (!size) throw invalid("bucket", "is not a granularity");
    const startOf = (time: number) =>
      bucket === "month" ? Date.parse(`${iso(time).slice(0, 7)}-01`) : time - ((time - A_MONDAY) % size);
    // Checked before the loop, since valuesOf runs once per bucket. A year by the hour would be
    // 8760 points and is refused.
    if ((Date.parse(this.to) - Date.parse(this.from)) / size > MAX_BUCKETS)
      throw invalid("bucket", "is too fine for this window");

    const points: SeriesPoint[] = [];
    // The first bucket usually begins before the window. Points come in ascending order, which
    // callers that keep a running total depend on.
    for (let start = startOf(Date.parse(this.from)); iso(start) <= this.to; start = startOf(start + size)) {
      const [at, next] = [iso(start), iso(startOf(start + size))];
      // A bucket includes its start but not its end, so a time on the border is counted once. The
      // covers test trims the first and last bucket to the window.
      points.push({
        at,
        values: valuesOf((time) => time !== null && time >= at && time < next && this.covers(time)),
      });
    }
    return points;
  }

  private time(key: string, otherwise: number): string {
    const time = this.parameters.has(key) ? Date.parse(this.get(key)!) : otherwise;
    if (Number.isNaN(time)) throw invalid(key, "is not a time");
    // Every bound is rewritten in one format, because covers compares times as text.
    return iso(time);
  }
}

/**
 * Booleans add 1 or 0 and missing values add 0, so a condition as the reader makes this a count.
 */
export const sum = <Row>(rows: Row[], read: (row: Row) => Value): number =>
  rows.reduce((total, row) => total + Number(read(row) ?? 0), 0);

export const distinct = <Row>(rows: Row[], read: (row: Row) => Value): number =>
  new Set(rows.map(read).filter(Boolean)).size;

/**
 * Rows with a null or undefined key are skipped, while an empty key forms its own group, labelled
 * "(none)" by breakdown. Without weigh, each row counts as 1.
 */
export function totalsBy<Row>(rows: Row[], keyOf: (row: Row) => Value, weigh: (row: Row) => Value = () => 1) {
  const totals: Record<string, number> = {};
  for (const row of rows) {
    const key = keyOf(row);
    if (key != null) totals[String(key)] = (totals[String(key)] ?? 0) + Number(weigh(row) ?? 0);
  }
  return totals;
}

/** The largest groups first. */
export function breakdown<Row>(
  rows: Row[],
  keyOf: (row: Row) => Value,
  weigh?: (row: Row) => Value,
): Breakdown {
  const items = Object.entries(totalsBy(rows, keyOf, weigh)).map(([key, value]) => ({
    key,
    label: key || "(none)",
    value,
  }));
  return { items: items.sort((a, b) => b.value - a.value).slice(0, BREAKDOWN_ITEMS) };
}

/** A read of the staff console. */
export type Read = (world: World, parameters: URLSearchParams) => object;
