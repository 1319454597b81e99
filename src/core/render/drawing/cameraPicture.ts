import { withoutHoles } from "#model/editing/cameraClock.ts";
import { commonStretches } from "#model/effectiveEdit.ts";
import { isWholeFrame } from "#model/exporting/exportCanvas.ts";
import type { WebcamPlacement } from "#model/geometry.ts";
import { hasPicture, type Video } from "../playing/media.ts";
import { framesShowing, type Piece, type SourceRange, throughHoles } from "../playing/pieces.ts";
import { playVideo } from "../playing/playback.ts";
import type { FilterGraph } from "../programs/filterGraph.ts";
import type { CameraFootage } from "../recording/cameraFootage.ts";
import { finishFit, layOver, type PictureFit, type PixelBox, scaleToFit } from "./fitPicture.ts";

/** The camera's picture as an export shows it. */
export interface CameraPicture extends Pick<CameraFootage, "startSeconds" | "holes"> {
  video: Video;
  /** When the camera ran and the edit shows it. */
  shown: readonly SourceRange[];
}

/** When the recording holds no picture, a sentence for the user that says so. */
export function cameraPicture(
  { path, media, startSeconds, holes }: CameraFootage,
  seen: readonly SourceRange[],
): CameraPicture | string {
  if (!media || !hasPicture(media))
    return `The camera recording at ${path} carries no picture ffprobe could measure, so this export draws none.`;
  const endSeconds = startSeconds + media.durationSeconds;
  const ran = { start: withoutHoles(holes, startSeconds), end: withoutHoles(holes, endSeconds) };
  return { video: media, startSeconds, holes, shown: commonStretches(seen, ran) };
}

export const cameraFit = ({ source, fit, cornerRadius }: Required<WebcamPlacement>): PictureFit => ({
  crop: isWholeFrame(source) ? undefined : source,
  fit,
  cornerRadius,
});

export function drawCameraPicture(
  graph: FilterGraph,
  below: string,
  { video, startSeconds, holes, shown }: CameraPicture,
  box: PixelBox,
  look: PictureFit,
  piece: Piece,
): string {
  return shown.reduce((picture, range) => {
    const frames = framesShowing(piece, range);
    if (!frames) return picture;
    const filmed = throughHoles(frames, holes);
    const playing = playVideo(graph, video, filmed, { startSeconds, shape: scaleToFit(box, look) });
    return layOver(graph, picture, finishFit(graph, playing, box, look), box);
  }, below);
}
