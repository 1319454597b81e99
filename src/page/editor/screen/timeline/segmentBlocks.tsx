/*
 * Draws the video lane as a row of buttons, one for each segment, whose widths are percentages of
 * the lane. SegmentBlocks derives the views, the selected index and the index under the playhead
 * from the edit, and passes each block only what concerns it. A press on a block either selects it
 * and starts a scrub or splits it at the pressed point, depending on the tool in the screen state.
 */
import { memo, type PointerEvent } from "react";
import { mapOutputToSource } from "#model/editing/outputTime.ts";
import { selectedSegmentIndex } from "../../model/document.ts";
import { playheadCue, selectSegment } from "../../model/playhead.ts";
import { splitSegmentAt } from "../../model/segments.ts";
import { formatTimecode, SEGMENT_KIND_LABELS, type SegmentView, segmentViews } from "../../model/view.ts";
import { useEdit, useEditor } from "../context.ts";
import { outputAxis, scrub } from "../scrub.ts";

/** Narrower blocks have no room for a digit. There can be hundreds, and each label costs time in every frame of a drag. */
const NUMBER_PERCENT = 1;
/** Narrower blocks have no room for their length. */
const LENGTH_LABEL_PERCENT = 7.5;

export function SegmentBlocks() {
  const views = segmentViews(useEdit((state) => state.segments));
  const selected = useEdit(selectedSegmentIndex);
  // Reduces the cue to an index, which stays equal while the playhead moves within one segment.
  const active = useEdit((state) => playheadCue(state)?.segmentIndex);
  // Without a cue the index becomes -1, which finds no view, so no strip is drawn. The strip is
  // placed by transforms whose percentages refer to its own width, so it must be as wide as the
  // lane: a segment from 25% to 75% gives a translate of 25% and a scale of 0.5.
  const playing = views[active ?? -1];
  return (
    <>
      {views.map((view) => (
        <SegmentBlock
          key={view.index}
          view={view}
          selected={view.index === selected}
          playing={view.index === active}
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

interface SegmentBlockProps {
  view: SegmentView;
  selected: boolean;
  playing: boolean;
}

/**
 * memo compares props by identity, so a block skips a render only if segmentViews returns the same
 * view object for it.
 */
const SegmentBlock = memo(function SegmentBlock({ view, selected, playing }: SegmentBlockProps) {
  const editor = useEditor();
  const { document, screen } = editor;
  const { start, end, speed, kind } = view.segment;
  const title = `${SEGMENT_KIND_LABELS[kind]} · ${speed}x · source ${formatTimecode(start)}–${formatTimecode(end)}`;

  // Also called from onClick, but only when detail is 0, as it is for a click made with the
  // keyboard. A pointer has already been dealt with on press, and selecting again on its click
  // would also select after a split.
  const select = () => document.look((state) => selectSegment(state, view.index));
  const onPointerDown = (press: PointerEvent) => {
    // Comes before the button test, so that no press on a block reaches the lanes' own handler,
    // which would clear the selection.
    press.stopPropagation();
    if (press.button !== 0) return;
    if (screen.getState().tool === "cursor") {
      select();
      scrub(press, editor);
      return;
    }
    // The axis built from the press is applied to that same press. With segments 0 to 10 at 1x and
    // 20 to 30 at 2x, output second 12 lies 2 seconds into the second segment, so the cut falls at
    // source second 24.
    const point = mapOutputToSource(document.state.segments, outputAxis(press, document)(press))!;
    document.run((state) => splitSegmentAt(state, point.segmentIndex, point.sourceSeconds));
  };
  return (
    <button
      type="button"
      className="ce-segment"
      title={title}
      aria-pressed={selected}
      // Tab stops only at the segment under the playhead. The arrow keys move the playhead to the others.
      tabIndex={playing ? 0 : -1}
      data-kind={kind}
      data-jumps={view.jumpsInSource || undefined}
      style={{ width: `${view.widthPercent}%` }}
      onPointerDown={onPointerDown}
      onClick={({ detail }) => detail === 0 && select()}
    >
      {view.widthPercent >= NUMBER_PERCENT && (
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
