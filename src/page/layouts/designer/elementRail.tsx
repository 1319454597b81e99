import { Eye, EyeOff, Trash2 } from "lucide-react";
import type { ClipLayout, LayoutElement } from "#model/layouts/layout.ts";
import { sortedByZ } from "../../logic/layoutDocument.ts";
import { LAYOUT_ELEMENT_LABELS, LAYOUT_PALETTE } from "../../logic/layoutTables.ts";
import { IconButton } from "../../ui/index.ts";
import type { Designer } from "./useDesigner.ts";

interface ElementRailProps {
  layout: ClipLayout;
  designer: Designer;
}

/** What can be added, and what the layout holds, topmost first. */
export const ElementRail = ({ layout, designer }: ElementRailProps) => (
  <aside className="designer-rail" data-tour="layout-editor-elements">
    <section>
      <h2 className="vl-sticky-head">Add element</h2>
      <ul>
        {LAYOUT_PALETTE.map(({ kind, label, description }) => (
          <li key={kind}>
            <button
              type="button"
              className="designer-palette"
              title={description}
              onClick={() => designer.addElement(kind)}
            >
              <strong>{label}</strong>
              <small>{description}</small>
            </button>
          </li>
        ))}
      </ul>
    </section>
    <section>
      <h2 className="vl-sticky-head">
        Elements <span className="vl-muted vl-num">{layout.elements.length}</span>
      </h2>
      {layout.elements.length === 0 && (
        <p className="vl-muted">This layout has no elements yet. Add the TradingView chart to start.</p>
      )}
      <ul>
        {sortedByZ(layout.elements)
          .reverse()
          .map((element) => (
            <Row key={element.id} element={element} designer={designer} />
          ))}
      </ul>
    </section>
  </aside>
);

function Row({ element, designer }: { element: LayoutElement; designer: Designer }) {
  const { id, kind, z, hidden } = element;
  const label = LAYOUT_ELEMENT_LABELS[kind];
  const words = kind === "text" ? element.text?.trim() : undefined;
  return (
    <li className="designer-row">
      <button
        type="button"
        aria-current={id === designer.selected?.id || undefined}
        onClick={() => designer.select(id)}
      >
        <span className="vl-truncate" title={words}>
          {words ? `${label} · ${words}` : label}
        </span>
        <small className="vl-num">z{z}</small>
      </button>
      <IconButton
        size="small"
        label={hidden ? `Show ${label}` : `Hide ${label}`}
        onClick={() => designer.updateElement(id, { hidden: hidden ? undefined : true })}
      >
        {hidden ? <EyeOff /> : <Eye />}
      </IconButton>
      <IconButton size="small" label={`Remove ${label}`} onClick={() => designer.removeElement(id)}>
        <Trash2 />
      </IconButton>
    </li>
  );
}
