import { isWholeFrame } from "#model/exportCanvas.ts";
import type { WebcamPlacement } from "#model/geometry.ts";
import type { OutputWindow } from "#model/outputTime.ts";
import { type ExportPiece, windowsInPiece } from "../exporting/exportPieces.ts";
import { playCamera } from "../exporting/playback.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import { enableExpression, escapeFilterArgument } from "../programs/filterText.ts";
import type { MediaTools } from "../programs/mediaTools.ts";
import type { CameraRecording } from "../recording/cameraRecording.ts";
import { roundCorners } from "./corners.ts";
import { fitFilters, type PictureFit, type PixelBox } from "./fitPicture.ts";

/** The camera's picture as an export shows it. */
export interface CameraPicture extends CameraRecording {
  /** The source second at which it stopped. */
  endSeconds: number;
  /** When the edit shows it; absent: always. */
  windows?: OutputWindow[];
}

/** None, with a warning, when the recording holds no picture. */
export async function measureCameraPicture(
  tools: MediaTools,
  camera: CameraRecording,
  windows: OutputWindow[] | undefined,
  warnings: string[],
): Promise<CameraPicture | undefined> {
  const [size, seconds = Number.POSITIVE_INFINITY] = await Promise.all([
    tools.cameraPictureSize(camera.path),
    tools.cameraDurationSeconds(camera.path),
  ]);
  if (!size) {
    warnings.push(
      `The camera recording at ${camera.path} carries no picture ffprobe could measure, so this export draws none.`,
    );
    return undefined;
  }
  return { ...camera, endSeconds: camera.startSeconds + seconds, windows };
}

export const cameraFit = ({ source, fit, cornerRadius }: Required<WebcamPlacement>): PictureFit => ({
  crop: isWholeFrame(source) ? undefined : source,
  fit,
  cornerRadius,
});

/** Lays the camera over a picture while it ran and the edit shows it. */
export function drawCameraPicture(
  graph: FilterGraph,
  below: string,
  camera: CameraPicture,
  box: PixelBox,
  look: PictureFit,
  piece: ExportPiece,
): string {
  const windows = camera.windows && windowsInPiece(camera.windows, piece);
  if (windows?.length === 0) return below;
  const playing = playCamera(graph, camera, piece, fitFilters(box, look));
  if (!playing) return below;
  const picture = roundCorners(graph, playing, box, look.cornerRadius, look.fit);
  const enable = windows ? `:enable=${escapeFilterArgument(enableExpression(windows))}` : "";
  const options = `x=${box.x}:y=${box.y}:eof_action=pass:repeatlast=0:format=auto${enable}`;
  return graph.chain([below, picture], [`overlay=${options}`]);
}
