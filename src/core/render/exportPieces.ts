import type { EditSegment } from "#model/editSegments.ts";
import { type OutputWindow, segmentOutputSeconds } from "#model/outputTime.ts";

/** A stretch of the edit that one graph draws from beginning to end. */
export interface ExportPiece {
  /** Source seconds. */
  start: number;
  end: number;
  speed: number;
  /** Whole frames of the export, so that pieces join without a gap or a frame too many. */
  firstFrame: number;
  frames: number;
  frameRate: number;
}

/** Where the piece plays in the export. */
export const pieceWindow = ({ firstFrame, frames, frameRate }: ExportPiece): OutputWindow => ({
  startSeconds: firstFrame / frameRate,
  endSeconds: (firstFrame + frames) / frameRate,
});

export const totalFrames = (pieces: readonly ExportPiece[]): number =>
  pieces.reduce((sum, { frames }) => sum + frames, 0);

/** Bounds the work of one process, and lets a long segment spread over several. */
export const CHUNK_LIMITS = { sourceSeconds: 120, outputSeconds: 15 } as const;
export const NO_LIMITS = { sourceSeconds: Infinity, outputSeconds: Infinity } as const;

export function cutIntoPieces(
  segments: readonly EditSegment[],
  frameRate: number,
  limits: { sourceSeconds: number; outputSeconds: number },
): ExportPiece[] {
  const pieces: ExportPiece[] = [];
  let outputSeconds = 0;
  let firstFrame = 0;
  for (const segment of segments) {
    const { start, end, speed } = segment;
    const output = segmentOutputSeconds(segment);
    const parts = Math.max(
      1,
      Math.ceil((end - start) / limits.sourceSeconds),
      Math.ceil(output / limits.outputSeconds),
    );
    for (let part = 0; part < parts; part++) {
      const lastFrame = Math.round((outputSeconds + (output * (part + 1)) / parts) * frameRate);
      const at = (index: number) => start + ((end - start) * index) / parts;
      const frames = lastFrame - firstFrame;
      if (frames > 0)
        pieces.push({ start: at(part), end: at(part + 1), speed, firstFrame, frames, frameRate });
      firstFrame = lastFrame;
    }
    outputSeconds += output;
  }
  return pieces;
}

/** The windows that play during a piece. */
export const windowsInPiece = (windows: readonly OutputWindow[], piece: ExportPiece): OutputWindow[] => {
  const { startSeconds, endSeconds } = pieceWindow(piece);
  return windows.filter((window) => window.endSeconds > startSeconds && window.startSeconds < endSeconds);
};
