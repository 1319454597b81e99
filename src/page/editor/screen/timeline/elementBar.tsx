import { memo, type PointerEvent } from "react";
import { useShallow } from "zustand/shallow";
import { mapOutputToSource } from "#model/editing/outputTime.ts";
import { startDrag } from "../../../ui/index.ts";
import { type EditorElement, findElement, selectedElementId } from "../../model/document.ts";
import { dragElementEdge, nudgeElement } from "../../model/elements.ts";
import { selectElement, showsAtPlayhead } from "../../model/playhead.ts";
import { moveElementToTrack } from "../../model/rows.ts";
import type { ClipDocument } from "../clipDocument.ts";
import { useCaptionText, useEdit, useEditor, useElementView } from "../context.ts";
import { outputAxis } from "../scrub.ts";

const DRAG_THRESHOLD_PX = 4;
const NARROWEST_PERCENT = 0.6;

/** The bars of all elements on one row. */
export function ElementBars({ trackId }: { trackId: string }) {
  const elements = useEdit(useShallow((state) => state.elements.filter((each) => each.trackId === trackId)));
  return elements.map((element) => <ElementBar key={element.id} element={element} />);
}

const ElementBar = memo(function ElementBar({ element }: { element: EditorElement }) {
  const editor = useEditor();
  const selected = useEdit((state) => selectedElementId(state) === element.id);
  const active = useEdit((state) => showsAtPlayhead(state, element));
  const label = useCaptionText(element) ?? (element.kind === "region" ? "Region" : "Webcam");
  const { windows, note } = useElementView(element);

  const [first, last] = [windows[0], windows.at(-1)];
  if (!first || !last) {
    return (
      <span className="ce-bar-cut vl-truncate" title={note}>
        {label} · cut out of the export
      </span>
    );
  }
  const width = last.startPercent + last.widthPercent - first.startPercent;
  const drag = (part: "body" | "start" | "end") => (press: PointerEvent) =>
    dragElement(press, editor.document, element, part);
  return (
    <button
      type="button"
      className="ce-bar"
      title={note ?? label}
      aria-pressed={selected}
      data-kind={element.kind}
      data-active={active || undefined}
      style={{
        left: `min(${first.startPercent}%, 100% - 8px)`,
        width: `${Math.max(width, NARROWEST_PERCENT)}%`,
        // A short bar lies over a long one on its row, so that both can be reached. Of equals the selected is on top.
        zIndex: 2 * (101 - Math.round(width)) + Number(selected),
      }}
      onPointerDown={drag("body")}
      onClick={() => editor.document.look((state) => selectElement(state, element.id))}
      onDoubleClick={() => element.kind === "text" && editor.editCaption(element)}
    >
      {windows.map(({ startPercent, widthPercent }) => (
        <span
          // The key stays the same while the bar moves: a page that gains and loses elements in every frame costs time.
          key={startPercent - first.startPercent}
          className="ce-bar-window"
          style={{
            left: `${width && ((startPercent - first.startPercent) / width) * 100}%`,
            width: `${width ? (widthPercent / width) * 100 : 100}%`,
          }}
        />
      ))}
      <i onPointerDown={drag("start")} />
      <span className="ce-bar-label vl-truncate">{label}</span>
      <i onPointerDown={drag("end")} />
    </button>
  );
});

/**
 * Drags an element's bar. Its body moves in time and, at the release, to the row under the pointer; an edge moves only
 * in time. The whole drag is one undo step.
 */
function dragElement(
  press: PointerEvent,
  document: ClipDocument,
  { id, startSeconds }: EditorElement,
  part: "body" | "start" | "end",
): void {
  const rows = [...press.currentTarget.closest(".ce-lanes")!.querySelectorAll<HTMLElement>("[data-track]")];
  const boxes = rows.map((row) => row.getBoundingClientRect());
  let below: HTMLElement | undefined;
  const goOver = (row: HTMLElement | undefined) => {
    if (below !== row) below?.removeAttribute("data-below");
    row?.setAttribute("data-below", "");
    below = row;
  };
  const outputAt = outputAxis(press, document);
  const sourceAt = (pointer: Parameters<typeof outputAt>[0]) =>
    mapOutputToSource(document.state.segments, outputAt(pointer))!.sourceSeconds;
  const grabbed = sourceAt(press);

  press.stopPropagation();
  document.look((state) => selectElement(state, id));
  startDrag(press, {
    thresholdPx: DRAG_THRESHOLD_PX,
    axis: "x",
    onMove: ({ event }) => {
      const at = sourceAt(event);
      if (part !== "body") return document.live((state) => dragElementEdge(state, id, part, at));
      const wanted = startSeconds + at - grabbed;
      document.live((state) => nudgeElement(state, id, wanted - (findElement(state, id)?.startSeconds ?? 0)));
      goOver(
        rows.find((_, index) => boxes[index]!.top <= event.clientY && event.clientY <= boxes[index]!.bottom),
      );
    },
    onEnd: () => {
      const trackId = below?.dataset.track;
      goOver(undefined);
      if (trackId) document.live((state) => moveElementToTrack(state, id, trackId));
      document.settle();
    },
  });
}
