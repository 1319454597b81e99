import { clamp } from "#model/clamp.ts";
import type {
  ClipMarker,
  ClipRecord,
  ClipUserEdit,
  MergeInfo,
  MergePart,
  PictureShape,
  RegionElement,
  StoredElement,
} from "#model/clip.ts";
import { overlayOfCaption } from "#model/editing/captionOverlay.ts";
import { notedPlacement } from "#model/editing/drawnEdit.ts";
import {
  type EditMode,
  type EditPlan,
  type EditSegment,
  MAX_AUTOMATIC_SPEED,
  validateEditSegments,
} from "#model/editing/editSegments.ts";
import { mergePartsOf, partCountOf } from "#model/editing/mergeRules.ts";
import { planOutputSeconds, roundSeconds } from "#model/editing/outputTime.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { framedRatio, haveSameShape, recordedRatioOf } from "#model/exporting/chartPlace.ts";
import { containedIn, FULL_SOURCE, type Rect, rectsMatch, rectWithin, type Size } from "#model/geometry.ts";
import { tickerOf, totalsOf } from "#model/trades.ts";
import { chartSizesOf, differentSizes } from "#model/windowSizes.ts";
import { MergeFailure } from "./mergeFailure.ts";

/** The library record of a merged clip: everything its source clips knew, laid out on the joined recording. */

export interface MergePlanInput {
  id: string;
  directory: string;
  /** In merge order, each with the measured length and size of its single-file recording. */
  parts: { clip: ClipRecord; probe: { durationSeconds: number; picture?: Size } }[];
  joined: {
    path: string;
    probe: { durationSeconds: number; width: number; height: number };
    join: "copy" | "normalized";
    sourceBytes: number;
  };
  camera?: { path: string } & JoinedCamera;
  now: string;
  warnings: string[];
}

type JoinedCamera = Required<Pick<MergeInfo, "filmed" | "voiced">>;

/** The stretch of the merged timeline that one selected clip occupies. */
interface Unit {
  clip: ClipRecord;
  part: MergePart;
  start: number;
  duration: number;
}

type Placed = { start: number; end: number };

/** Stretches that are no longer than this are dropped. */
const EPSILON = 1e-6;
const REGION_EPSILON = 0.001;
const NEEDS_PARTS = "A merge needs at least two clips";

const shortfallTolerance = (totalSeconds: number) => Math.max(0.5, totalSeconds * 0.01);
const usableLength = (seconds: number) => (Number.isFinite(seconds) ? Math.max(0, seconds) : 0);
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

export function planMergedClip(input: MergePlanInput): ClipRecord {
  const { joined, camera, now } = input;
  const clips = input.parts.map(({ clip, probe }) => ({ ...clip, recordedSize: probe.picture }));
  const joinedDuration = roundSeconds(joined.probe.durationSeconds);
  const parts = measuredParts(input.parts, joinedDuration);
  const units = unitsOf(clips, parts);
  const warnings = [...input.warnings, ...new Set(speedWarnings(units))];

  const first = clips[0]!;
  const region = joined.join === "copy" ? commonRegion(clips) : undefined;
  const { width, height } = joined.probe;
  const pnlTimeline = units.flatMap((unit) => samplesOf(unit, unit.clip.pnlTimeline));
  const levelTimeline = units.flatMap((unit) => samplesOf(unit, unit.clip.levelTimeline));
  const { layoutId: selectedLayoutId, aspect } = effectiveEdit(first);
  const webcam = camera && joinedLane(clips, camera);
  return {
    id: input.id,
    ...mergeScalars(parts, clips),
    durationSeconds: joinedDuration,
    segments: [],
    ...(pnlTimeline.length > 0 && { pnlTimeline }),
    ...(levelTimeline.length > 0 && { levelTimeline }),
    ...(camera && {
      webcamPath: camera.path,
      webcamOffsetSeconds: 0,
      webcamHasAudio: camera.voiced.length > 0,
    }),
    ...(region && { region }),
    ...(width > 0 && height > 0 && { recordedSize: { width, height } }),
    ...joinedWindows(clips, region),
    ...(first.layoutId && { layoutId: first.layoutId }),
    ...(clips.some(({ isFound }) => isFound) && { isFound: true }),
    vault: {
      directory: input.directory,
      adoptedAt: now,
      fileCount: camera ? 2 : 1,
      sourceBytes: joined.sourceBytes,
      cameraCopied: Boolean(camera),
    },
    merge: {
      mergedAt: now,
      parts,
      join: joined.join,
      ...(camera && { filmed: camera.filmed, voiced: camera.voiced }),
      ...(warnings.length > 0 && { warnings }),
    },
    rawPath: joined.path,
    template: first.template,
    markers: units.flatMap(markersOf),
    autoEdit: concatenatePlans(units, ({ autoEdit }) => autoEdit, joinedDuration, "automatic"),
    userEdit: {
      ...concatenatePlans(units, (clip) => effectiveEdit(clip).plan, joinedDuration, "user"),
      ...(selectedLayoutId && { selectedLayoutId }),
      ...carryEdits(units, framedRatio(joined.probe, region)),
      ...(webcam && { webcam }),
      ...(aspect && { aspect }),
      updatedAt: now,
    },
    status: "raw",
  };
}

