import type { ClipRecord } from "#model/clip.ts";
import type { EditPlan } from "#model/editing/editSegments.ts";
import { sameData } from "#model/sameData.ts";

const FINGERPRINTED = [
  "userEdit",
  "autoEdit",
  "template",
  "markers",
  "symbol",
  "side",
  "quantity",
  "pnl",
  "pnlUnit",
  "takeProfit",
  "stopLoss",
  "levels",
  "pnlTimeline",
  "levelTimeline",
  "region",
  "webcamOffsetSeconds",
  "webcamHasAudio",
] as const satisfies (keyof ClipRecord)[];

export type FingerprintedClip = Pick<ClipRecord, (typeof FINGERPRINTED)[number] | "layoutId">;

/**
 * A text that two clips share exactly when they hold the same edit. It is stored beside a saved cloud project
 * and compared again by other computers, so its form must never change.
 */
export function cloudEditFingerprint(clip: FingerprintedClip): string {
  const edit: Record<string, unknown> = { layoutId: clip.userEdit?.selectedLayoutId ?? clip.layoutId };
  for (const field of FINGERPRINTED) edit[field] = clip[field];
  return JSON.stringify(canonical(edit));
}

/** Fields in which two fingerprints of one edit may differ, at any depth. */
const NO_PART_OF_THE_EDIT = [
  // A clip's ticker is the same on all computers, whatever edit they hold.
  ...["symbol", "instrument"],
  // The length follows from the segments, and is rounded here, but not in the cloud.
  "estimatedDurationSeconds",
];

/** Whether two fingerprints are of the same edit, `beside` these fields. */
export function isSameEdit(
  one: string | undefined,
  other: string | undefined,
  beside: readonly string[] = [],
): boolean {
  if (one === other || one === undefined || other === undefined) return one === other;
  const left = [...NO_PART_OF_THE_EDIT, ...beside];
  const editIn = (text: string) => {
    const clip = JSON.parse(text, (name, value) => (left.includes(name) ? undefined : value));
    // The cloud has fewer of a long clip's readings.
    delete clip.pnlTimeline;
    // An edit names its own layout.
    if (clip.userEdit) delete clip.layoutId;
    // The cloud has a plan for every clip: without one, the whole recording.
    if (isWholeRecording(clip.autoEdit)) delete clip.autoEdit;
    return clip;
  };
  return sameData(editIn(one), editIn(other));
}

const isWholeRecording = (plan: Partial<EditPlan> | undefined): boolean =>
  sameData(plan, {
    segments: [{ start: 0, end: plan?.sourceDurationSeconds, speed: 1, kind: "context" }],
    sourceDurationSeconds: plan?.sourceDurationSeconds,
  });

/** Facts of the recording that travel in the clip's `autoEdit`: the service refuses a new field beside the others. */
export const CARRIED_FIELDS = [
  "merge",
  "continuesClipId",
  "windowSizes",
  "filmed",
  "voiced",
  "awaitsLook",
  "lookedAt",
] as const;

const NO_EDIT: readonly string[] = ["updatedAt", "createdAt", "posted", ...CARRIED_FIELDS];

function canonical(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonical);
  if (typeof value !== "object" || value === null) return value;
  const fields = Object.entries(value)
    .filter(([name, field]) => field !== undefined && !NO_EDIT.includes(name))
    .sort(([one], [other]) => compareNames(one, other));
  return Object.fromEntries(fields.map(([name, field]) => [name, canonical(field)]));
}

/** Letters first, case last ("levels" before "levelTimeline"); unlike a locale's order the same everywhere. */
function compareNames(one: string, other: string): number {
  return compareUnits(one.toLowerCase(), other.toLowerCase()) || -compareUnits(one, other);
}

const compareUnits = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
