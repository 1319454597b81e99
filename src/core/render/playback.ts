import { type ExportPiece, pieceWindow } from "./exportPieces.ts";
import type { FilterGraph } from "./filterGraph.ts";
import { filterNumber } from "./filterText.ts";

/**
 * Plays footage on the export's clock. Seeking keeps the frames from the key frame on, so that a picture that stood
 * still when the cut begins is shown from its first frame.
 */

function play(
  graph: FilterGraph,
  path: string,
  options: { seek: number; speed: number; outputStart: number; frameRate: number },
): [source: string, filters: string[]] {
  const { seek, speed, outputStart, frameRate } = options;
  const start = filterNumber(outputStart);
  const input = graph.input(path, ["-noaccurate_seek", "-ss", filterNumber(seek)]);
  return [
    `${input}:v:0`,
    [`setpts=PTS/${filterNumber(speed)}+${start}/TB`, `fps=${frameRate}:start_time=${start}`],
  ];
}

/** The recording during a piece, sent through the filters: exactly the piece's frames. */
export function playRecording(
  graph: FilterGraph,
  path: string,
  piece: ExportPiece,
  filters: readonly string[],
): string {
  const { startSeconds, endSeconds } = pieceWindow(piece);
  const { start, speed, frameRate, frames } = piece;
  const [source, playing] = play(graph, path, { seek: start, speed, outputStart: startSeconds, frameRate });
  const holdLastFrame = `tpad=stop_mode=clone:stop_duration=${filterNumber(endSeconds - startSeconds)}`;
  return graph.chain([source], [...playing, holdLastFrame, `trim=end_frame=${frames}`, ...filters]);
}

/** The camera during a piece; none when it did not run then. */
export function playCamera(
  graph: FilterGraph,
  camera: { path: string; startSeconds: number; endSeconds: number },
  piece: ExportPiece,
  filters: readonly string[],
): string | undefined {
  const { speed, frameRate } = piece;
  const from = Math.max(piece.start, camera.startSeconds);
  const to = Math.min(piece.end, camera.endSeconds);
  if (to <= from) return undefined;
  const outputAt = (seconds: number) => pieceWindow(piece).startSeconds + (seconds - piece.start) / speed;
  const seek = from - camera.startSeconds;
  const [source, playing] = play(graph, camera.path, { seek, speed, outputStart: outputAt(from), frameRate });
  return graph.chain([source], [...playing, `trim=end=${filterNumber(outputAt(to))}`, ...filters]);
}