/** The joined recording shows each window whole, or as its clip's region frames it. Absent if one size is unknown. */
function joinedWindows(clips: readonly ClipRecord[], region: Rect | undefined): Partial<ClipRecord> {
  const sizes = clips.map((clip) => (region ? clip.windowSizes : chartSizesOf(clip)) ?? []);
  return sizes.every((known) => known.length > 0) ? { windowSizes: differentSizes(sizes.flat()) } : {};
}

/**
 * Whether nobody has said of any of these clips if its video shows the camera. Then the merged clip keeps the pictures, and
 * shows them once somebody does: in its editor, or by a layout.
 */
export const isCameraUndecided = (clips: readonly ClipRecord[]): boolean =>
  clips.every((clip) => {
    const { camera, layoutId } = effectiveEdit(clip);
    return !layoutId && (!camera || !clip.webcamPath);
  });

/** The card that stands in the library while the merge runs. */
export function placeholderMergedClip(input: {
  id: string;
  directory: string;
  parts: ClipRecord[];
  now: string;
}): ClipRecord {
  const { id, directory, parts: clips, now } = input;
  const parts = laidEndToEnd(
    clips.flatMap(mergePartsOf).map((part) => ({ part, duration: usableLength(part.durationSeconds) })),
  );
  const scalars = mergeScalars(parts, clips);
  const first = clips[0]!;
  return {
    id,
    ...scalars,
    durationSeconds: roundSeconds(sum(parts.map((part) => part.durationSeconds))),
    segments: [],
    ...(first.layoutId && { layoutId: first.layoutId }),
    vault: { directory, adoptedAt: now, fileCount: 0, sourceBytes: 0, cameraCopied: false },
    merge: { mergedAt: now, parts, join: "copy" },
    template: first.template,
    markers: [],
    status: "rendering",
  };
}

function laidEndToEnd(lengths: { part: MergePart; duration: number }[]): MergePart[] {
  let offset = 0;
  return lengths.map(({ part, duration }) => {
    const placed = { ...part, offsetSeconds: roundSeconds(offset), durationSeconds: roundSeconds(duration) };
    offset = placed.offsetSeconds + placed.durationSeconds;
    return placed;
  });
}

/** Shares each recording's measured length among its trades. Fails when the joined recording is shorter than the sum. */
function measuredParts(sources: MergePlanInput["parts"], joinedDuration: number): MergePart[] {
  if (sources.length === 0) throw new MergeFailure(NEEDS_PARTS, "validate");
  const parts = laidEndToEnd(
    sources.flatMap(({ clip, probe }) => {
      const carried = mergePartsOf(clip);
      const measured = usableLength(probe.durationSeconds);
      const claimed = sum(carried.map((part) => usableLength(part.durationSeconds)));
      return carried.map((part) => ({
        part,
        duration:
          claimed > 0 ? (usableLength(part.durationSeconds) * measured) / claimed : measured / carried.length,
      }));
    }),
  );
  const last = parts.at(-1)!;
  const total = last.offsetSeconds + last.durationSeconds;
  const joined = usableLength(joinedDuration);
  if (joined < total - shortfallTolerance(total))
    throw new MergeFailure(
      `The joined recording is ${joined.toFixed(2)} s long but the clips add up to ${total.toFixed(2)} s, so footage is missing from it`,
      "join",
    );
  if (total > joined) last.durationSeconds = roundSeconds(Math.max(0, joined - last.offsetSeconds));
  return parts;
}

