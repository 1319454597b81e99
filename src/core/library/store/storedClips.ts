import { type ClipRecord, clipSchema, type ListedClip, templateSchema } from "#model/clip.ts";
import { isRecord } from "#model/isRecord.ts";

/** Fields that can be rebuilt, or lost, without losing the clip. */
const DISPENSABLE: readonly unknown[] = [
  "lastExport",
  "userEdit",
  "autoEdit",
  "detection",
  "verified",
  "pnlTimeline",
  "levelTimeline",
];

const STATUSES: readonly unknown[] = clipSchema.shape.status.options;
const MAX_ID_LENGTH = 512;

/** Tombstones of deleted clips. */
export function normaliseDeletedClipIds(stored: unknown): string[] {
  if (!Array.isArray(stored)) return [];
  const ids = stored.filter(
    (id): id is string => typeof id === "string" && id.length > 0 && id.length <= MAX_ID_LENGTH,
  );
  return [...new Set(ids)];
}

/** Nothing when it cannot be read. */
export function readStoredClip(entry: unknown): ClipRecord | undefined {
  if (!isRecord(entry)) return undefined;
  const record = migrateClip(entry);
  const whole = clipSchema.safeParse(record);
  if (whole.success) return whole.data;
  for (const { path } of whole.error.issues)
    if (DISPENSABLE.includes(path[0])) delete record[String(path[0])];
  return clipSchema.safeParse(record).data;
}

/** A clip without its long lists. */
export function readListedClip(entry: unknown): ListedClip | undefined {
  if (!isRecord(entry)) return undefined;
  const { segments, ...others } = entry;
  const clip = readStoredClip({ ...others, segments: [] });
  if (!clip) return undefined;
  const { markers: _markers, ...listed } = clip;
  return { ...listed, segments: { length: isRecord(segments) ? Number(segments.length) : 0 } };
}

/** Brings a record of any schema into today's form. */
function migrateClip(entry: Record<string, unknown>): Record<string, unknown> {
  const { entryPrice: _entry, exitPrice: _exit, segmentPaths, ...record } = entry;
  if (!Array.isArray(record.segments)) {
    record.segments = [];
    if (Array.isArray(segmentPaths) && segmentPaths.length > 0) noteIncompatibleFootage(record, segmentPaths);
  }
  if (typeof record.hasGaps !== "boolean") record.hasGaps = false;
  if (!Array.isArray(record.markers)) record.markers = [];
  if (!templateSchema.safeParse(record.template).success) record.template = "clean";
  if (!STATUSES.includes(record.status)) record.status = "raw";
  return record;
}

function noteIncompatibleFootage(record: Record<string, unknown>, segmentPaths: readonly unknown[]): void {
  record.hasGaps = true;
  const paths = segmentPaths.filter((path) => typeof path === "string" && path !== "");
  if (paths.length === 0) return;
  const note =
    "Recorded by an earlier Velmora build whose segment index is not compatible with fragmented MP4 capture. " +
    `The original files are still on disk: ${paths.join(", ")}`;
  const reason = record.failureReason;
  record.failureReason = typeof reason === "string" && reason ? `${reason} ${note}` : note;
  if (!record.exportPath && !record.rawPath) record.status = "failed";
}
