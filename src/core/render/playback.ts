import { type ExportPiece, outputSecondOf, pieceWindow, sourceRange } from "./exportPieces.ts";
import type { FilterGraph } from "./filterGraph.ts";
import { filterNumber } from "./filterText.ts";

/** Plays footage on the export's clock: cut, sped and at the export's frame rate. */

/** The recording during a piece, sent through the filters: exactly the piece's frames. */
export function playRecording(
  graph: FilterGraph,
  path: string,
  piece: ExportPiece,
  filters: readonly string[],
): string {
  const { startSeconds, endSeconds } = pieceWindow(piece);
  const [source, playing] = play(graph, { path, startSeconds: 0 }, piece, sourceRange(piece).start);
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
  const from = Math.max(range.start, camera.startSeconds);
  const to = Math.min(range.end, camera.endSeconds);
  if (to <= from) return undefined;
  const [source, playing] = play(graph, camera, piece, from);
  return graph.chain(
    [source],
    [...playing, `trim=end=${filterNumber(outputSecondOf(piece, to))}`, ...filters],
  );
}

/**
 * Opens a file that began at `startSeconds` of the recording, so that it plays from the source second `from` on. The
 * frames since the key frame before it stay: all fall on the first moment, where the last of them is shown, so that a
 * picture that stood still there is not missing. The same closes the cuts.
 */
function play(
  graph: FilterGraph,
  { path, startSeconds }: { path: string; startSeconds: number },
  piece: ExportPiece,
  from: number,
): [source: string, filters: string[]] {
  const input = graph.input(path, ["-noaccurate_seek", "-ss", filterNumber(from - startSeconds)]);
  const clock = piece.stretches.map(({ start, end, speed }) => {
    const passed = `clip(T${signed(from - start)},0,${filterNumber(end - start)})`;
    return `${passed}/${filterNumber(speed)}`;
  });
  const outputStart = filterNumber(piece.stretches[0]!.outputStart);
  const firstFrame = Math.round(outputSecondOf(piece, from) * piece.frameRate);
  return [
    `${input}:v:0`,
    [
      `setpts='(${[outputStart, ...clock].join("+")})/TB'`,
      `fps=${piece.frameRate}:start_time=${filterNumber(firstFrame / piece.frameRate)}`,
    ],
  ];
}

const signed = (value: number) => (value < 0 ? filterNumber(value) : `+${filterNumber(value)}`);
