import { clamp } from "../clamp.ts";
import { plainNumber } from "../tradeFigures.ts";
import { tickerOf } from "../trades.ts";
import type { ClipEditSegmentKind, EditPlan, EditSegment } from "./editSegments.ts";

/**
 * The edit of a freshly captured clip: the whole recording once, in real time, cut into segments that show
 * where the trade's moments lie.
 */

export interface PlanEvent {
  id: string;
  type: "entry" | "add" | "partial" | "reversal" | "close";
  /** Epoch milliseconds. */
  timestamp: number;
  symbol: string;
  /** For a reversal, the side the position flipped to. */
  direction: "long" | "short";
  /** For a reversal, the new position's size. */
  quantity: number;
}

export interface PlanMarker {
  id: string;
  type: PlanEvent["type"];
  /** Source seconds. */
  offsetSeconds: number;
  label: string;
}

export interface EditPlanInput {
  /** From the entry to the exit. */
  tradeDurationSeconds: number;
  preRollSeconds: number;
  postRollSeconds: number;
  events: readonly PlanEvent[];
}

/** Where windows overlap, the later kind of this list names the merged stretch. */
const KIND_PRIORITY = ["setup", "entry", "add", "partial", "exit", "reversal"] as const;
type HighlightKind = (typeof KIND_PRIORITY)[number];

interface HighlightWindow {
  start: number;
  end: number;
  kind: HighlightKind;
}

const SETUP_SECONDS = 4;
const ENTRY_LEAD_SECONDS = 1.5;
const ENTRY_TAIL_SECONDS = 2.5;
const ACTION_LEAD_SECONDS = 1.25;
const ACTION_TAIL_SECONDS = 1.75;
const EXIT_LEAD_SECONDS = 2;
const EXIT_TAIL_SECONDS = 2;
const EPSILON = 1e-9;

export function createEditPlan(input: EditPlanInput): EditPlan & { markers: PlanMarker[] } {
  for (const name of ["tradeDurationSeconds", "preRollSeconds", "postRollSeconds"] as const)
    if (!Number.isFinite(input[name]) || input[name] < 0)
      throw new RangeError(`${name} must be a finite, non-negative number`);

  const entryAt = input.preRollSeconds;
  const exitAt = entryAt + input.tradeDurationSeconds;
  const sourceDurationSeconds = exitAt + input.postRollSeconds;
  const placed = placeEvents(input.events, entryAt, sourceDurationSeconds);
  const markers = placed.map(({ event, offsetSeconds }) => ({
    id: `marker-${event.id}`,
    type: event.type,
    offsetSeconds,
    label: markerLabel(event),
  }));
  const windows = highlightWindows(placed, entryAt, exitAt, sourceDurationSeconds);
  const segments = joinNeighbours(fillTimeline(mergeWindows(windows), sourceDurationSeconds));
  const estimatedDurationSeconds = segments.reduce(
    (sum, { start, end, speed }) => sum + (end - start) / speed,
    0,
  );
  return { sourceDurationSeconds, estimatedDurationSeconds, segments, markers };
}

function markerLabel(event: PlanEvent): string {
  if (event.type === "reversal") return reversalMarkerLabel(event);
  const action = { entry: "Entry", add: "Add", partial: "Partial", close: "Exit" }[event.type];
  return `${tickerOf(event)} · ${action} ${plainNumber(event.quantity)} · ${directionLabel(event)}`;
}

export function reversalMarkerLabel(event: Pick<PlanEvent, "symbol" | "direction" | "quantity">): string {
  return `${tickerOf(event)} · Reversal · ${directionLabel(event)} ${plainNumber(event.quantity)}`;
}

const directionLabel = (event: Pick<PlanEvent, "direction">) =>
  event.direction === "long" ? "Long" : "Short";

interface PlacedEvent {
  event: PlanEvent;
  offsetSeconds: number;
}

