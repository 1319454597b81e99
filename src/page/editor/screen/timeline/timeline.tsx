/*
 * Lays out the timeline: row names in a gutter beside lanes that share one horizontal axis of
 * output time, with a ruler below and the source recording above on request. The tracks of the
 * edit drive both the gutter and the lanes, so the two must keep the same order and heights. A
 * press that no block or bar has claimed reaches the lanes' handler, which clears the selection
 * and scrubs. Changes to rows run as document operations.
 */
import { ArrowDown, ArrowUp, Plus, X } from "lucide-react";
import { type PointerEvent, useRef } from "react";
import { flushSync } from "react-dom";
import { Badge, Button, classes, IconButton, useDeliberatePress } from "../../../ui/index.ts";
import { type EditorTrack, elementRows } from "../../model/document.ts";
import { clearSelection } from "../../model/playhead.ts";
import { addTrack, moveTrack, removeTrack } from "../../model/rows.ts";
import { buildTicks, formatTimecode } from "../../model/view.ts";
import { useEdit, useEditor, useOutputSeconds, usePlayheadPercent, useScreen } from "../context.ts";
import { scrub } from "../scrub.ts";
import { PlayheadTime } from "../stage/transport.tsx";
import { ElementBars } from "./elementBar.tsx";
import { SegmentBlocks } from "./segmentBlocks.tsx";
import { SourceBand } from "./sourceBand.tsx";
import "./timeline.css";

const ROW_UNIT_PX = 46;
/**
 * Multiples of ROW_UNIT_PX: a video row is 46 pixels high, an element row 25.3 and a webcam row
 * 19.32. A new track kind needs an entry here, or its height can't be computed.
 */
const TRACK_HEIGHT_UNITS = { webcam: 0.42, video: 1, element: 0.55 };
/**
 * Used for the row name and for the lane. They sit in separate columns, so a height changed in one
 * place only would put the names out of line with their lanes.
 */
const rowHeight = ({ kind }: EditorTrack) => ({ height: ROW_UNIT_PX * TRACK_HEIGHT_UNITS[kind] });

export function Timeline() {
  const editor = useEditor();
  const { document } = editor;
  const tracks = useEdit((state) => state.tracks);
  const tool = useScreen((state) => state.tool);
  const showSource = useScreen((state) => state.showSource);
  const total = useOutputSeconds();

  // Presses on segments stop before they get here. With the split tool, a press on empty space
  // does nothing, since there is no segment to cut.
  const pressEmptySpace = (press: PointerEvent) => {
    if (tool !== "cursor") return;
    document.look(clearSelection);
    scrub(press, editor);
  };
  const gutter = useRef<HTMLDivElement>(null);
  const addRow = () => {
    // React would otherwise be free to render the new row later, and the next line would then
    // scroll to the row that was last before.
    flushSync(() => document.run(addTrack));
    // Block nearest scrolls no further than needed, and not at all if the row is already in view.
    gutter.current!.lastElementChild!.scrollIntoView({ block: "nearest" });
  };
  return (
    <section className="ce-timeline" aria-label="Timeline" data-tool={tool}>
      <div className="ce-timeline-head">
        <h2>Timeline</h2>
        <Badge tone={tool === "split" ? "info" : "neutral"}>{tool === "split" ? "Split" : "Cursor"}</Badge>
        <span className="ce-space" />
        <span className="ce-time">
          <PlayheadTime /> · exports as {formatTimecode(total)}
        </span>
      </div>
      {showSource && <SourceBand />}
      <div className="ce-rows">
        <div ref={gutter} className="ce-gutter">
          {tracks.map((track) => (
            <RowName key={track.id} track={track} />
          ))}
        </div>
        <div className="ce-lanes" data-axis onPointerDown={pressEmptySpace}>
          {tracks.map((track) => (
            <div
              key={track.id}
              className="ce-lane"
              data-track={track.id}
              data-kind={track.kind}
              style={rowHeight(track)}
            >
              {track.kind === "video" ? <SegmentBlocks /> : <ElementBars trackId={track.id} />}
            </div>
          ))}
          <Playhead />
        </div>
      </div>
      <div className="ce-rows ce-rows--foot">
        <Button size="small" variant="ghost" icon={<Plus />} onClick={addRow}>
          Row
        </Button>
        <div className="ce-ruler">
          {buildTicks(total).map(({ percent, label }) => (
            <span
              key={label}
              className="ce-tick"
              data-last={percent > 95 || undefined}
              style={{ left: `${percent}%` }}
            >
              {label}
            </span>
          ))}
        </div>
      </div>
    </section>
  );
}

/**
 * Reads the playhead's position in a component of its own, so that its movement doesn't by itself
 * render the whole timeline. The translate is a percentage of the marker's own width, which
 * therefore has to span the lanes.
 */
function Playhead() {
  const percent = usePlayheadPercent();
  return (
    <div className="ce-playhead">
      <i style={{ translate: `${percent}%` }} />
    </div>
  );
}

/**
 * The tools depend on the kind: a webcam row can only be removed, an element row can also be
 * moved, and a video row has none.
 */
function RowName({ track }: { track: EditorTrack }) {
  const { document } = useEditor();
  // Yields the props that are spread on the remove button of either kind, so both get the same
  // deliberate press and end in the same operation.
  const remove = useDeliberatePress(() => document.run((state) => removeTrack(state, track.id)));
  // The position counts among the element rows only, not among all tracks, and is looked up in the
  // state that the operation receives. Moving the third element row up asks for position 1. Moving
  // the first one up asks for -1, so moveTrack has to cope with positions outside the range.
  const move = (by: number) =>
    document.run((state) =>
      moveTrack(state, track.id, elementRows(state).findIndex(({ id }) => id === track.id) + by),
    );
  return (
    <div
      className={classes("ce-row-name", track.kind === "video" && "vl-sticky-head")}
      data-kind={track.kind}
      style={rowHeight(track)}
    >
      <span className="vl-truncate">{track.name}</span>
      <span className="ce-row-tools">
        {track.kind === "webcam" && (
          <IconButton
            size="tiny"
            label="Remove the webcam lane"
            hint="Take the camera out of this export"
            {...remove}
          >
            <X />
          </IconButton>
        )}
        {track.kind === "element" && (
          <>
            <IconButton size="tiny" label="Move this row up" onClick={() => move(-1)}>
              <ArrowUp />
            </IconButton>
            <IconButton size="tiny" label="Move this row down" onClick={() => move(1)}>
              <ArrowDown />
            </IconButton>
            <IconButton
              size="tiny"
              label="Remove this row"
              hint="Remove this row and everything on it"
              {...remove}
            >
              <X />
            </IconButton>
          </>
        )}
      </span>
    </div>
  );
}