function unitsOf(clips: readonly ClipRecord[], parts: readonly MergePart[]): Unit[] {
  let next = 0;
  return clips.map((clip) => {
    const own = parts.slice(next, next + partCountOf(clip));
    next += own.length;
    const duration = roundSeconds(sum(own.map((part) => part.durationSeconds)));
    return { clip, part: own[0]!, start: own[0]!.offsetSeconds, duration };
  });
}

const speedWarnings = (units: readonly Unit[]): string[] =>
  units
    .filter(({ clip }) => clip.autoEdit?.segments.some(({ speed }) => speed > MAX_AUTOMATIC_SPEED))
    .map(({ part }) => `${tickerOf(part)}: automatic plan speed capped at ${MAX_AUTOMATIC_SPEED}x`);

/** Places a stretch of a clip on the merged timeline, within that clip. Nothing when too little is left of it. */
function place({ start, duration }: Unit, from: number, to: number): Placed | undefined {
  const onTimeline = (seconds: number) => roundSeconds(start + clamp(roundSeconds(seconds), 0, duration));
  const placed = { start: onTimeline(from), end: onTimeline(to) };
  return placed.end - placed.start > EPSILON ? placed : undefined;
}

function concatenatePlans(
  units: readonly Unit[],
  planOf: (clip: ClipRecord) => Pick<EditPlan, "segments"> | undefined,
  joinedDuration: number,
  mode: EditMode,
): EditPlan {
  const segments: EditSegment[] = units.flatMap((unit) => {
    const plan = planOf(unit.clip)?.segments ?? [];
    const whole: EditSegment = { start: 0, end: unit.duration, speed: 1, kind: "context" };
    return (plan.length > 0 ? plan : [whole]).flatMap(({ start, end, speed, kind }) => {
      const placed = place(unit, start, end);
      const capped = mode === "automatic" ? Math.min(speed, MAX_AUTOMATIC_SPEED) : speed;
      return placed ? [{ ...placed, speed: capped, kind }] : [];
    });
  });
  validateEditSegments(segments, joinedDuration, mode);
  return {
    sourceDurationSeconds: joinedDuration,
    estimatedDurationSeconds: roundSeconds(planOutputSeconds(segments)),
    segments,
  };
}

/** Texts and regions that the user placed on the source clips; cameras are joined into a track of their own. */
function carryEdits(
  units: readonly Unit[],
  joinedRatio: number,
): Pick<ClipUserEdit, "tracks" | "elements" | "overlays"> {
  const tracks: NonNullable<ClipUserEdit["tracks"]> = [];
  const elements: StoredElement[] = [];
  for (const [index, unit] of units.entries()) {
    const prefix = `p${index}-`;
    for (const track of unit.clip.userEdit?.tracks ?? [])
      if (track.kind === "element") tracks.push({ ...track, id: prefix + track.id });
    for (const element of unit.clip.userEdit?.elements ?? []) {
      const placed = place(unit, element.startSeconds, element.endSeconds);
      if (element.kind === "webcam" || !placed) continue;
      elements.push({
        ...(element.kind === "region" ? withPictures(element, unit.clip, joinedRatio) : element),
        id: prefix + element.id,
        trackId: prefix + element.trackId,
        startSeconds: placed.start,
        endSeconds: placed.end,
      });
    }
  }
  const overlays = elements.flatMap((element) =>
    element.kind === "text" ? [overlayOfCaption(element)] : [],
  );
  overlays.sort((a, b) => a.startSeconds - b.startSeconds || a.endSeconds - b.endSeconds);
  return { overlays, tracks, elements };
}

