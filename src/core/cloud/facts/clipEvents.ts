/*
 * Turns a clip's markers and the levels sampled from its chart into one list of labelled moments.
 * Both sources first become drafts on the clock of the recording. The drafts are then placed on
 * the clock of the uploaded file, sorted by it and cut to the maximum. Levels are followed per
 * trade, so that the level of one trade is not taken for a move of another's.
 */
import type { PnlReading } from "#contract/service/clips.ts";
import type { ClipMarker, LevelSample, ProtectiveLevel } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { mapSourceToOutput, roundSeconds } from "#model/editing/outputTime.ts";
import { formatPnlValue } from "#model/tradeFigures.ts";
import type { ClipTrade } from "#model/trades.ts";
import { serviceUnit } from "./pnlReading.ts";

const MAX_CLIP_EVENTS = 500;
const MAX_CLIP_EVENT_LABEL = 120;
/** The smallest change that counts as a move, for an instrument without a tick size. */
const LEVEL_NOISE_FLOOR = 0.01;
/**
 * Lets a change of exactly one tick pass in spite of floating point: 100.3 - 100.2 comes out
 * slightly below 0.1.
 */
const FLOOR_SLACK = 1e-9;

/** One moment of the trade, as the public clip page lists it. */
export interface ClipEvent {
  kind: string;
  /** In seconds of the file that the cloud holds; `source_seconds` are those of the recording. */
  at_seconds: number;
  source_seconds: number;
  label: string;
  amount: number | null;
  from_amount: number | null;
  unit: PnlReading["unit"] | null;
}

type Draft = Omit<ClipEvent, "at_seconds">;

export function deriveClipEvents(input: {
  markers?: readonly ClipMarker[] | undefined;
  levelTimeline?: readonly LevelSample[] | undefined;
  /** Those of a merged clip: each has levels of its own. */
  trades?: readonly Pick<ClipTrade, "shown">[] | undefined;
  tickSize?: number | null;
  /** What the uploaded file was cut with; none for the recording itself. */
  editSegments?: readonly EditSegment[] | undefined;
}): ClipEvent[] {
  const { markers = [], levelTimeline = [], trades, tickSize, editSegments } = input;
  // The filter also makes a copy, so the sort leaves the caller's array alone. A time that is not
  // finite would upset the comparison.
  const samples = levelTimeline
    .filter(({ atSeconds }) => Number.isFinite(atSeconds))
    .sort((one, other) => one.atSeconds - other.atSeconds);
  // The end is exclusive: where one trade is shown until 30 and the next from 30, a sample at 30
  // belongs to the next one alone.
  const samplesOf = ({ shown }: Pick<ClipTrade, "shown">) =>
    samples.filter(({ atSeconds }) => shown.some(({ start, end }) => start <= atSeconds && atSeconds < end));
  // Without `trades`, all samples form one timeline. An empty list of trades gives no level
  // events.
  const timelines = trades?.map(samplesOf) ?? [samples];
  const drafts = [
    ...markers.flatMap(markerDraft),
    ...LEVELS.flatMap((level) =>
      timelines.flatMap((timeline) => levelDrafts(level, timeline, tickSize || LEVEL_NOISE_FLOOR)),
    ),
  ];
  return drafts
    .flatMap((draft) => {
      const source_seconds = roundSeconds(Math.max(0, draft.source_seconds));
      // The edit is asked about the time before it was clamped. A marker at -2 is thus at 0 in the
      // recording, but is left out of an edited file unless a segment plays that time. A moment
      // that is played twice is listed where it first comes up.
      const at_seconds = editSegments?.length
        ? mapSourceToOutput(editSegments, draft.source_seconds)[0]?.outputSeconds
        : source_seconds;
      return at_seconds === undefined ? [] : { ...draft, source_seconds, at_seconds };
    })
    .sort((one, other) => one.at_seconds - other.at_seconds)
    .slice(0, MAX_CLIP_EVENTS);
}

const MARKER_LABELS: Partial<Record<ClipMarker["type"], string>> = {
  entry: "Entered the trade",
  add: "Added to the position",
  partial: "Closed part of the position",
  reversal: "Reversed the position",
  exit: "Exited",
};

function markerDraft({ type, offsetSeconds }: ClipMarker): Draft[] {
  const label = MARKER_LABELS[type];
  if (!label || !Number.isFinite(offsetSeconds)) return [];
  return [{ kind: type, source_seconds: offsetSeconds, label, amount: null, from_amount: null, unit: null }];
}

const LEVELS = [
  { field: "takeProfit", side: "take_profit", noun: "Take profit" },
  { field: "stopLoss", side: "stop_loss", noun: "Stop loss" },
] as const;

/** Small drifts add up against the level last reported, until together they are a move. */
function levelDrafts(level: (typeof LEVELS)[number], samples: LevelSample[], floor: number): Draft[] {
  const drafts: Draft[] = [];
  let reported: ProtectiveLevel | undefined;
  for (const sample of samples) {
    // A value that is not finite counts as no level, the same as a sample without one.
    const current = Number.isFinite(sample[level.field]?.value) ? sample[level.field] : undefined;
    // When a level goes, the one last reported supplies the unit of the event.
    const either = current ?? reported;
    if (!either || (current && reported && !hasMoved(reported, current, floor))) continue;
    const change = !current ? "cleared" : reported ? "moved" : "set";
    const amount = formatPnlValue(either.value, either.unit);
    const words = { cleared: "removed", moved: `moved to ${amount}`, set: `set at ${amount}` }[change];
    drafts.push({
      kind: `${level.side}_${change}`,
      source_seconds: sample.atSeconds,
      label: `${level.noun} ${words}`.slice(0, MAX_CLIP_EVENT_LABEL),
      amount: current?.value ?? null,
      from_amount: reported?.value ?? null,
      unit: serviceUnit(either.unit),
    });
    // Reached only after an event, so skipped drifts leave the reference as it was: with a floor
    // of 0.25, 100 then 100.2 is skipped, and 100.3 is a move from 100. After a removal nothing is
    // reported, and the next level is "set" again.
    reported = current;
  }
  return drafts;
}

/**
 * Another unit is a move even if the number stays the same.
 */
const hasMoved = (from: ProtectiveLevel, to: ProtectiveLevel, floor: number) =>
  from.unit !== to.unit || Math.abs(to.value - from.value) * (1 + FLOOR_SLACK) + FLOOR_SLACK * floor >= floor;
