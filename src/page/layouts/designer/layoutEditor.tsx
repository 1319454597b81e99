import { ArrowLeft, Copy, Redo2, Save, Star, Trash2, Undo2 } from "lucide-react";
import { useState } from "react";
import type { ListedClip } from "#model/clip.ts";
import { type ClipLayout, LAYOUT_ASPECTS } from "#model/layouts/layout.ts";
import { layoutForClip } from "#model/layouts/layoutCamera.ts";
import { canvasSize } from "../../logic/layoutDocument.ts";
import { LAYOUT_ASPECT_LABELS } from "../../logic/layoutTables.ts";
import { isLayoutUnsaved, useVelmoraStore, useWholeClip } from "../../store/index.ts";
import {
  Alert,
  Badge,
  Button,
  Dialog,
  IconButton,
  Input,
  keyWords,
  PillTabs,
  tabPanelProps,
} from "../../ui/index.ts";
import { ElementRail } from "./elementRail.tsx";
import { CanvasInspector, ElementInspector } from "./inspectors.tsx";
import { PreviewRow } from "./previewRow.tsx";
import { Stage } from "./stage.tsx";
import { type Designer, useDesigner } from "./useDesigner.ts";
import { useDesignerKeys } from "./useDesignerKeys.ts";
import "./designer.css";

const KEYS_HINT = keyWords(
  "Drag to move, corners to resize, hold ⌥ to ignore snapping. Arrow keys nudge, ⇧ arrows nudge further, ⌫ removes, [ and ] restack, ⌘Z undoes.",
);

export interface LayoutEditorProps {
  layout: ClipLayout;
  clips: readonly ListedClip[];
  onDelete: () => void;
}

/** The layout designer: one draft, edited on its canvas. */
export function LayoutEditor({ layout, clips, onDelete }: LayoutEditorProps) {
  const designer = useDesigner(layout);
  const previewClipId = useVelmoraStore((state) => state.previewClipId);
  const clip = clips.find(({ id }) => id === previewClipId);
  const shown = useWholeClip(clip);
  const [{ clipId, atSeconds }, setPosition] = useState({ clipId: clip?.id, atSeconds: 0 });
  if (clipId !== clip?.id) setPosition({ clipId: clip?.id, atSeconds: 0 });
  const { width, height } = canvasSize(layout.aspect);
  useDesignerKeys(designer);

  return (
    <div className="designer" data-tour-surface="layout-editor">
      <DesignerBar layout={layout} designer={designer} onDelete={onDelete} />
      <ElementRail layout={layout} designer={designer} />
      <div className="designer-middle" {...tabPanelProps("aspect", layout.aspect, layout.aspect)}>
        <Stage layout={layout} clip={shown} atSeconds={atSeconds} designer={designer} />
        {clip && layoutForClip(layout, clip) !== layout && (
          <Alert tone="info" title="This clip's own edit places its camera">
            Its export shows the camera as that edit has it, not as this canvas does.
          </Alert>
        )}
        <PreviewRow
          layout={layout}
          clips={clips}
          clip={clip}
          atSeconds={atSeconds}
          onSeek={(seconds) => setPosition({ clipId, atSeconds: seconds })}
        />
        <p className="designer-hint">
          {KEYS_HINT} The canvas is {width}×{height}.{" "}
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
            clip={shown}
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
  const dirty = useVelmoraStore(isLayoutUnsaved);
  const saving = useVelmoraStore((state) => state.layoutSaving);
  const isDefault = useVelmoraStore((state) => state.boot?.settings.defaultLayoutId === layout.id);
  const { saveLayoutDraft, closeLayoutEditor, setDefaultLayout } = useVelmoraStore.getState();
  const [asking, setAsking] = useState(false);

  const saveAndClose = async () => {
    setAsking(false);
    await saveLayoutDraft();
    if (!isLayoutUnsaved(useVelmoraStore.getState())) closeLayoutEditor();
  };

  return (
    <header className="designer-bar">
      <Button
        variant="ghost"
        density="compact"
        icon={<ArrowLeft />}
        onClick={() => (dirty ? setAsking(true) : closeLayoutEditor())}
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
      {dirty && (
        <span className="designer-unsaved">
          <Badge tone="warning">Unsaved changes</Badge>
        </span>
      )}
      <PillTabs
        label="Canvas aspect"
        idPrefix="aspect"
        density="compact"
        leavesFocus
        tabs={LAYOUT_ASPECTS.map((id) => ({ id, label: LAYOUT_ASPECT_LABELS[id] }))}
        active={layout.aspect}
        onSelect={designer.retarget}
      />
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
        density="compact"
        icon={<Star fill={isDefault ? "currentColor" : "none"} />}
        hint={
          isDefault
            ? "Stop exporting finished trades through this layout."
            : "Use this layout when a finished trade exports itself."
        }
        disabledReason={dirty && !isDefault ? "Save the layout before making it the default." : undefined}
        onClick={() => setDefaultLayout(isDefault ? null : layout.id)}
      >
        {isDefault ? "Default layout" : "Make default"}
      </Button>
      <IconButton
        label="Duplicate"
        disabledReason={dirty ? "Save the layout before duplicating it." : undefined}
        onClick={designer.duplicate}
      >
        <Copy />
      </IconButton>
      <IconButton label="Delete" onClick={onDelete}>
        <Trash2 />
      </IconButton>
      <Button
        variant="primary"
        icon={<Save />}
        disabled={saving || !dirty}
        data-tour="layout-editor-save"
        onClick={saveLayoutDraft}
      >
        {saving ? "Saving…" : dirty ? "Save layout" : "Saved"}
      </Button>
      {asking && (
        <Dialog
          alert
          title={`Leave “${layout.name}” without saving?`}
          size="medium"
          onClose={() => setAsking(false)}
          footer={
            <>
              <Button onClick={() => setAsking(false)}>Keep editing</Button>
              <Button variant="danger" onClick={closeLayoutEditor}>
                Discard changes
              </Button>
              <Button variant="primary" icon={<Save />} disabled={saving} onClick={saveAndClose}>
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
