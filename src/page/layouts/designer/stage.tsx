import { type PointerEvent, useRef, useState } from "react";
import type { ClipRecord } from "#model/clip.ts";
import type { Rect } from "#model/geometry.ts";
import type { ClipLayout, LayoutElement } from "#model/layouts/layout.ts";
import { boxStyle, percent } from "../../logic/boxStyle.ts";
import { canvasRatio, sortedByZ } from "../../logic/layoutDocument.ts";
import {
  clampRect,
  type ResizeHandle,
  resizeRect,
  SNAP_THRESHOLD_PX,
  type SnapGuide,
  type SnapResult,
  snapMovedRect,
  snapResizedRect,
} from "../../logic/layoutGeometry.ts";
import { LAYOUT_ELEMENT_LABELS } from "../../logic/layoutTables.ts";
import { classes, startDrag } from "../../ui/index.ts";
import { LayoutSurface } from "../layoutSurface.tsx";
import type { Designer } from "./useDesigner.ts";

const HANDLES: readonly ResizeHandle[] = ["nw", "n", "ne", "e", "se", "s", "sw", "w"];

const handleStyle = (handle: ResizeHandle) => ({
  left: handle.includes("w") ? 0 : handle.includes("e") ? "100%" : "50%",
  top: handle.includes("n") ? 0 : handle.includes("s") ? "100%" : "50%",
  cursor: `${handle}-resize`,
});

interface StageProps {
  layout: ClipLayout;
  clip: ClipRecord | undefined;
  atSeconds: number;
  designer: Designer;
}

/** The canvas, with a box to grab around each element. */
export function Stage({ layout, clip, atSeconds, designer }: StageProps) {
  const { canvas, guides, grab } = useDrag(layout, designer);
  const ratio = canvasRatio(layout.aspect);
  return (
    <div
      className="designer-stage"
      data-tour="layout-editor-preview"
      onPointerDown={() => designer.select(undefined)}
    >
      <div
        ref={canvas}
        className="designer-canvas"
        style={{ aspectRatio: ratio, width: `min(100cqw, ${ratio * 100}cqh)` }}
      >
        <LayoutSurface layout={layout} clip={clip} atSeconds={atSeconds} />
        {sortedByZ(layout.elements).map((element) => {
          const selected = element.id === designer.selected?.id;
          return (
            <button
              key={element.id}
              type="button"
              tabIndex={-1}
              aria-label={`${LAYOUT_ELEMENT_LABELS[element.kind]} element`}
              aria-pressed={selected}
              className={classes("designer-box", element.hidden && "designer-box--hidden")}
              style={{ ...boxStyle(element.rect), zIndex: element.z }}
              onPointerDown={(event) => grab(event, element)}
            >
              <span className="designer-tag">{LAYOUT_ELEMENT_LABELS[element.kind]}</span>
              {selected &&
                HANDLES.map((handle) => (
                  <span
                    key={handle}
                    className="designer-handle"
                    style={handleStyle(handle)}
                    onPointerDown={(event) => grab(event, element, handle)}
                  />
                ))}
            </button>
          );
        })}
        {guides.map(({ orientation, position }) => (
          <span
            key={orientation}
            className={`designer-guide designer-guide--${orientation}`}
            style={{ [orientation === "vertical" ? "left" : "top"]: percent(position) }}
          />
        ))}
      </div>
    </div>
  );
}

/** Moves or resizes the grabbed element; the whole gesture is one step back. */
function useDrag(layout: ClipLayout, designer: Designer) {
  const canvas = useRef<HTMLDivElement>(null);
  const [guides, setGuides] = useState<SnapGuide[]>([]);

  const grab = (event: PointerEvent<HTMLElement>, element: LayoutElement, handle?: ResizeHandle) => {
    if (event.button !== 0) return;
    event.preventDefault();
    // The keys that follow are meant for the element, not for a field that was typed in before.
    (document.activeElement as HTMLElement | null)?.blur();
    event.stopPropagation();
    designer.select(element.id);

    const size = canvas.current!.getBoundingClientRect();
    const others = layout.elements
      .filter((other) => other.id !== element.id && !other.hidden)
      .map((other) => other.rect);
    let isMoving = false;
    startDrag(event, {
      thresholdPx: 1,
      onMove({ dx, dy, event: { altKey } }) {
        const travel = { dx: dx / size.width, dy: dy / size.height };
        const snapped = place(element.rect, travel, others, size, handle, altKey);
        setGuides(snapped.guides);
        designer.updateElement(element.id, { rect: snapped.rect }, !isMoving);
        isMoving = true;
      },
      onEnd: () => setGuides([]),
    });
  };
  return { canvas, guides, grab };
}

function place(
  start: Rect,
  { dx, dy }: { dx: number; dy: number },
  others: readonly Rect[],
  canvas: { width: number; height: number },
  handle: ResizeHandle | undefined,
  free: boolean,
): SnapResult {
  const rect = handle
    ? resizeRect(start, handle, dx, dy)
    : clampRect({ ...start, x: start.x + dx, y: start.y + dy });
  if (free) return { rect, guides: [] };
  const tolerances = [SNAP_THRESHOLD_PX / canvas.width, SNAP_THRESHOLD_PX / canvas.height] as const;
  return handle
    ? snapResizedRect(rect, handle, others, ...tolerances)
    : snapMovedRect(rect, others, ...tolerances);
}
