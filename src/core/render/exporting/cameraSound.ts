import type { EditSegment } from "#model/editSegments.ts";
import type { OutputWindow } from "#model/outputTime.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import {
  decomposeAtempo,
  enableExpression,
  escapeFilterArgument,
  filterNumber,
} from "../programs/filterText.ts";

/** The camera's sound, the only sound of an export. */
export interface CameraSound {
  path: string;
  /** The source second at which the camera started; negative when it ran before the screen recording. */
  startSeconds: number;
  /** When it is heard; absent: always. */
  windows?: OutputWindow[];
}

/** Cuts and speeds the sound like the picture. It lasts exactly as long as the export. */
export function playCameraSound(
  graph: FilterGraph,
  { path, startSeconds, windows }: CameraSound,
  segments: readonly EditSegment[],
  outputSeconds: number,
): string {
  const seek = startSeconds < 0 ? ["-ss", filterNumber(-startSeconds)] : [];
  const input = graph.input(path, seek);
  const delay = startSeconds > 0 ? [`adelay=${Math.round(startSeconds * 1000)}:all=1`] : [];
  const parts = segments.map(({ start, end, speed }) =>
    graph.chain(
      [`${input}:a:0`],
      [
        "aresample=48000:async=1:first_pts=0",
        ...delay,
        "apad",
        `atrim=start=${filterNumber(start)}:end=${filterNumber(end)}`,
        "asetpts=PTS-STARTPTS",
        ...decomposeAtempo(speed).map((factor) => `atempo=${filterNumber(factor)}`),
      ],
    ),
  );
  const joined = graph.chain(parts, [`concat=n=${parts.length}:v=0:a=1`]);
  const silence = windows && escapeFilterArgument(`lt(${enableExpression(windows)},1)`);
  return graph.chain(
    [joined],
    [
      "apad",
      `atrim=end=${filterNumber(outputSeconds)}`,
      "asetpts=N/SR/TB",
      ...(silence ? [`volume=volume=0:enable=${silence}`] : []),
    ],
  );
}
