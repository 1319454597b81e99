import type { ClipMarker, ClipRecord, SegmentRef } from "#model/clip.ts";
import { createEditPlan } from "#model/editing/defaultEditPlan.ts";
import {
  buildMediaTimeline,
  type MediaTimeline,
  mediaSecondsAt,
  momentAt,
  recordingBeganAt,
} from "#model/editing/mediaTimeline.ts";
import type { TradeSession } from "#model/trade.ts";
import { present } from "./fieldChecks.ts";
import { moveSamples, toMilliseconds } from "./timelines.ts";
import { exitMarker, markerType } from "./tradeClip.ts";

/**
 * Lays a clip on the footage that was really kept, which may begin early or late, have holes, or end before the exit.
 * Plan, markers and timelines all take their seconds from its media timeline.
 */

/** The record laid on this footage, with an edit that plays all of it as one stretch. */
export function layOnFootage(sessionId: string, clip: ClipRecord, segments: SegmentRef[]): ClipRecord {
  const timeline = buildMediaTimeline(segments);
  const durationSeconds = timeline.totalMediaSeconds;
  const momentOf = clockOf(clip);
  const place = (seconds: number) => secondsOn(timeline, momentOf(seconds));
  const placeMarker = ({ type, offsetSeconds }: ClipMarker): number => {
    if (type === "entry") return secondsOn(timeline, Date.parse(clip.openedAt) / 1000);
    if (type === "exit") return secondsOn(timeline, Date.parse(clip.closedAt) / 1000);
    return place(offsetSeconds);
  };
  const isRecorded = ({ type, offsetSeconds }: ClipMarker) =>
    type === "exit" || momentOf(offsetSeconds) <= timeline.lastEndedAt;
  const hasExit = clip.markers.some(({ type }) => type === "exit");
  const markers = (hasExit ? clip.markers : [...clip.markers, exitMarker(sessionId, 0)]).filter(isRecorded);
  return present({
    ...clip,
    segments,
    durationSeconds,
    markers: markers.map((marker) => ({ ...marker, offsetSeconds: placeMarker(marker) })),
    pnlTimeline: moveSamples(clip.pnlTimeline, place),
    levelTimeline: moveSamples(clip.levelTimeline, place),
    autoEdit: {
      sourceDurationSeconds: durationSeconds,
      estimatedDurationSeconds: durationSeconds,
      segments: [{ start: 0, end: durationSeconds, speed: 1, kind: "context" as const }],
    },
  });
}

/** The default edit of a closed trade, and the markers that go with it. */
export function planOverFootage(
  { openedAt, closedAt, events }: TradeSession,
  segments: SegmentRef[],
): Pick<ClipRecord, "autoEdit" | "markers"> {
  const timeline = buildMediaTimeline(segments);
  const place = (epochMs: number) => secondsOn(timeline, epochMs / 1000);
  const entry = place(openedAt);
  const exit = Math.max(entry, place(closedAt ?? openedAt));
  const { markers, ...autoEdit } = createEditPlan({
    preRollSeconds: entry,
    tradeDurationSeconds: exit - entry,
    postRollSeconds: timeline.totalMediaSeconds - exit,
    events: events.map((event) => ({ ...event, timestamp: place(event.timestamp) * 1000 })),
  });
  return { autoEdit, markers: markers.map((marker) => ({ ...marker, type: markerType(marker.type) })) };
}

const secondsOn = (timeline: MediaTimeline, moment: number): number =>
  Math.min(timeline.totalMediaSeconds, toMilliseconds(mediaSecondsAt(timeline, moment)));

/** Tells when a second of the clip was recorded: by its footage, or without any by the time of the trade's entry. */
function clockOf(clip: ClipRecord): (seconds: number) => number {
  const timeline = buildMediaTimeline(clip.segments);
  if (clip.segments.length > 0) return (seconds) => momentAt(timeline, seconds);
  return (seconds) => recordingBeganAt(clip) + seconds;
}
