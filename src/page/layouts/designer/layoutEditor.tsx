import { ArrowLeft, Check, Copy, Redo2, Save, Star, Trash2, Undo2 } from "lucide-react";
import { useEffect, useState } from "react";
import type { ClipRecord } from "#model/clip.ts";
import { type ClipLayout, LAYOUT_ASPECTS } from "#model/layouts/layout.ts";
import { layoutForClip } from "#model/layouts/layoutCamera.ts";
import { canvasSize, retargetAspect } from "../../logic/layoutDocument.ts";
import { LAYOUT_ASPECT_LABELS } from "../../logic/layoutTables.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { Alert, Badge, Button, Dialog, IconButton, Input, keyWords, Segmented } from "../../ui/index.ts";
import { ElementRail } from "./elementRail.tsx";
import { CanvasInspector, ElementInspector } from "./inspectors.tsx";
import { PreviewRow } from "./previewRow.tsx";
import { Stage } from "./stage.tsx";
import { type Designer, useDesigner } from "./useDesigner.ts";
import { useDesignerKeys } from "./useDesignerKeys.ts";
import "./designer.css";

export interface LayoutEditorProps {
  layout: ClipLayout;
  clips: readonly ClipRecord[];
  onDelete: () => void;
}

/** The layout designer: one draft, edited on its canvas. */
export function LayoutEditor({ layout, clips, onDelete }: LayoutEditorProps) {
  const designer = useDesigner(layout);
  const previewClipId = useVelmoraStore((state) => state.previewClipId);
  const clip = clips.find(({ id }) => id === previewClipId);
  const [position, setPosition] = useState({ clipId: clip?.id, seconds: 0 });
  const atSeconds = position.clipId === clip?.id ? position.seconds : 0;
  const { width, height } = canvasSize(layout.aspect);
  useDesignerKeys(designer);

  return (
    <div className="designer" data-tour-surface="layout-editor">
      <DesignerBar layout={layout} designer={designer} onDelete={onDelete} />
      <ElementRail layout={layout} designer={designer} />
      <div className="designer-middle">
        <div className="designer-aspects">
          <Segmented
            label="Canvas aspect"
            options={LAYOUT_ASPECTS.map((value) => ({ value, label: LAYOUT_ASPECT_LABELS[value] }))}
            value={layout.aspect}
            onChange={(aspect) => designer.apply(retargetAspect(layout, aspect))}
          />
        </div>
        <Stage layout={layout} clip={clip} atSeconds={atSeconds} designer={designer} />
        {clip && layoutForClip(layout, clip) !== layout && (
          <Alert tone="info" title="This clip's own edit places its camera">
            Its exports show the camera as drawn here, whatever the layout says about the webcam.
          </Alert>
        )}
        <PreviewRow
          layout={layout}
          clips={clips}
          clip={clip}
          atSeconds={atSeconds}
          onSeek={(seconds) => setPosition({ clipId: clip?.id, seconds })}
        />
        <p className="designer-hint">
          {keyWords(
            "Drag to move, corners to resize, hold ⌥ to ignore snapping. Arrow keys nudge, ⇧ arrows nudge further, ⌫ removes, [ and ] restack, ⌘Z undoes.",
          )}{" "}
          The canvas is {width}×{height}.{" "}
          {clip
            ? "Every value below comes from the selected clip."
            : "With no clip selected the canvas shows labelled placeholder boxes and no figures."}
        </p>
      </div>
      <aside className="designer-inspector">
        {designer.selected ? (
          <ElementInspector
            key={designer.selected.id}
            element={designer.selected}
            layout={layout}
            clip={clip}
            atSeconds={atSeconds}
            designer={designer}
          />
        ) : (
          <CanvasInspector layout={layout} designer={designer} />
        )}
      </aside>
    </div>
  );
}

const MAX_NAME_LENGTH = 64;

interface DesignerBarProps extends Pick<LayoutEditorProps, "layout" | "onDelete"> {
  designer: Designer;
}

function DesignerBar({ layout, designer, onDelete }: DesignerBarProps) {
  const dirty = useVelmoraStore((state) => state.layoutDraftDirty);
  const saving = useVelmoraStore((state) => state.layoutSaving);
  const isDefault = useVelmoraStore((state) => state.boot?.settings.defaultLayoutId === layout.id);
  const { saveLayoutDraft, closeLayoutEditor, setDefaultLayout, duplicateLayoutDraft } =
    useVelmoraStore.getState();
  const [leaving, setLeaving] = useState<"asked" | "after-save">();

  useEffect(() => {
    if (leaving === "after-save" && !saving && !dirty) closeLayoutEditor();
  }, [leaving, saving, dirty, closeLayoutEditor]);

  const whyNotDefault = isDefault
    ? "This is the default layout already."
    : dirty
      ? "Save the layout before making it the default."
      : undefined;
  return (
    <header className="designer-bar">
      <Button
        variant="ghost"
        icon={<ArrowLeft />}
        onClick={() => (dirty ? setLeaving("asked") : closeLayoutEditor())}
      >
        Layouts
      </Button>
      <Input
        className="designer-name"
        aria-label="Layout name"
        maxLength={MAX_NAME_LENGTH}
        value={layout.name}
        onChange={(event) => designer.apply({ ...layout, name: event.target.value })}
      />
      {dirty && <Badge tone="warning">Unsaved changes</Badge>}
      <span className="designer-space" />
      <IconButton
        label="Undo"
        hint={keyWords("Undo (⌘Z)")}
        disabled={!designer.canUndo}
        onClick={designer.undo}
      >
        <Undo2 />
      </IconButton>
      <IconButton
        label="Redo"
        hint={keyWords("Redo (⇧⌘Z)")}
        disabled={!designer.canRedo}
        onClick={designer.redo}
      >
        <Redo2 />
      </IconButton>
      <Button
        variant="ghost"
        icon={<Star fill={isDefault ? "currentColor" : "none"} />}
        hint="Use this layout when a finished trade exports itself."
        disabledReason={whyNotDefault}
        onClick={() => setDefaultLayout(layout.id)}
      >
        {isDefault ? "Default layout" : "Make default"}
      </Button>
      <Button variant="ghost" icon={<Copy />} onClick={() => duplicateLayoutDraft(layout)}>
        Duplicate
      </Button>
      <Button variant="ghost" icon={<Trash2 />} onClick={onDelete}>
        Delete
      </Button>
      <Button
        variant="primary"
        icon={dirty ? <Save /> : <Check />}
        busy={saving}
        disabled={!dirty}
        data-tour="layout-editor-save"
        onClick={saveLayoutDraft}
      >
        {saving ? "Saving…" : dirty ? "Save layout" : "Saved"}
      </Button>
      {leaving === "asked" && (
        <Dialog
          alert
          title={`Leave “${layout.name}” without saving?`}
          size="medium"
          onClose={() => setLeaving(undefined)}
          footer={
            <>
              <Button onClick={() => setLeaving(undefined)}>Keep editing</Button>
              <Button variant="danger" onClick={closeLayoutEditor}>
                Discard changes
              </Button>
              <Button
                variant="primary"
                icon={<Save />}
                disabled={saving}
                onClick={() => {
                  setLeaving("after-save");
                  void saveLayoutDraft();
                }}
              >
                Save and close
              </Button>
            </>
          }
        >
          <p className="vl-muted">
            This layout has changes that have not been written to disk yet. Saving keeps it available for
            every future export.
          </p>
        </Dialog>
      )}
    </header>
  );
}
