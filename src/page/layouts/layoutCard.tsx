/*
 * Shows one saved layout as a card, with a still preview, its name and summary, and the actions on
 * it. Editing, duplicating, exporting and the choice of default go straight to the store, while
 * deletion is passed up to the parent, which can ask first. The card holds no state of its own.
 */
import { Copy, Download, Pencil, Star, Trash2 } from "lucide-react";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { tickerOf } from "#model/trades.ts";
import { layoutSummary } from "../logic/layoutDocument.ts";
import { LAYOUT_ASPECT_LABELS } from "../logic/layoutTables.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Badge, Button, classes, IconButton } from "../ui/index.ts";
import { LayoutSurface } from "./layoutSurface.tsx";

export interface LayoutCardProps {
  layout: ClipLayout;
  /**
   * Without a clip the preview has no values to draw on, and the export button is left out.
   */
  clip: ClipRecord | undefined;
  /**
   * Makes the last text button a switch: on the default layout it sets the default to null, on
   * another one to that layout's id.
   */
  isDefault: boolean;
  /**
   * Gets no layout, so the parent has to bind the one that this card shows.
   */
  onDelete: () => void;
}

export function LayoutCard({ layout, clip, isDefault, onDelete }: LayoutCardProps) {
  // Only actions are needed, so they are read without subscribing the card to the store.
  const { editLayout, duplicateLayoutDraft, exportClipWithLayout, setDefaultLayout } =
    useVelmoraStore.getState();
  // The preview is itself a button and does the same as the Edit button below.
  return (
    <article className={classes("saved-layout", isDefault && "saved-layout--default")}>
      <button
        type="button"
        className="layout-card-stage"
        aria-label={`Edit the ${layout.name} layout`}
        onClick={() => editLayout(layout)}
      >
        <LayoutSurface layout={layout} clip={clip} still />
      </button>
      <div className="saved-layout-text">
        <strong className="vl-truncate" dir="auto">
          {layout.name}
        </strong>
        {isDefault && (
          <Badge tone="info">
            <Star size={11} fill="currentColor" /> Default
          </Badge>
        )}
      </div>
      <small className="vl-muted">
        {LAYOUT_ASPECT_LABELS[layout.aspect]} · {layoutSummary(layout)}
      </small>
      <div className="saved-layout-actions">
        <Button size="small" icon={<Pencil />} onClick={() => editLayout(layout)}>
          Edit
        </Button>
        <Button size="small" icon={<Copy />} onClick={() => duplicateLayoutDraft(layout)}>
          Duplicate
        </Button>
        {clip && (
          <Button
            size="small"
            className="saved-layout-export"
            icon={<Download />}
            onClick={() => exportClipWithLayout(clip.id, layout.id)}
          >
            <span className="vl-truncate">Export {tickerOf(clip)}</span>
          </Button>
        )}
        <Button
          size="small"
          icon={<Star fill={isDefault ? "currentColor" : "none"} />}
          hint={isDefault ? "Stop exporting finished trades through this layout" : undefined}
          onClick={() => setDefaultLayout(isDefault ? null : layout.id)}
        >
          {isDefault ? "Default" : "Make default"}
        </Button>
        <IconButton size="small" label={`Delete the ${layout.name} layout`} onClick={onDelete}>
          <Trash2 />
        </IconButton>
      </div>
    </article>
  );
}
