import type { ClipRecord } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import type { Size } from "#model/geometry.ts";
import type { TextPainter } from "../drawing/textPictures.ts";
import type { Video } from "../playing/media.ts";
import { type Piece, playsAnyOf } from "../playing/pieces.ts";
import type { WorkFiles } from "../programs/filterGraph.ts";
import type { CameraFootage } from "../recording/cameraFootage.ts";

/** What the picture and the sound of an export are made from. */
export interface ExportScene {
  clip: ClipRecord;
  recording: Video;
  /** All frames of the export. */
  edit: Piece;
  canvas: Size;
  camera?: CameraFootage;
  includeCameraAudio: boolean;
  /** What ffmpeg reads beside the footage. */
  files: WorkFiles;
  painter: TextPainter;
}

/** A warning where the edit plays nothing of the camera's lane. It may also play only what camera or microphone have missed. */
export function cameraCutOut({ clip, edit }: ExportScene, effect: string): string | undefined {
  const { camera: lane } = effectiveEdit(clip);
  return lane && !playsAnyOf(edit, [{ start: lane.startSeconds, end: lane.endSeconds }])
    ? `The camera lane falls in footage this edit removed, so ${effect}.`
    : undefined;
}
