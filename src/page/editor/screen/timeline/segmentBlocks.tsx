import { memo, type PointerEvent } from "react";
import { mapOutputToSource } from "#model/editing/outputTime.ts";
import { selectedSegmentIndex } from "../../model/document.ts";
import { playheadCue, selectSegment } from "../../model/playhead.ts";
import { splitSegmentAt } from "../../model/segments.ts";
import { formatTimecode, SEGMENT_KIND_LABELS, type SegmentView, segmentViews } from "../../model/view.ts";
import { useEdit, useEditor } from "../context.ts";
import { outputAxis, scrub } from "../scrub.ts";

/**
 * Hundreds of blocks are to be one quiet band: narrower ones show neither their number nor their kind, and not that
 * footage was cut before them.
 */
const DETAIL_PERCENT = 2;
/** Narrower blocks have no room for their length. */
const LENGTH_LABEL_PERCENT = 7.5;

export function SegmentBlocks() {
  const views = segmentViews(useEdit((state) => state.segments));
  const selected = useEdit(selectedSegmentIndex);
  const active = useEdit((state) => playheadCue(state)?.segmentIndex);
  const playing = views[active ?? -1];
  return (
    <>
      {views.map((view) => (
        <SegmentBlock
          key={view.index}
          view={view}
          selected={view.index === selected}
          active={view === playing}
        />
      ))}
      {playing && (
        <i
          className="ce-active-strip"
          style={{ translate: `${playing.startPercent}%`, scale: `${playing.widthPercent / 100} 1` }}
        />
      )}
    </>
  );
}

const SegmentBlock = memo(function SegmentBlock(props: {
  view: SegmentView;
  selected: boolean;
  active: boolean;
}) {
  const { view, selected, active } = props;
  const editor = useEditor();
  const { document, screen } = editor;
  const { start, end, speed, kind } = view.segment;
  const hasRoom = view.widthPercent >= DETAIL_PERCENT;
  const title = `${SEGMENT_KIND_LABELS[kind]} · ${speed}x · source ${formatTimecode(start)}–${formatTimecode(end)}`;
  const select = () => document.look((state) => selectSegment(state, view.index));

  const onPointerDown = (press: PointerEvent) => {
    press.stopPropagation();
    if (press.button !== 0) return;
    if (screen.getState().tool === "cursor") {
      select();
      scrub(press, editor);
      return;
    }
    const point = mapOutputToSource(document.state.segments, outputAxis(press, document)(press))!;
    document.run((state) => splitSegmentAt(state, point.segmentIndex, point.sourceSeconds));
  };
  return (
    <button
      type="button"
      className="ce-segment"
      title={title}
      aria-pressed={selected}
      // Of hundreds of blocks only the one under the playhead is a stop of the Tab key.
      tabIndex={active ? 0 : -1}
      data-kind={hasRoom ? kind : "narrow"}
      data-jumps={(hasRoom && view.jumpsInSource) || undefined}
      style={{ width: `${view.widthPercent}%` }}
      onPointerDown={onPointerDown}
      onKeyDown={(event) => event.key === "Enter" && select()}
    >
      {hasRoom && (
        <span className="ce-segment-label">
          <span>
            {view.index + 1} {speed !== 1 && <b>{speed}x</b>}
          </span>
          {view.widthPercent >= LENGTH_LABEL_PERCENT && <small>{formatTimecode(view.outputSeconds)}</small>}
        </span>
      )}
    </button>
  );
});
