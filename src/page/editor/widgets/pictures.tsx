import { useCallback } from "react";
import { type Fit, FULL_SOURCE, type Rect, rectWithin, type WebcamPlacement } from "#model/geometry.ts";
import type { RegionElement } from "../model/document.ts";
import type { Playback } from "../preview/playback.ts";
import type { StageScene } from "../preview/stageScene.ts";
import { drawFitted, drawSample, VideoCanvas, type VideoCanvasProps } from "./videoCanvas.tsx";

/** The live pictures inside the stage's boxes. */

type Draw = VideoCanvasProps["draw"];

interface FittedProps {
  playback: Playback;
  crop: Rect | undefined;
  fit: Fit | undefined;
}

export function WebcamPicture({ playback, crop, fit }: FittedProps) {
  const draw = useCallback<Draw>(
    (context, box) => drawFitted(context, playback.camera.picture, box, crop, fit),
    [playback, crop, fit],
  );
  return <VideoCanvas playback={playback} videos={() => [playback.camera.picture]} draw={draw} />;
}

/** A layout's chart: its crop is taken inside the capture region. */
export function ChartCanvas({
  playback,
  scene: { region, framed },
  crop = FULL_SOURCE,
  fit,
}: FittedProps & { scene: Pick<StageScene, "region" | "framed"> }) {
  const draw = useCallback<Draw>(
    (context, box) => drawFitted(context, playback.player.video, box, rectWithin(region, crop), fit, framed),
    [playback, region, framed, crop, fit],
  );
  return <VideoCanvas playback={playback} videos={() => [playback.player.video]} draw={draw} />;
}

interface RegionCanvasProps {
  playback: Playback;
  region: Pick<RegionElement, "source">;
  scene: StageScene;
  /** Undefined while the camera does not show. */
  camera: Required<WebcamPlacement> | undefined;
}

/** Magnifies a part of the whole picture, with the camera where that lies in it. */
export function RegionCanvas({ playback, region: { source }, scene, camera }: RegionCanvasProps) {
  const { chart, ratio } = scene;
  const draw = useCallback<Draw>(
    (context, box) => {
      const stage = { x: 0, y: 0, width: ratio, height: 1 };
      const window = rectWithin(stage, source);
      context.fillRect(0, 0, box.width, box.height);
      context.scale(box.width / window.width, box.height / window.height);
      context.translate(-window.x, -window.y);
      drawSample(context, playback.player.video, chart, stage);
      if (!camera) return;
      const inset = rectWithin(stage, camera.frame);
      const corner = camera.cornerRadius * Math.min(inset.width, inset.height);
      const radius = camera.cornerRadius >= 0.5 ? { x: inset.width / 2, y: inset.height / 2 } : corner;
      context.roundRect(inset.x, inset.y, inset.width, inset.height, radius);
      context.clip();
      drawFitted(context, playback.camera.picture, inset, camera.source, camera.fit);
    },
    [playback, source, chart, camera, ratio],
  );
  const videos = () => [playback.player.video, camera && playback.camera.picture];
  return <VideoCanvas playback={playback} videos={videos} draw={draw} />;
}
