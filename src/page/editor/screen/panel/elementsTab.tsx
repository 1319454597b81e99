import { Camera, ChevronDown, Crop, Pencil, Plus, Type, X } from "lucide-react";
import { memo } from "react";
import { showsCamera } from "#model/layouts/layoutCamera.ts";
import { Button, IconButton, Menu, useDeliberatePress } from "../../../ui/index.ts";
import { addWebcamElement, placeWebcam } from "../../model/camera.ts";
import { cameraElement, type EditorElement, elementRows, selectedElementId } from "../../model/document.ts";
import { removeElement } from "../../model/elements.ts";
import { playheadCue, selectElement } from "../../model/playhead.ts";
import { moveElementToTrack } from "../../model/rows.ts";
import { formatRange, formatTimecode } from "../../model/view.ts";
import { WebcamInspector } from "../../widgets/webcamInspector.tsx";
import {
  useCaptionText,
  useEdit,
  useEditor,
  useElementView,
  useScreen,
  useSelectedLayout,
  useStageScene,
} from "../context.ts";
import { Choice, NearbyItem, Section } from "./parts.tsx";

const MARKS = { text: <Type />, region: <Crop />, webcam: <Camera /> };

export function ElementsTab() {
  return (
    <>
      <AddElement />
      <ElementList />
      <CameraSection />
    </>
  );
}

function AddElement() {
  const editor = useEditor();
  const picking = useScreen((state) => state.picking);
  const hasRecording = useEdit((state) => state.hasWebcamRecording);
  const hasLane = useEdit((state) => cameraElement(state) !== undefined);
  const layout = useSelectedLayout();
  const isLeftOut = layout !== undefined && !showsCamera(layout);
  return (
    <Section title="Add element">
      <Choice
        mark={MARKS.text}
        label="Text"
        detail={<CaptionHere />}
        end={<Plus />}
        onClick={() => editor.writeNewCaption()}
      />
      <Choice
        mark={MARKS.region}
        label="Region"
        detail={picking ? "Drag a box over the video…" : "Pin part of the video anywhere on the canvas"}
        on={picking}
        end={<Plus />}
        onClick={() => editor.togglePicking()}
      />
      {hasRecording ? (
        <Choice
          mark={MARKS.webcam}
          label="Webcam feed"
          detail={
            isLeftOut
              ? "The chosen layout leaves the camera out"
              : hasLane
                ? "Already on its own lane above the video"
                : "The camera recorded alongside this trade"
          }
          disabled={hasLane || isLeftOut}
          end={<Plus />}
          onClick={() => editor.document.run(addWebcamElement)}
        />
      ) : (
        <p className="ce-note">
          This clip has no camera recording on disk, so there is no webcam feed to add.
        </p>
      )}
    </Section>
  );
}

function CaptionHere() {
  return `A caption at ${useEdit((state) => formatTimecode(playheadCue(state)?.sourceSeconds))} — variables allowed`;
}

function ElementList() {
  const elements = useEdit((state) => state.elements);
  return (
    <Section title="Elements" aside={elements.length}>
      {elements.length > 0 ? (
        <ul className="ce-elements">
          {elements.map((element, index) => (
            <NearbyItem key={element.id} index={index}>
              <ElementItem element={element} />
            </NearbyItem>
          ))}
        </ul>
      ) : (
        <p className="ce-note">
          Nothing is on the frame yet. Add text or the webcam above — each one gets its own row in the
          timeline, and text can be dragged around the player.
        </p>
      )}
    </Section>
  );
}

const ElementItem = memo(function ElementItem({ element }: { element: EditorElement }) {
  const editor = useEditor();
  const { document } = editor;
  const { id, kind } = element;
  const rows = elementRows({ tracks: useEdit((state) => state.tracks) });
  const selected = useEdit((state) => selectedElementId(state) === id);
  const title = useCaptionText(element) ?? (kind === "region" ? "Region" : "Webcam feed");
  const remove = useDeliberatePress(() => document.run((state) => removeElement(state, id)));
  const { note } = useElementView(element);
  return (
    <>
      <Choice
        mark={MARKS[kind]}
        label={title}
        detail={`${formatRange(element)} in the recording${note ? ` · ${note}` : ""}`}
        on={selected}
        end=""
        onClick={() => document.look((state) => selectElement(state, id))}
      />
      {element.kind === "text" && (
        <IconButton label="Edit this caption" size="small" onClick={() => editor.editCaption(element)}>
          <Pencil />
        </IconButton>
      )}
      <IconButton label="Remove this element" size="small" {...remove}>
        <X />
      </IconButton>
      {kind === "text" && rows.length > 1 && (
        <div className="ce-row-chooser">
          <Menu
            label="Row of this caption"
            trigger={(props) => (
              <Button {...props} size="tiny">
                {rows.find((row) => row.id === element.trackId)?.name}
                <ChevronDown />
              </Button>
            )}
            items={rows.map((row) => ({
              id: row.id,
              label: row.name,
              checked: row.id === element.trackId,
              onSelect: () => document.run((state) => moveElementToTrack(state, id, row.id)),
            }))}
          />
        </div>
      )}
    </>
  );
});

function CameraSection() {
  const { document } = useEditor();
  const { camera } = useStageScene();
  if (!camera) return null;
  return (
    <Section title="Camera">
      <p className="ce-note">Drag the camera on the player to move it, or its corners to resize it.</p>
      <WebcamInspector
        placement={camera}
        onChange={(change) => document.run((state) => placeWebcam(state, camera, change))}
        onSlide={(change) => document.live((state) => placeWebcam(state, camera, change))}
        onSettle={() => document.settle()}
      />
    </Section>
  );
}
