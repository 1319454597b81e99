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

/** Drawing and encoding a second costs about as much as reading this many. */
const OUTPUT_SECOND_WORK = 5;
/** A second process for less than this costs more than it saves. */
const MIN_CHUNK_WORK = 40;
/** A chunk may miss its share by this part of it, so that no sliver is cut off a stretch. */
const CHUNK_SLACK = 0.05;

const workOf = (segment: Pick<EditSegment, "start" | "end" | "speed">): number =>
  segment.end - segment.start + OUTPUT_SECOND_WORK * segmentOutputSeconds(segment);

/** Enough chunks for the processes and no more than pay off; a long export has two for each, as none is foreseen exactly. */
function chunkCount(work: number, processes: number): number {
  const worthwhile = Math.max(1, Math.round(work / MIN_CHUNK_WORK));
  return worthwhile >= 2 * processes ? 2 * processes : Math.min(worthwhile, processes);
}

/** The export in chunks of like work, each as its pieces. */
export function cutIntoChunks(
  segments: readonly EditSegment[],
  frameRate: number,
  processes: number,
): ExportPiece[][] {
  const work = segments.reduce((sum, segment) => sum + workOf(segment), 0);
  const chunkWork = work / chunkCount(work, processes);
  const slack = CHUNK_SLACK * chunkWork;
  const chunks: PlayedStretch[][] = [[]];
  let room = chunkWork;
  const startChunk = () => {
    chunks.push([]);
    room += chunkWork;
  };
  for (const stretch of placeOnOutput(segments)) {
    let rest = stretch;
    while (workOf(rest) > room + slack) {
      const [fitting, later] = splitStretch(rest, room / workOf(rest));
      chunks.at(-1)!.push(fitting);
      room = 0;
      startChunk();
      rest = later;
    }
    chunks.at(-1)!.push(rest);
    room -= workOf(rest);
    if (room < slack) startChunk();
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

function splitStretch(stretch: PlayedStretch, share: number): [PlayedStretch, PlayedStretch] {
  const { start, end, speed, outputStart } = stretch;
  const middle = start + share * (end - start);
  return [
    { ...stretch, end: middle },
    { ...stretch, start: middle, outputStart: outputStart + (middle - start) / speed },
  ];
}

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