/** A region stays as it was placed, and says in which picture of its own clip that was. */
function withPictures(region: RegionElement, clip: ClipRecord, joinedRatio: number): RegionElement {
  const { template } = clip;
  const { pickedIn = { template, aspect: effectiveEdit(clip).aspect }, placedIn = pickedIn } = region;
  const ownRatio = recordedRatioOf(clip);
  if (haveSameShape(ownRatio, joinedRatio)) return { ...region, pickedIn, placedIn };
  // Recordings of different shapes were fitted into one picture.
  const place = containedIn(FULL_SOURCE, ownRatio, joinedRatio);
  const inJoined = (picture: PictureShape): PictureShape => ({
    ...picture,
    recording: rectWithin(place, picture.recording ?? FULL_SOURCE),
  });
  return { ...region, pickedIn: inJoined(pickedIn), placedIn: inJoined(placedIn) };
}

/**
 * The camera in the merged edit. It stands where the first clip that shows its camera in this layout had placed it. Its
 * lane bounds what is heard as well as what is seen, and reaches over both. Voices alone need none.
 */
function joinedLane(clips: readonly ClipRecord[], { filmed, voiced }: JoinedCamera): ClipUserEdit["webcam"] {
  if (filmed.length === 0 || isCameraUndecided(clips)) return undefined;
  const used = [...filmed, ...voiced];
  const { layoutId } = effectiveEdit(clips[0]!);
  const [placement] = clips.flatMap((clip) => {
    const { layoutId: own, camera } = effectiveEdit(clip);
    const isShown = clip.webcamPath && !camera?.hidden && own === layoutId;
    return isShown && camera?.placement ? [notedPlacement(clip, camera.placement)] : [];
  });
  return {
    startSeconds: Math.min(...used.map(({ start }) => start)),
    endSeconds: Math.max(...used.map(({ end }) => end)),
    ...(placement && { placement }),
  };
}

const isInside = ({ duration }: Unit, seconds: number) => seconds >= 0 && seconds < duration;

const markersOf = (unit: Unit, index: number): ClipMarker[] =>
  unit.clip.markers
    .filter(({ offsetSeconds }) => isInside(unit, offsetSeconds))
    .map((marker) => ({
      ...marker,
      id: `p${index}-${marker.id}`,
      offsetSeconds: roundSeconds(marker.offsetSeconds + unit.start),
    }));

const samplesOf = <T extends { atSeconds: number }>(unit: Unit, samples: readonly T[] = []): T[] =>
  samples
    .filter(({ atSeconds }) => isInside(unit, atSeconds))
    .map((sample) => ({ ...sample, atSeconds: roundSeconds(sample.atSeconds + unit.start) }));

/** The first trade names the clip; times and money span all of them. */
function mergeScalars(parts: MergePart[], clips: readonly ClipRecord[]) {
  const first = parts[0];
  const last = parts.at(-1);
  if (!first || !last) throw new MergeFailure(NEEDS_PARTS, "validate");
  const { symbol, side, quantity, takeProfit, stopLoss, levels, detectedEntryPrice } = first;
  const { detectedExitPrice } = last;
  return {
    symbol,
    side,
    quantity,
    ...(takeProfit && { takeProfit }),
    ...(stopLoss && { stopLoss }),
    ...(levels && { levels }),
    ...(detectedEntryPrice !== undefined && { detectedEntryPrice }),
    ...(detectedExitPrice !== undefined && { detectedExitPrice }),
    ...totalsOf(parts),
    hasGaps: clips.some((clip) => clip.hasGaps),
  };
}

/** Whether two clips are cropped alike, or both not at all. */
export function regionsMatch(a: Rect | undefined, b: Rect | undefined): boolean {
  return a && b ? rectsMatch(a, b, REGION_EPSILON) : a === b;
}

function commonRegion(clips: readonly ClipRecord[]): Rect | undefined {
  const region = clips[0]!.region;
  return region && clips.every((clip) => regionsMatch(clip.region, region)) ? { ...region } : undefined;
}
