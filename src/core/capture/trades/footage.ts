import type { SegmentRef } from "#model/clip.ts";
import { finiteNumber, recordValue } from "./fieldChecks.ts";

/** The recorded fragments of one trade, in time order. */

const GAP_TOLERANCE_SECONDS = 0.25;
const SAME_START_SECONDS = 0.001;

/** Out of a manifest's list; an entry that names no playable fragment is dropped. */
export function parseSegmentRefs(value: unknown): SegmentRef[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry) => parseSegmentRef(entry) ?? []).sort(byStart);
}

function parseSegmentRef(entry: unknown): SegmentRef | undefined {
  const raw = recordValue(entry);
  const startedAt = finiteNumber(raw?.startedAt);
  const endedAt = finiteNumber(raw?.endedAt);
  if (!raw || startedAt === undefined || endedAt === undefined) return undefined;
  const { path, initializationPath } = raw;
  if (!isPath(path) || !isPath(initializationPath)) return undefined;
  const durationSeconds = finiteNumber(raw.durationSeconds) ?? Math.max(0, endedAt - startedAt);
  return { path, initializationPath, startedAt, endedAt, durationSeconds };
}

/** Both lists, each recorded moment once: a fragment copied into a clip's folder is still the same fragment. */
export function mergeSegmentRefs(owned: SegmentRef[], incoming: SegmentRef[]): SegmentRef[] {
  return [...owned, ...footageMissingFrom(owned, incoming)].sort(byStart);
}

export const footageMissingFrom = (owned: SegmentRef[], incoming: SegmentRef[]): SegmentRef[] =>
  incoming.filter((segment) => !owned.some((known) => isSameFragment(known, segment)));

const isSameFragment = (a: SegmentRef, b: SegmentRef) =>
  a.path === b.path || Math.abs(a.startedAt - b.startedAt) <= SAME_START_SECONDS;

export const mediaDurationSeconds = (segments: SegmentRef[]): number =>
  segments.reduce((sum, { durationSeconds }) => sum + Math.max(0, durationSeconds), 0);

export const detectGaps = (segments: SegmentRef[], toleranceSeconds = GAP_TOLERANCE_SECONDS): boolean =>
  segments.some((segment, index) => {
    const previous = segments[index - 1];
    return previous !== undefined && segment.startedAt - previous.endedAt > toleranceSeconds;
  });

/** Epoch seconds of the first frame and of the end; the footage must not be empty. */
export const footageSpan = (segments: SegmentRef[]): { startedAt: number; endedAt: number } => ({
  startedAt: Math.min(...segments.map(({ startedAt }) => startedAt)),
  endedAt: Math.max(...segments.map(({ endedAt }) => endedAt)),
});

const isPath = (value: unknown): value is string => typeof value === "string" && value !== "";

const byStart = (a: SegmentRef, b: SegmentRef) => a.startedAt - b.startedAt;
