import { localTime } from "../logic/formats.ts";

/** The service counts its days, weeks and months in UTC: so the filters ask for them, and so the charts name them. */

const period = (options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(undefined, { ...options, timeZone: "UTC" }).format;

const LABELS: Record<string, (start: number) => string> = {
  hour: localTime({ hour: "numeric" }),
  datedHour: localTime({ month: "short", day: "numeric", hour: "numeric" }),
  month: period({ month: "short", year: "2-digit" }),
};
const day = period({ month: "short", day: "numeric" });

/** The label of an hour, day, week or month on a chart's axis, by its start. */
export function bucketLabel(iso: string, bucket = "day"): string {
  const start = Date.parse(iso);
  return Number.isNaN(start) ? iso : (LABELS[bucket] ?? day)(start);
}

/** The same for a label that stands alone, where an hour needs its day. */
export const lonePointLabel = (iso: string, bucket?: string): string =>
  bucketLabel(iso, bucket === "hour" ? "datedHour" : bucket);

/** The start of a day that is written as 2026-03-01. */
export function dayToIso(written: string): string | undefined {
  const start = Date.parse(`${written}T00:00:00.000Z`);
  return Number.isNaN(start) ? undefined : new Date(start).toISOString();
}

export const isoToDay = (iso: string): string => iso.slice(0, 10);
