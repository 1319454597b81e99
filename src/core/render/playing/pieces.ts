import { clamp } from "#model/clamp.ts";
import { withHoles } from "#model/editing/cameraClock.ts";
import type { MediaGap } from "#model/editing/mediaTimeline.ts";
import { type OutputWindow, segmentOutputSeconds } from "#model/editing/outputTime.ts";
import type { SourceRange } from "#model/effectiveEdit.ts";

/** An edit placed on the output's clock. Picture, sound and everything drawn take their times from here. */

export type { SourceRange };

/** A stretch of the recording at one speed. */
export interface PlayedStretch extends SourceRange {
  speed: number;
  /** The output second at which it begins. */
  outputStart: number;
}

/** Some frames of an edit that follow one another, or all of them. Frame n shows the output second n / frameRate. */
export interface Piece {
  /** All stretches of the edit, also those outside these frames. */
  stretches: readonly PlayedStretch[];
  frameRate: number;
  firstFrame: number;
  frames: number;
}

/** The first frame that lies at or behind an output second. */
export const frameAt = (seconds: number, frameRate: number): number =>
  Math.max(0, Math.ceil(seconds * frameRate - 1e-6));

export const outputEnd = (stretch: PlayedStretch): number =>
  stretch.outputStart + segmentOutputSeconds(stretch);

export const pieceSeconds = ({ frames, frameRate }: Piece): number => frames / frameRate;

export function placeOnOutput(
  segments: readonly Omit<PlayedStretch, "outputStart">[],
  frameRate: number,
): Piece {
  let outputStart = 0;
  const stretches = segments.map(({ start, end, speed }) => {
    const stretch = { start, end, speed, outputStart };
    outputStart = outputEnd(stretch);
    return stretch;
  });
  return { stretches, frameRate, firstFrame: 0, frames: Math.max(1, frameAt(outputStart, frameRate)) };
}

/** The same frames on the clock of the camera, which ran on through the recording's holes. */
export function throughHoles(piece: Piece, holes: readonly MediaGap[]): Piece {
  const stretches = piece.stretches.flatMap((stretch) => {
    const { start, end, speed, outputStart } = stretch;
    const behind = holes.map((hole) => hole.mediaOffsetSeconds).filter((at) => at > start && at < end);
    return [start, ...behind].map((from, index) => ({
      start: withHoles(holes, from),
      end: withHoles(holes, from) + (behind[index] ?? end) - from,
      speed,
      outputStart: outputStart + (from - start) / speed,
    }));
  });
  return { ...piece, stretches };
}

/** When a range of the recording plays. That is one window, as a cut leaves no gap; an empty one when all is cut. */
export function outputWindowOf({ stretches }: Piece, range: SourceRange): OutputWindow {
  const playedUntil = (second: number) =>
    stretches.reduce((sum, { start, end, speed }) => sum + clamp(second - start, 0, end - start) / speed, 0);
  return { startSeconds: playedUntil(range.start), endSeconds: playedUntil(range.end) };
}

export const playsAnyOf = (edit: Piece, ranges: readonly SourceRange[]): boolean =>
  ranges.some((range) =>
    edit.stretches.some(({ start, end }) => Math.min(end, range.end) - Math.max(start, range.start) > 1e-9),
  );

/** The frames of a piece that show a range of the recording, if any do. */
export function framesShowing(piece: Piece, range: SourceRange): Piece | undefined {
  const { startSeconds, endSeconds } = outputWindowOf(piece, range);
  const firstFrame = Math.max(piece.firstFrame, frameAt(startSeconds, piece.frameRate));
  const endFrame = Math.min(piece.firstFrame + piece.frames, frameAt(endSeconds, piece.frameRate));
  return endFrame > firstFrame ? { ...piece, firstFrame, frames: endFrame - firstFrame } : undefined;
}

/** The frames that one stretch gives to a piece. */
export interface Shot {
  firstFrame: number;
  frames: number;
  /** The source seconds that its first and its last frame show, and those from one frame to the next. */
  first: number;
  last: number;
  step: number;
}

export function shotsOf({ stretches, frameRate, ...piece }: Piece): Shot[] {
  const endOfPiece = piece.firstFrame + piece.frames;
  return stretches.flatMap((stretch) => {
    const firstFrame = Math.max(piece.firstFrame, frameAt(stretch.outputStart, frameRate));
    const endOfStretch = stretch === stretches.at(-1) ? endOfPiece : frameAt(outputEnd(stretch), frameRate);
    const frames = Math.min(endOfPiece, endOfStretch) - firstFrame;
    const first = stretch.start + (firstFrame / frameRate - stretch.outputStart) * stretch.speed;
    const step = stretch.speed / frameRate;
    return frames > 0 ? [{ firstFrame, frames, first, last: first + (frames - 1) * step, step }] : [];
  });
}

/** Drawing and encoding one second takes about as long as reading this many. */
const OUTPUT_SECOND_WORK = 5;
/** A second process for less than this costs more than it saves. */
const MIN_CHUNK_WORK = 40;
/** An encoder that gets fewer frames stores them in another order, and such chunks cannot be joined. */
const MIN_CHUNK_FRAMES = 8;

/** Whether a part of it plays so fast that reading is more work than drawing and encoding. */
export const waitsForReading = (piece: Piece): boolean =>
  shotsOf(piece).some(({ step }) => step * piece.frameRate > OUTPUT_SECOND_WORK);

/** A long export has two chunks for each process, so that one with an easy chunk goes on with another. */
function chunkCount(work: number, processes: number): number {
  const worthwhile = Math.max(1, Math.round(work / MIN_CHUNK_WORK));
  return worthwhile >= 4 * processes ? 2 * processes : Math.min(worthwhile, processes);
}

/** The edit in pieces of like work, one for each ffmpeg run. */
export function cutIntoChunks(edit: Piece, processes: number): Piece[] {
  const shots = shotsOf(edit);
  const workPerFrame = ({ step }: Shot) => step + OUTPUT_SECOND_WORK / edit.frameRate;
  const work = shots.reduce((sum, shot) => sum + shot.frames * workPerFrame(shot), 0);
  const frameAfter = (wanted: number) => {
    let left = wanted;
    for (const shot of shots) {
      if (left < shot.frames * workPerFrame(shot))
        return shot.firstFrame + Math.round(left / workPerFrame(shot));
      left -= shot.frames * workPerFrame(shot);
    }
    return edit.frames;
  };
  const count = chunkCount(work, processes);
  return cutAt(
    edit,
    Array.from({ length: count }, (_, chunk) => frameAfter((work * chunk) / count)),
  );
}

/** As `cutIntoChunks`, but also cuts between stretches: each is in a file of its own, and few pieces then need two. */
export function cutBetweenFiles(edit: Piece, processes: number): Piece[] {
  const shots = [...shotsOf(edit), ...cutIntoChunks(edit, processes)];
  return cutAt(
    edit,
    shots.map(({ firstFrame }) => firstFrame).sort((a, b) => a - b),
  );
}

function cutAt(edit: Piece, frames: readonly number[]): Piece[] {
  const starts = [0];
  for (const start of frames)
    if (Math.min(start - starts.at(-1)!, edit.frames - start) >= MIN_CHUNK_FRAMES) starts.push(start);
  return starts.map((firstFrame, index) => ({
    ...edit,
    firstFrame,
    frames: (starts[index + 1] ?? edit.frames) - firstFrame,
  }));
}
