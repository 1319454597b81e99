import type { SegmentRef } from "#model/clip.ts";
import { buildMediaTimeline } from "#model/editing/mediaTimeline.ts";
import { effectiveRegion } from "#model/exporting/exportCanvas.ts";
import { commonRect, type Rect, regionRectSchema, type Size, sizeSchema } from "#model/geometry.ts";
import { finiteNumber, type JsonRecord, recordValue, stringValue } from "./fieldChecks.ts";

/** The recorded fragments of one trade, in time order. */

const GAP_TOLERANCE_SECONDS = 0.25;
const SAME_MOMENT_SECONDS = 0.001;

/** What helpers have kept for one trade, as their manifests tell it. Times are epoch seconds. */
export interface Delivery {
  sessionId: string;
  segments: SegmentRef[];
  hasGaps: boolean;
  /** The part of the window that clips may show; absent: all of it, or as the session framed it. */
  region?: Rect;
  /** It may show a part of what the trader's region was to leave out. */
  mayShowPanel?: boolean;
  /** The sizes in points that the window had. */
  windowSizes?: Size[];
  manifestPath?: string;
  enteredAt?: number;
  exitedAt?: number;
  /** Found on disk: no helper has reported it. */
  isOrphan: boolean;
}

/** Ignores the pre-roll that a manifest tells: its fragments say where the entry lies. */
export const readManifest = (manifest: JsonRecord): Delivery => ({
  sessionId: stringValue(manifest.sessionId) ?? "",
  segments: parseSegmentRefs(manifest.segments),
  hasGaps: manifest.hasGaps === true,
  region: parseRegions(manifest.segments),
  mayShowPanel: recordsIn(manifest.segments).some(({ mayShowPanel }) => mayShowPanel === true),
  windowSizes: recordsIn(manifest.segments).flatMap(({ window }) => sizeSchema.safeParse(window).data ?? []),
  manifestPath: stringValue(manifest.manifestPath),
  enteredAt: finiteNumber(manifest.occurredAt),
  exitedAt: finiteNumber(manifest.exitOccurredAt),
  isOrphan: false,
});

/** Reads a manifest's list of fragments, and drops every entry that names no playable one. */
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
  const told = finiteNumber(raw.durationSeconds) ?? 0;
  const durationSeconds = told > 0 ? told : endedAt - startedAt;
  if (durationSeconds <= 0) return undefined;
  return { path, initializationPath, startedAt, endedAt, durationSeconds };
}

const recordsIn = (list: unknown): JsonRecord[] =>
  Array.isArray(list) ? list.map((entry) => recordValue(entry) ?? {}) : [];

const parseRegions = (segments: unknown): Rect | undefined =>
  recordsIn(segments)
    .map(({ region }) => effectiveRegion(regionRectSchema.safeParse(region).data))
    .reduce(shownInBoth, undefined);

/** What both may show: a clip has one region for all of its footage. */
export const shownInBoth = (one: Rect | undefined, other: Rect | undefined): Rect | undefined =>
  one && other ? (commonRect(one, other) ?? other) : (one ?? other);

/**
 * Both lists, each recorded moment once: a fragment copied into a clip's folder is still the same fragment. One that
 * was taken while it was being written gives way to the finished one.
 */
export function mergeSegmentRefs(owned: SegmentRef[], incoming: SegmentRef[]): SegmentRef[] {
  const missing = footageMissingFrom(owned, incoming);
  return [...owned.filter((known) => !missing.some((grown) => startTogether(known, grown))), ...missing].sort(
    byStart,
  );
}

export const footageMissingFrom = (owned: SegmentRef[], incoming: SegmentRef[]): SegmentRef[] =>
  incoming.filter((segment) => !owned.some((known) => holds(known, segment)));

const holds = (known: SegmentRef, other: SegmentRef) =>
  startTogether(known, other)
    ? known.endedAt >= other.endedAt - SAME_MOMENT_SECONDS
    : known.path === other.path;

const startTogether = (a: SegmentRef, b: SegmentRef) =>
  Math.abs(a.startedAt - b.startedAt) <= SAME_MOMENT_SECONDS;

export const detectGaps = (segments: SegmentRef[]): boolean =>
  buildMediaTimeline(segments, GAP_TOLERANCE_SECONDS).hasGaps;

const isPath = (value: unknown): value is string => typeof value === "string" && value !== "";

const byStart = (a: SegmentRef, b: SegmentRef) => a.startedAt - b.startedAt;