function placeEvents(events: readonly PlanEvent[], entryAt: number, sourceEnd: number): PlacedEvent[] {
  for (const event of events)
    if (!Number.isFinite(event.timestamp)) throw new RangeError(`Event ${event.id} has an invalid timestamp`);
  const ordered = [...events].sort((a, b) => a.timestamp - b.timestamp);
  const anchor = (ordered.find(({ type }) => type === "entry") ?? ordered[0])?.timestamp ?? 0;
  return ordered.map((event) => ({
    event,
    offsetSeconds: clamp(entryAt + (event.timestamp - anchor) / 1000, 0, sourceEnd),
  }));
}

function highlightWindows(
  placed: readonly PlacedEvent[],
  entryAt: number,
  exitAt: number,
  sourceEnd: number,
): HighlightWindow[] {
  const windows: HighlightWindow[] = [];
  const add = (kind: HighlightKind, from: number, to: number) => {
    const [start, end] = [clamp(from, 0, sourceEnd), clamp(to, 0, sourceEnd)];
    if (end - start > EPSILON) windows.push({ start, end, kind });
  };

  const setupEnd = Math.max(0, entryAt - ENTRY_LEAD_SECONDS);
  add("setup", setupEnd - SETUP_SECONDS, setupEnd);
  add("entry", entryAt - ENTRY_LEAD_SECONDS, entryAt + ENTRY_TAIL_SECONDS);
  add("exit", exitAt - EXIT_LEAD_SECONDS, exitAt + EXIT_TAIL_SECONDS);
  for (const { event, offsetSeconds: at } of placed) {
    const here = placed.filter(({ offsetSeconds }) => Math.abs(offsetSeconds - at) <= EPSILON);
    const flips = (["close", "entry"] as const).every((type) =>
      here.some((other) => other.event.type === type),
    );
    if (flips) add("reversal", at - EXIT_LEAD_SECONDS, at + ENTRY_TAIL_SECONDS);
    else if (event.type === "entry") add("entry", at - ENTRY_LEAD_SECONDS, at + ENTRY_TAIL_SECONDS);
    else if (event.type === "close") add("exit", at - EXIT_LEAD_SECONDS, at + EXIT_TAIL_SECONDS);
    else add(event.type, at - ACTION_LEAD_SECONDS, at + ACTION_TAIL_SECONDS);
  }
  return windows;
}

const priority = ({ kind }: HighlightWindow) => KIND_PRIORITY.indexOf(kind);

/** Joins overlapping windows; windows that only touch stay apart. */
function mergeWindows(windows: readonly HighlightWindow[]): HighlightWindow[] {
  const merged: HighlightWindow[] = [];
  const ordered = [...windows].sort(
    (a, b) => a.start - b.start || a.end - b.end || priority(b) - priority(a),
  );
  for (const window of ordered) {
    const previous = merged.at(-1);
    if (!previous || window.start >= previous.end - EPSILON) {
      merged.push({ ...window });
      continue;
    }
    previous.end = Math.max(previous.end, window.end);
    if (priority(window) > priority(previous)) previous.kind = window.kind;
  }
  return merged;
}

function fillTimeline(windows: readonly HighlightWindow[], sourceEnd: number): EditSegment[] {
  const segments: EditSegment[] = [];
  const play = (start: number, end: number, kind: ClipEditSegmentKind) => {
    if (end - start > EPSILON) segments.push({ start, end, speed: 1, kind });
  };
  let cursor = 0;
  for (const { start, end, kind } of windows) {
    play(cursor, start, "context");
    play(start, end, kind);
    cursor = end;
  }
  play(cursor, sourceEnd, "context");
  return segments;
}

function joinNeighbours(segments: readonly EditSegment[]): EditSegment[] {
  const joined: EditSegment[] = [];
  for (const segment of segments) {
    const previous = joined.at(-1);
    if (previous?.kind === segment.kind && Math.abs(segment.start - previous.end) <= EPSILON)
      previous.end = segment.end;
    else joined.push({ ...segment });
  }
  return joined;
}
