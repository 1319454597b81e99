/*
 * Shows a dialog with a preview of each saved layout for one clip, and exports the clip through
 * the one that is picked. The store says which clip it is and takes the export, while the pick is
 * local state until the export button is pressed. With no layouts saved, the dialog leads to the
 * editor instead.
 */
import { Check, Download, LayoutTemplate } from "lucide-react";
import { useState } from "react";
import { hasMedia } from "#model/clip.ts";
import { layoutForClip } from "#model/layouts/layoutCamera.ts";
import { clipLine } from "../logic/clipLine.ts";
import { layoutSummary } from "../logic/layoutDocument.ts";
import { LAYOUT_ASPECT_LABELS } from "../logic/layoutTables.ts";
import { useRecording, useVelmoraStore, useWholeClip } from "../store/index.ts";
import { Badge, Button, Dialog, EmptyState } from "../ui/index.ts";
import { LayoutSurface } from "./layoutSurface.tsx";
import "./layoutPicker.css";

/** Picks the layout that a clip is exported through. */
export function LayoutPicker() {
  const boot = useVelmoraStore((state) => state.boot);
  const clipId = useVelmoraStore((state) => state.layoutPickerClipId);
  const { closeLayoutPicker, exportClipWithLayout, setView } = useVelmoraStore.getState();
  // Starts at the default layout. The initial value counts on the first render only, so a default
  // that changes later does not move the pick.
  const [chosen, setChosen] = useState(boot?.settings.defaultLayoutId);
  // The hooks have to run before the early return below, as React needs the same ones on every
  // render. So a missing boot or clip is passed through as undefined here.
  const clip = useWholeClip(boot?.clips.find(({ id }) => id === clipId));
  useRecording(clip);
  if (!boot || !clip) return null;

  const { layouts } = boot;
  // A pick that matches no layout falls back to the first: with layouts A and B and a default that
  // is gone, A is selected. It is undefined only when the list is empty, and then the empty state
  // is shown.
  const selected = layouts.find(({ id }) => id === chosen) ?? layouts[0];
  // A clip without media can still be previewed, but the export button is disabled and the note
  // says why.
  const exportable = hasMedia(clip);
  // The previews are drawn from the result of layoutForClip. The export is given only the ids of
  // the clip and the saved layout.
  return (
    <Dialog
      title="Export with layout"
      description={`${clipLine(clip)}. Each preview below is this clip's own values composed through that layout.`}
      size="large"
      onClose={closeLayoutPicker}
      footer={
        <>
          <span className="vl-dialog-note">
            {exportable
              ? "The raw recording is never changed - the layout is applied at render time."
              : "No media was retained for this clip, so there is nothing to render."}
          </span>
          <Button onClick={closeLayoutPicker}>Cancel</Button>
          <Button
            variant="primary"
            icon={<Download />}
            disabled={!selected || !exportable}
            onClick={() => selected && exportClipWithLayout(clip.id, selected.id)}
          >
            Export clip
          </Button>
        </>
      }
    >
      {selected ? (
        <div className="layout-picker">
          {layouts.map((layout) => (
            <button
              key={layout.id}
              type="button"
              aria-pressed={layout === selected}
              className="layout-card"
              onClick={() => setChosen(layout.id)}
            >
              <span className="layout-card-stage">
                <LayoutSurface layout={layoutForClip(layout, clip)} clip={clip} still />
              </span>
              <span className="layout-card-name">
                <strong className="vl-truncate" dir="auto">
                  {layout.name}
                </strong>
                {layout === selected && (
                  <Badge tone="info">
                    <Check size={12} aria-hidden /> Selected
                  </Badge>
                )}
              </span>
              <small className="vl-muted">
                {LAYOUT_ASPECT_LABELS[layout.aspect]} · {layoutSummary(layout)}
              </small>
            </button>
          ))}
        </div>
      ) : (
        <EmptyState
          icon={<LayoutTemplate />}
          title="No layouts saved yet"
          action={<Button onClick={() => setView("templates")}>Open the layout editor</Button>}
        >
          Build a layout first: add the chart, your webcam and the readouts you want, then export this clip
          through it.
        </EmptyState>
      )}
    </Dialog>
  );
}
