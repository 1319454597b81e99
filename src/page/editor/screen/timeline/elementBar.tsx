import { memo, type PointerEvent, useMemo } from "react";
import { flushSync } from "react-dom";
import { mapOutputToSource } from "#model/editing/outputTime.ts";
import { startDrag } from "../../../ui/index.ts";
import { type EditorElement, findElement, selectedElementId } from "../../model/document.ts";
import { dragElementEdge, nudgeElement } from "../../model/elements.ts";
import { outputDurationSeconds, rangeOutputWindows } from "../../model/plan.ts";
import { selectElement, showsAtPlayhead } from "../../model/playhead.ts";
import { moveElementToTrack } from "../../model/rows.ts";
import { elementView } from "../../model/view.ts";
import { type KeyStep, keyDrag } from "../../widgets/keyDrag.ts";
import type { ClipDocument } from "../clipDocument.ts";
import { useCaptionText, useEdit, useEditor } from "../context.ts";
import { outputAxis } from "../scrub.ts";

const DRAG_THRESHOLD_PX = 4;
/** A narrower bar has no room for a letter; its tooltip names it. */
const LABEL_PERCENT = 3;
const NARROWEST_PERCENT = 0.6;

export const ElementBar = memo(function ElementBar({ element }: { element: EditorElement }) {
  const editor = useEditor();
  const segments = useEdit((state) => state.segments);
  const selected = useEdit((state) => selectedElementId(state) === element.id);
  const active = useEdit((state) => showsAtPlayhead(state, element));
  const label = useCaptionText(element) ?? (element.kind === "region" ? "Region" : "Webcam");
  const { windows, note } = useMemo(() => elementView(segments, element), [segments, element]);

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
        // A short bar lies over a long one on its row, so that both can be reached; of equals, the selected.
        zIndex: 2 * (101 - Math.round(width)) + Number(selected),
      }}
      onPointerDown={drag("body")}
      onKeyDown={(event) =>
        keyDrag(
          event,
          (step) => stepElement(event.currentTarget, editor.document, element, step),
          () => editor.document.settle(),
        )
      }
      onClick={() => editor.document.look((state) => selectElement(state, element.id))}
      onDoubleClick={() => element.kind === "text" && editor.editCaption(element)}
    >
      {windows.length > 1 &&
        windows.map(({ startPercent, widthPercent }) => (
          <span
            key={startPercent}
            className="ce-bar-window"
            style={{
              left: `${((startPercent - first.startPercent) / width) * 100}%`,
              width: `${(widthPercent / width) * 100}%`,
            }}
          />
        ))}
      <i onPointerDown={drag("start")} />
      {width >= LABEL_PERCENT && <span className="ce-bar-label vl-truncate">{label}</span>}
      <i onPointerDown={drag("end")} />
    </button>
  );
});

/** The body moves in time and to the row under the pointer, an edge in time alone; together they are one undo step. */
function dragElement(
  press: PointerEvent,
  document: ClipDocument,
  { id, startSeconds }: EditorElement,
  part: "body" | "start" | "end",
): void {
  const lanes = press.currentTarget.closest(".ce-lanes")!;
  const rows = [...lanes.querySelectorAll<HTMLElement>("[data-track]")].map((lane) => ({
    trackId: lane.dataset.track!,
    box: lane.getBoundingClientRect(),
  }));
  const outputAt = outputAxis(press, document);
  const sourceAt = (pointer: Parameters<typeof outputAt>[0]) =>
    mapOutputToSource(document.state.segments, outputAt(pointer))!.sourceSeconds;
  const grabbed = sourceAt(press);

  press.stopPropagation();
  document.look((state) => selectElement(state, id));
  startDrag(press, {
    thresholdPx: DRAG_THRESHOLD_PX,
    onMove: ({ event }) => {
      const at = sourceAt(event);
      if (part !== "body") return document.live((state) => dragElementEdge(state, id, part, at));
      const wanted = startSeconds + at - grabbed;
      document.live((state) => nudgeElement(state, id, wanted - (findElement(state, id)?.startSeconds ?? 0)));
      const row = rows.find(({ box }) => box.top <= event.clientY && event.clientY <= box.bottom);
      if (row) document.live((state) => moveElementToTrack(state, id, row.trackId));
    },
    onEnd: () => document.settle(),
  });
}

/** Sideways the bar moves in time, or its end alone; up and down it changes its row. */
function stepElement(bar: Element, document: ClipDocument, element: EditorElement, step: KeyStep): void {
  const { id, trackId } = element;
  const { segments, tracks } = document.state;
  const lanes = bar.closest(".ce-lanes")!;
  const windows = rangeOutputWindows(segments, element);
  const from = step.resizes ? windows.at(-1)!.endSeconds : windows[0]!.startSeconds;
  const sourceAt = (outputSeconds: number) => mapOutputToSource(segments, outputSeconds)!.sourceSeconds;
  const to = sourceAt(from + step.x * outputDurationSeconds(segments));
  const row = tracks[tracks.findIndex((track) => track.id === trackId) + Math.sign(step.y)];

  flushSync(() => {
    document.look((state) => selectElement(state, id));
    document.live((state) => {
      if (step.y !== 0) return moveElementToTrack(state, id, row?.id ?? trackId);
      return step.resizes
        ? dragElementEdge(state, id, "end", to)
        : nudgeElement(state, id, to - sourceAt(from));
    });
  });
  // On another row the bar is another button.
  lanes.querySelector<HTMLElement>(".ce-bar[aria-pressed=true]")?.focus();
}
