import { memo, type PointerEvent, useMemo } from "react";
import { useShallow } from "zustand/shallow";
import { drawnRegion } from "#model/editing/pinnedRegion.ts";
import { cameraTimes } from "#model/effectiveEdit.ts";
import type { WebcamPlacement } from "#model/geometry.ts";
import { startDrag } from "../../../ui/index.ts";
import { placeWebcam } from "../../model/camera.ts";
import { type RegionElement, selectedElementId, type TextElement } from "../../model/document.ts";
import { setElementPosition, setRegionFrame } from "../../model/elements.ts";
import { selectElement, showsAtPlayhead } from "../../model/playhead.ts";
import type { StageScene } from "../../preview/stageScene.ts";
import { drawnCaption } from "../../widgets/drawnCaption.ts";
import { RegionCanvas, WebcamPicture } from "../../widgets/pictures.tsx";
import { StageBox, stageOf } from "../../widgets/stageBox.tsx";
import { useCaptionText, useClip, useEdit, useEditor } from "../context.ts";

/** The elements that show at the playhead, bottom to top as the export draws them: camera, regions, captions. */
export function StageElements({ scene, playable }: { scene: StageScene; playable: boolean }) {
  const shown = useEdit(useShallow((state) => state.elements.filter((each) => showsAtPlayhead(state, each))));
  const lane = shown.find(({ kind }) => kind === "webcam");
  // The lane also reaches over voices without a picture.
  const { filmed } = cameraTimes(useClip());
  const isFilmed = useEdit(
    (state) =>
      !filmed ||
      filmed.some(({ start, end }) => showsAtPlayhead(state, { startSeconds: start, endSeconds: end })),
  );
  const camera = playable && lane && isFilmed ? scene.camera : undefined;
  return (
    <>
      {lane && camera && <WebcamBox id={lane.id} placement={camera} drawsPicture={!scene.layout} />}
      {!scene.layout &&
        shown.map(
          (region) =>
            region.kind === "region" && (
              <RegionBox key={region.id} region={region} scene={scene} camera={camera} />
            ),
        )}
      <div className="ce-captions">
        {shown.map(
          (caption) =>
            caption.kind === "text" && (
              <Caption key={caption.id} caption={caption} frameRatio={scene.ratio} />
            ),
        )}
      </div>
    </>
  );
}

function useHandling(id: string) {
  const { document } = useEditor();
  return {
    selected: useEdit((state) => selectedElementId(state) === id),
    onSelect: () => document.look((state) => selectElement(state, id)),
    onCommit: () => document.settle(),
  };
}

/** Over a layout, which draws the camera itself, only the outline is left. */
function WebcamBox(props: { id: string; placement: Required<WebcamPlacement>; drawsPicture: boolean }) {
  const { id, placement, drawsPicture } = props;
  const { document, playback } = useEditor();
  return (
    <StageBox
      {...useHandling(id)}
      label="Camera"
      className="ce-camera"
      frame={placement.frame}
      cornerRadius={placement.cornerRadius}
      onFrame={(frame) => document.live((state) => placeWebcam(state, placement, { frame }))}
    >
      {drawsPicture && <WebcamPicture playback={playback} crop={placement.source} fit={placement.fit} />}
    </StageBox>
  );
}

interface RegionBoxProps {
  region: RegionElement;
  scene: StageScene;
  camera: StageScene["camera"];
}

const RegionBox = memo(function RegionBox({ region, scene, camera }: RegionBoxProps) {
  const { document, playback } = useEditor();
  const { cornerRadius, borderWidth, borderColor } = region.style;
  const { picture, recordedRatio } = scene;
  const drawn = useMemo(() => drawnRegion(region, picture, recordedRatio), [region, picture, recordedRatio]);
  const handling = useHandling(region.id);
  if (!drawn) return null;
  return (
    <StageBox
      {...handling}
      label="Region"
      className="ce-region"
      frame={drawn.frame}
      cornerRadius={cornerRadius}
      keepsProportions
      onFrame={(frame) => document.live((state) => setRegionFrame(state, region.id, frame))}
    >
      <RegionCanvas playback={playback} region={drawn} scene={scene} camera={camera} />
      {borderWidth > 0 && (
        <span
          className="ce-canvas"
          style={{ boxShadow: `inset 0 0 0 max(1px, ${borderWidth * 100}cqh) ${borderColor}` }}
        />
      )}
    </StageBox>
  );
});

/** Where a caption is seen, and a drag starts: one that was placed over the frame's edge is drawn inside the frame. */
function drawnPosition(
  caption: Element,
  stage: DOMRect,
  { x, y }: TextElement["position"],
): TextElement["position"] {
  const box = caption.getBoundingClientRect();
  return {
    x: box.width < stage.width ? (box.x + box.width / 2 - stage.x) / stage.width : x,
    y: box.height < stage.height ? (box.y + box.height / 2 - stage.y) / stage.height : y,
  };
}

const Caption = memo(function Caption(props: { caption: TextElement; frameRatio: number }) {
  const { caption, frameRatio } = props;
  const editor = useEditor();
  const { id, position, style } = caption;
  const { selected, onSelect, onCommit } = useHandling(id);
  const reading = useCaptionText(caption) ?? "";
  const { text, look } = useMemo(
    () => drawnCaption(reading, style, frameRatio),
    [reading, style, frameRatio],
  );

  const move = (press: PointerEvent) => {
    const stage = stageOf(press);
    const from = drawnPosition(press.currentTarget, stage, position);
    onSelect();
    startDrag(press, {
      thresholdPx: 1,
      onMove: ({ dx, dy }) =>
        editor.document.live((state) =>
          setElementPosition(state, id, from.x + dx / stage.width, from.y + dy / stage.height),
        ),
      onEnd: onCommit,
    });
  };
  /** A caption that would reach over the frame's edge is moved inside. */
  const heldInside = (at: number, unit: string) => `clamp(0px, ${at * 100}${unit} - 50%, 100${unit} - 100%)`;
  return (
    <button
      type="button"
      className="ce-caption"
      aria-pressed={selected}
      style={{
        ...look,
        fontSize: `max(8px, ${style.fontSize * 100}cqh)`,
        translate: `${heldInside(position.x, "cqw")} ${heldInside(position.y, "cqh")}`,
      }}
      onPointerDown={move}
      onClick={onSelect}
      onDoubleClick={() => editor.editCaption(caption)}
    >
      {text}
    </button>
  );
});
