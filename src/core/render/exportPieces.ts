import type { EditSegment } from "#model/editSegments.ts";
import { type OutputWindow, segmentOutputSeconds } from "#model/outputTime.ts";

/** How an export is divided: into chunks, one process each, and these into pieces, each read in one go. */

/** A stretch of the recording at one speed, placed on the export's clock. */
export interface PlayedStretch {
  /** Source seconds. */
  start: number;
  end: number;
  speed: number;
  /** The output second at which it begins. */
  outputStart: number;
}

/** Stretches that follow one another closely enough to be read in one go. */
export interface ExportPiece {
  stretches: PlayedStretch[];
  /** Whole frames, so that pieces join without a gap or a frame too many. */
  firstFrame: number;
  frames: number;
  frameRate: number;
}

const outputEnd = (stretch: PlayedStretch) => stretch.outputStart + segmentOutputSeconds(stretch);

/** The source seconds that the piece reads. */
export const sourceRange = ({ stretches }: ExportPiece): { start: number; end: number } => ({
  start: stretches[0]!.start,
  end: stretches.at(-1)!.end,
});

/** Where the piece plays in the export. */
export const pieceWindow = ({ firstFrame, frames, frameRate }: ExportPiece): OutputWindow => ({
  startSeconds: firstFrame / frameRate,
  endSeconds: (firstFrame + frames) / frameRate,
});

/** The output second of a source second; one inside a cut plays where the cut closes. */
export const outputSecondOf = ({ stretches }: ExportPiece, sourceSecond: number): number =>
  stretches.reduce(
    (output, { start, end, speed }) =>
      output + Math.min(end - start, Math.max(0, sourceSecond - start)) / speed,
    stretches[0]!.outputStart,
  );

export const framesOf = (pieces: readonly ExportPiece[]): number =>
  pieces.reduce((sum, { frames }) => sum + frames, 0);

/** The windows that play during a piece. */
export const windowsInPiece = (windows: readonly OutputWindow[], piece: ExportPiece): OutputWindow[] => {
  const { startSeconds, endSeconds } = pieceWindow(piece);
  return windows.filter((window) => window.endSeconds > startSeconds && window.startSeconds < endSeconds);
};

const MAX_CHUNK_SOURCE_SECONDS = 120;
/** Drawing and encoding a second costs about as much as reading this many. */
const OUTPUT_SECOND_WORK = 5;
/** Below this a process spends more on starting than on working. */
const MIN_CHUNK_WORK = 15;

const workOf = (segment: Pick<EditSegment, "start" | "end" | "speed">): number =>
  segment.end - segment.start + OUTPUT_SECOND_WORK * segmentOutputSeconds(segment);

const total = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** The export in about `count` chunks of like work, each as its pieces. */
export function cutIntoChunks(
  segments: readonly EditSegment[],
  frameRate: number,
  count: number,
): ExportPiece[][] {
  const chunkWork = Math.max(MIN_CHUNK_WORK, total(segments.map(workOf)) / count);
  const chunks: PlayedStretch[][] = [];
  let room = 0;
  for (const stretch of splitStretches(placeOnOutput(segments), chunkWork)) {
    const work = workOf(stretch);
    if (room < work / 2) {
      chunks.push([]);
      room = chunkWork;
    }
    chunks.at(-1)!.push(stretch);
    room -= work;
  }
  return chunks.map((stretches) => cutIntoPieces(stretches, frameRate)).filter((pieces) => pieces.length > 0);
}

export function placeOnOutput(segments: readonly EditSegment[]): PlayedStretch[] {
  let outputStart = 0;
  return segments.map(({ start, end, speed }) => {
    const stretch = { start, end, speed, outputStart };
    outputStart = outputEnd(stretch);
    return stretch;
  });
}

const splitStretches = (stretches: readonly PlayedStretch[], maxWork: number): PlayedStretch[] =>
  stretches.flatMap((stretch) => {
    const { start, end, speed, outputStart } = stretch;
    const parts = Math.ceil(Math.max(workOf(stretch) / maxWork, (end - start) / MAX_CHUNK_SOURCE_SECONDS));
    const length = (end - start) / parts;
    return Array.from({ length: parts }, (_, part) => ({
      start: start + part * length,
      end: start + (part + 1) * length,
      speed,
      outputStart: outputStart + (part * length) / speed,
    }));
  });

/** Reading on through a shorter cut costs less than opening the recording again behind it. */
const LONGEST_CUT_READ_THROUGH_SECONDS = 2;

export function cutIntoPieces(stretches: readonly PlayedStretch[], frameRate: number): ExportPiece[] {
  const runs: PlayedStretch[][] = [];
  for (const stretch of stretches) {
    const previous = runs.at(-1)?.at(-1);
    if (previous && stretch.start - previous.end <= LONGEST_CUT_READ_THROUGH_SECONDS)
      runs.at(-1)!.push(stretch);
    else runs.push([stretch]);
  }
  return runs
    .map((run) => {
      const firstFrame = Math.round(run[0]!.outputStart * frameRate);
      const frames = Math.round(outputEnd(run.at(-1)!) * frameRate) - firstFrame;
      return { stretches: run, firstFrame, frames, frameRate };
    })
    .filter(({ frames }) => frames > 0);
}
