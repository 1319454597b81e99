/*
 * Renders the menu that applies a saved layout to the clip being edited or returns it to its own
 * composition. The list of layouts comes from the app store, while the id of the chosen one is
 * part of the edit, so the id can outlive its layout. In that case no entry is checked and the
 * footer explains why. A choice runs setLayout as a document operation, and each saved layout is
 * previewed with the current clip drawn in it.
 */
import {
  ChevronDown,
  ChevronUp,
  LayoutTemplate,
  Monitor,
  Smartphone,
  Square,
  SquareDashed,
} from "lucide-react";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { LayoutSurface } from "../../../layouts/layoutSurface.tsx";
import { canvasRatio } from "../../../logic/layoutDocument.ts";
import { LAYOUT_ASPECT_LABELS } from "../../../logic/layoutTables.ts";
import { useVelmoraStore } from "../../../store/index.ts";
import { Button, Menu } from "../../../ui/index.ts";
import { setLayout } from "../../model/segments.ts";
import { useClip, useEdit, useEditor, useSelectedLayout } from "../context.ts";

/**
 * Multiplied by a layout's canvas ratio to give the width of its thumbnail: a ratio of 1 gives 36
 * pixels, a ratio of 16/9 gives 64.
 */
const THUMBNAIL_PX = 36;
const ASPECT_GLYPHS = { desktop: <Monitor />, mobile: <Smartphone />, square: <Square /> };

/**
 * The trigger asks the store to refresh the layouts only on the press that opens the menu; when
 * aria-expanded is already true, the short circuit skips it.
 */
export function LayoutsMenu() {
  const { document, screen } = useEditor();
  // The assertion makes this a precondition: the menu may be rendered only once the store has its
  // boot data, or reading layouts throws.
  const layouts = useVelmoraStore((state) => state.boot!.layouts);
  const selectedId = useEdit((state) => state.selectedLayoutId);
  const applied = useSelectedLayout();

  const choose = (id: string | undefined) => {
    if (id) screen.setState({ picking: false });
    document.run((state) => setLayout(state, id));
    // Read after the operation has run. Regions stay among the elements while a layout is applied,
    // so the notice tells the user why they vanish from the export.
    if (id && document.state.elements.some(({ kind }) => kind === "region"))
      document.notify(
        "Layout applied. Pinned regions are hidden in layout exports; choose Original composition to use them again.",
      );
  };

  return (
    <Menu
      label="Apply a layout"
      align="end"
      trigger={(props) => (
        <Button
          {...props}
          variant="ghost"
          density="compact"
          data-tour="editor-layouts"
          icon={<LayoutTemplate />}
          hint={applied ? `Applied: ${applied.name}` : "Apply a saved layout to this clip"}
          onClick={() => props["aria-expanded"] || useVelmoraStore.getState().refreshLayouts()}
        >
          Layouts
          {applied && <span className="ce-applied vl-truncate">{applied.name}</span>}
          {props["aria-expanded"] ? <ChevronUp /> : <ChevronDown />}
        </Button>
      )}
      header={<p className="ce-menu-text vl-eyebrow">Apply a layout</p>}
      items={[
        {
          id: "",
          label: "Original composition",
          description: "Use the editor’s canvas and elements",
          icon: (
            <span className="ce-thumbnail">
              <SquareDashed />
            </span>
          ),
          checked: !selectedId,
          // The empty id serves the menu only. The edit marks the absence of a layout with
          // undefined, so that is what is passed on.
          onSelect: () => choose(undefined),
        },
        ...layouts.map((layout) => ({
          id: layout.id,
          label: layout.name,
          description: LAYOUT_ASPECT_LABELS[layout.aspect],
          icon: <Thumbnail layout={layout} />,
          hint: ASPECT_GLYPHS[layout.aspect],
          checked: layout.id === selectedId,
          onSelect: () => choose(layout.id),
        })),
      ]}
      footer={
        <>
          {layouts.length === 0 && (
            <p className="ce-menu-text ce-note">Create a layout in Layouts to apply it here.</p>
          )}
          {selectedId && !applied && (
            <p className="ce-menu-text ce-note">
              The selected layout was deleted. Choose another layout or Original composition.
            </p>
          )}
        </>
      }
    />
  );
}

function Thumbnail({ layout }: { layout: ClipLayout }) {
  return (
    <span className="ce-thumbnail" aria-hidden>
      <LayoutSurface
        still
        layout={layout}
        clip={useClip()}
        style={{ width: THUMBNAIL_PX * canvasRatio(layout.aspect) }}
      />
    </span>
  );
}
