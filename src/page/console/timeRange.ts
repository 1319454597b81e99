import type { DeveloperFilter } from "#contract/account/staff.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

export const DEVELOPER_RANGE_PRESETS = [
  { id: "24h", label: "24 hours", days: 1, bucket: "hour" },
  { id: "7d", label: "7 days", days: 7, bucket: "day" },
  { id: "30d", label: "30 days", days: 30, bucket: "day" },
  { id: "90d", label: "90 days", days: 90, bucket: "day" },
  { id: "1y", label: "12 months", days: 365, bucket: "week" },
] as const;
type RangePreset = (typeof DEVELOPER_RANGE_PRESETS)[number];

export function rangeFilter({ days, bucket }: RangePreset): DeveloperFilter {
  const now = Date.now();
  return { from: new Date(now - days * DAY_MS).toISOString(), to: new Date(now).toISOString(), bucket };
}

/** The last 30 days. */
export const defaultDeveloperFilter = (): DeveloperFilter => rangeFilter(DEVELOPER_RANGE_PRESETS[2]);

/** None for a window that does not end about now. */
export function activePreset(filter: DeveloperFilter, now = Date.now()): RangePreset | undefined {
  const [from, to] = [Date.parse(filter.from ?? ""), Date.parse(filter.to ?? "")];
  if (now - to > MINUTE_MS) return undefined;
  return DEVELOPER_RANGE_PRESETS.find(({ days }) => Math.abs(to - from - days * DAY_MS) < MINUTE_MS);
}

/** Midnight UTC at the start of a day that is written as 2026-03-01. */
export function dayToIso(day: string): string | undefined {
  const time = Date.parse(`${day}T00:00:00.000Z`);
  return Number.isNaN(time) ? undefined : new Date(time).toISOString();
}
