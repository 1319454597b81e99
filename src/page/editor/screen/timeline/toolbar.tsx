/*
 * Renders the controls around the timeline: the tool switch, the operations on the selected
 * segment, the source and layout controls, and the history buttons. Modes such as the tool, the
 * open speed menu and the source band are written to the screen state, while changes to the clip
 * go through the document. The selected segment decides much of what is shown: without one, its
 * buttons are disabled and the hint is about the tool instead.
 */
import {
  ChartLine,
  ChevronDown,
  FoldHorizontal,
  MousePointer2,
  Redo2,
  RotateCcw,
  Scissors,
  Trash2,
  Undo2,
} from "lucide-react";
import { EM_DASH } from "#model/tradeFigures.ts";
import { Button, IconButton, Segmented } from "../../../ui/index.ts";
import { canRedo, canUndo } from "../../model/history.ts";
import { canMergeWithNext, deleteSegment, mergeWithNext, setSegmentSpeed } from "../../model/segments.ts";
import { SEGMENT_KIND_LABELS, type SegmentView, selectedSegmentView } from "../../model/view.ts";
import { useDocument, useEdit, useEditor, useScreen } from "../context.ts";
import { LayoutsMenu } from "./layoutsMenu.tsx";

/**
 * The const assertion keeps the values as literal types, so that the tool handed to onChange is
 * more than a plain string and can also index TOOL_HINTS.
 */
const TOOLS = [
  { value: "cursor", label: "Cursor — scrub and select (V)", icon: <MousePointer2 /> },
  { value: "split", label: "Split — click a segment where the cut should go (C)", icon: <Scissors /> },
] as const;
const TOOL_HINTS = { cursor: "", split: "SPLIT · CLICK A SEGMENT WHERE THE CUT SHOULD GO" };
/**
 * Shortcuts, not the full set of speeds: the Custom entry opens a dialog for others. A segment at
 * 5x shows 5x on the button while no preset is checked.
 */
const SPEED_PRESETS = [1, 1.5, 2, 3, 4, 6, 8, 12, 16, 24, 32, 50];

export function Toolbar() {
  const { document, screen } = useEditor();
  const tool = useScreen((state) => state.tool);
  const showSource = useScreen((state) => state.showSource);
  const segments = useEdit((state) => state.segments);
  // Undefined when nothing is selected. The delete and merge handlers assert that it exists, which
  // holds because their buttons are disabled without it; anyone who loosens those conditions must
  // guard the handlers too.
  const selected = useEdit(selectedSegmentView);
  // Asks the history itself, so the buttons follow what the document can undo or redo and not a
  // count kept here.
  const undoable = useDocument(({ history }) => canUndo(history));
  const redoable = useDocument(({ history }) => canRedo(history));
  // Undefined without a selection, but the hint prints it only in the branch where a segment is
  // selected.
  const kind = selected && SEGMENT_KIND_LABELS[selected.segment.kind].toUpperCase();

  return (
    <div className="ce-toolbar" data-tour="editor-timeline">
      <Segmented label="Tool" value={tool} options={TOOLS} onChange={(tool) => screen.setState({ tool })} />
      <IconButton
        label="Delete the selected segment"
        disabled={!selected}
        onClick={() => document.run((state) => deleteSegment(state, selected!.index))}
      >
        <Trash2 />
      </IconButton>
      <IconButton
        label="Merge the selected segment with the next one"
        disabled={!selected || !canMergeWithNext(segments, selected.index)}
        onClick={() => document.run((state) => mergeWithNext(state, selected!.index))}
      >
        <FoldHorizontal />
      </IconButton>
      <SpeedMenu selected={selected} />
      <span className="ce-hint">
        <span>
          {selected ? `SEGMENT ${selected.index + 1} OF ${segments.length} · ${kind}` : TOOL_HINTS[tool]}
        </span>
      </span>
      <Button
        variant="ghost"
        density="compact"
        icon={<ChartLine />}
        hint="Show what the recording itself contained, on its own axis"
        aria-pressed={showSource}
        onClick={() => screen.setState({ showSource: !showSource })}
      >
        Source timeline
      </Button>
      <LayoutsMenu />
      <span className="ce-rule" />
      <IconButton label="Undo" disabled={!undoable} onClick={() => document.undo()}>
        <Undo2 />
      </IconButton>
      <IconButton label="Redo" disabled={!redoable} onClick={() => document.redo()}>
        <Redo2 />
      </IconButton>
      <IconButton label="Go back to the automatic plan" onClick={() => document.backToAutomatic()}>
        <RotateCcw />
      </IconButton>
    </div>
  );
}

/** Stays open beside the work: only a choice, its own button and Escape close it. */
function SpeedMenu({ selected }: { selected: SegmentView | undefined }) {
  const { document, screen } = useEditor();
  // The flag can stay true while no segment is selected. The menu is then hidden and aria-expanded
  // is false, and the menu shows again as soon as a segment is selected.
  const open = useScreen((state) => state.speedOpen);
  // The 0 only gives index a number when nothing is selected. It never reaches setSegmentSpeed,
  // because the presets are rendered only with a segment; otherwise a choice could change the
  // first segment by mistake.
  const { index = 0, segment } = selected ?? {};
  const choose = (speed: number) => {
    // A preset has to close the menu itself, since nothing else here reacts to the choice. The
    // Custom entry does so in the same update that opens its dialog, so the two are not shown
    // together.
    screen.setState({ speedOpen: false });
    document.run((state) => setSegmentSpeed(state, index, speed));
  };
  return (
    <div className="ce-speed">
      <Button
        density="compact"
        aria-haspopup="menu"
        aria-expanded={open && segment !== undefined}
        hint={segment && `Segment ${index + 1} plays at ${segment.speed}x`}
        disabledReason={segment ? undefined : "Select a segment to change its speed"}
        onClick={() => screen.setState({ speedOpen: !open })}
      >
        <small>SPEED</small> {segment ? `${segment.speed}x` : EM_DASH}
        <ChevronDown />
      </Button>
      {open && segment && (
        <div className="ce-speeds" role="menu" aria-label="Segment speed">
          {SPEED_PRESETS.map((speed) => (
            <Button
              key={speed}
              size="small"
              variant={speed === segment.speed ? "secondary" : "ghost"}
              role="menuitemradio"
              aria-checked={speed === segment.speed}
              onClick={() => choose(speed)}
            >
              {speed}x
            </Button>
          ))}
          <Button
            size="small"
            variant="ghost"
            role="menuitem"
            onClick={() => screen.setState({ speedOpen: false, dialog: { kind: "speed" } })}
          >
            Custom…
          </Button>
        </div>
      )}
    </div>
  );
}
