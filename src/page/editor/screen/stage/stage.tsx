import { Crop, TriangleAlert } from "lucide-react";
import { type CSSProperties, useCallback } from "react";
import type { Sample } from "#model/geometry.ts";
import { type ClipLayout, fitOf, type LayoutElement } from "#model/layouts/layout.ts";
import { LayoutSurface } from "../../../layouts/layoutSurface.tsx";
import { boxStyle } from "../../../logic/boxStyle.ts";
import { EmptyState, Spinner } from "../../../ui/index.ts";
import { playheadCue } from "../../model/playhead.ts";
import type { StageScene } from "../../preview/stageScene.ts";
import { ChartCanvas, WebcamPicture } from "../../widgets/pictures.tsx";
import {
  useClip,
  useEdit,
  useEditor,
  usePlayable,
  usePlayback,
  useScreen,
  useStageScene,
} from "../context.ts";
import { RegionPicker } from "./regionPicker.tsx";
import { StageElements } from "./stageElements.tsx";
import { Transport } from "./transport.tsx";
import { useNothingToPlay } from "./useNothingToPlay.ts";
import "./stage.css";

/** The picture at the playhead, in the shape of the export. */
export function Stage() {
  const scene = useStageScene();
  const playable = usePlayable();
  // An exported video has its captions and regions in the picture already.
  const drawsElements = usePlayback(({ showsExport }) => !showsExport);
  const picking = useScreen((state) => state.picking);
  return (
    <div className="ce-viewer" data-picking={picking || undefined}>
      <div
        className="ce-stage"
        data-tour="editor-preview"
        style={{ "--ratio": scene.ratio } as CSSProperties}
      >
        {playable && <Player chart={scene.chart} />}
        {playable && drawsElements && scene.layout && (
          <EditorLayoutPreview layout={scene.layout} scene={scene} />
        )}
        {drawsElements && <StageElements scene={scene} playable={playable} />}
        {picking && <RegionPicker />}
      </div>
      {!playable && (
        <div className="ce-nothing">
          <NothingToPlay />
        </div>
      )}
      {picking && (
        <p className="ce-pick-hint" role="status">
          <Crop /> Drag a box over the part of the video to pin <kbd>Esc</kbd>
        </p>
      )}
      <Transport />
    </div>
  );
}

/** The player's two videos, laid out so that exactly the sampled part shows in the frame. */
function Player({ chart: { source, destination } }: { chart: Sample }) {
  const { videos } = useEditor().playback.player;
  const hold = useCallback((box: HTMLDivElement | null) => box?.append(videos.a, videos.b), [videos]);
  const { x, y, width, height } = source;
  const whole = { x: -x / width, y: -y / height, width: 1 / width, height: 1 / height };
  const transformOrigin = `${(x + width / 2) * 100}% ${(y + height / 2) * 100}%`;
  return (
    <div className="ce-frame" style={boxStyle(destination)}>
      <div ref={hold} style={{ ...boxStyle(whole), transformOrigin }} />
    </div>
  );
}

function NothingToPlay() {
  const { label, detail, waits } = useNothingToPlay();
  return (
    <EmptyState icon={waits ? <Spinner /> : <TriangleAlert />} title={label}>
      {detail}
    </EmptyState>
  );
}

function EditorLayoutPreview({ layout, scene }: { layout: ClipLayout; scene: StageScene }) {
  const { playback } = useEditor();
  const clip = useClip();
  const atSeconds = useEdit((state) => playheadCue(state)?.sourceSeconds ?? 0);
  const renderMedia = (element: LayoutElement) => {
    const { kind, crop } = element;
    const fit = fitOf(element);
    if (kind === "chart") return <ChartCanvas playback={playback} scene={scene} crop={crop} fit={fit} />;
    // If no camera was recorded, an export leaves its place empty.
    return clip.webcamPath ? <WebcamPicture playback={playback} crop={crop} fit={fit} /> : "";
  };
  return (
    <LayoutSurface
      className="ce-layout"
      layout={layout}
      clip={clip}
      atSeconds={atSeconds}
      renderMedia={renderMedia}
    />
  );
}
