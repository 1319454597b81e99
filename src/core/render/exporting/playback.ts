import type { FilterGraph } from "../programs/filterGraph.ts";
import { filterNumber } from "../programs/filterText.ts";
import { type ExportPiece, outputSecondOf, pieceWindow, sourceRange } from "./exportPieces.ts";

/** Plays footage on the export's clock: cut, sped and at the export's frame rate. */

/** The recording during a piece, sent through the filters: exactly the piece's frames. */
export function playRecording(
  graph: FilterGraph,
  path: string,
  piece: ExportPiece,
  filters: readonly string[],
): string {
  const { startSeconds, endSeconds } = pieceWindow(piece);
  const [source, playing] = play(graph, { path, startSeconds: 0 }, piece, sourceRange(piece));
  const holdLastFrame = `tpad=stop_mode=clone:stop_duration=${filterNumber(endSeconds - startSeconds)}`;
  return graph.chain([source], [...playing, holdLastFrame, `trim=end_frame=${piece.frames}`, ...filters]);
}

/** The camera during a piece; none when it did not run then. */
export function playCamera(
  graph: FilterGraph,
  camera: { path: string; startSeconds: number; endSeconds: number },
  piece: ExportPiece,
  filters: readonly string[],
): string | undefined {
  const range = sourceRange(piece);
  const start = Math.max(range.start, camera.startSeconds);
  const end = Math.min(range.end, camera.endSeconds);
  if (end <= start) return undefined;
  const [source, playing] = play(graph, camera, piece, { start, end });
  const stop = `trim=end=${filterNumber(outputSecondOf(piece, end))}`;
  return graph.chain([source], [...playing, stop, ...filters]);
}

/** Read before a cut, so that a picture that stood still when the cut begins is there from its first frame. */
const LEAD_IN_SECONDS = 1;
/** Read behind it. Without an end ffmpeg would go on reading after the piece is full. */
const LEAD_OUT_SECONDS = 0.5;

/**
 * Opens a file that began at `startSeconds` of the recording and plays the given source seconds. All frames of the
 * lead-in fall on the first moment, where the last of them is shown; the same closes the cuts.
 */
function play(
  graph: FilterGraph,
  { path, startSeconds }: { path: string; startSeconds: number },
  piece: ExportPiece,
  range: { start: number; end: number },
): [source: string, filters: string[]] {
  const from = Math.max(startSeconds, range.start - LEAD_IN_SECONDS);
  const length = range.end + LEAD_OUT_SECONDS - from;
  const seek = ["-ss", filterNumber(from - startSeconds), "-t", filterNumber(length)];
  const input = graph.input(path, seek);
  const clock = piece.stretches.map(({ start, end, speed }) => {
    const passed = `clip(T${signed(from - start)},0,${filterNumber(end - start)})`;
    return `${passed}/${filterNumber(speed)}`;
  });
  const outputStart = filterNumber(piece.stretches[0]!.outputStart);
  const firstFrame = Math.round(outputSecondOf(piece, range.start) * piece.frameRate);
  return [
    `${input}:v:0`,
    [
      `setpts='(${[outputStart, ...clock].join("+")})/TB'`,
      `fps=${piece.frameRate}:start_time=${filterNumber(firstFrame / piece.frameRate)}`,
    ],
  ];
}

const signed = (value: number) => (value < 0 ? filterNumber(value) : `+${filterNumber(value)}`);
