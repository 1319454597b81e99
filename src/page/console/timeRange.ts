import type { DeveloperFilter } from "#contract/account/staff.ts";

const DAY_MS = 86_400_000;

export const RANGES = {
  "24h": { label: "24 hours", days: 1, bucket: "hour" },
  "7d": { label: "7 days", days: 7, bucket: "day" },
  "30d": { label: "30 days", days: 30, bucket: "day" },
  "90d": { label: "90 days", days: 90, bucket: "day" },
  "1y": { label: "12 months", days: 365, bucket: "week" },
} as const;
export type Range = keyof typeof RANGES;

/** What a filter bar holds. Its range becomes two times when the question is asked. */
export type FilterForm = Omit<DeveloperFilter, "from" | "to"> & { range: Range };

export const rangeChoice = (range: Range) => ({ range, bucket: RANGES[range].bucket });

export const DEFAULT_FORM: FilterForm = rangeChoice("30d");

/** The question that a form asks now. */
export function questionOf({ range, ...filter }: FilterForm): DeveloperFilter {
  const now = Date.now();
  const from = now - RANGES[range].days * DAY_MS;
  return { ...filter, from: new Date(from).toISOString(), to: new Date(now).toISOString() };
}
