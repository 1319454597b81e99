import { isTyping, shortcutKey } from "../../ui/index.ts";
import { selectedElementId, selectedSegmentIndex } from "../model/document.ts";
import { removeElement } from "../model/elements.ts";
import { outputDurationSeconds } from "../model/plan.ts";
import { clearSelection, playheadCue } from "../model/playhead.ts";
import { deleteSegment, mergeWithNext, splitSegmentAt } from "../model/segments.ts";
import type { Editor } from "./editor.ts";

const STEP_SECONDS = 0.1;
const LARGE_STEP_SECONDS = 1;
/** The browser may act on these keys, too: Escape closes whatever else is open, and Ctrl+C copies a selected message. */
const KEYS_PASSED_ON = ["escape", "c", "v"];

const TEXTS = "input:not([type=range], [type=checkbox]), textarea";

/** Saves from wherever the keyboard is, also from inside a dialog. */
export function onSaveKey({ document, screen }: Editor, event: KeyboardEvent): void {
  if (!isCommand(event, "s") || screen.getState().autoEditRun) return;
  event.preventDefault();
  void document.save();
}

export function onScreenKey(editor: Editor, event: KeyboardEvent): void {
  const { document, screen } = editor;
  if (screen.getState().autoEditRun) return;
  // In a text, undo takes back the typing.
  if (isCommand(event, "z") && !(event.target as Element).matches(TEXTS)) {
    event.preventDefault();
    document.notify(undefined);
    if (event.shiftKey) document.redo();
    else document.undo();
    return;
  }
  // ⌘M is the system's, and minimises the window.
  if (isTyping(event) || isCommand(event, "m")) return;
  const key = shortcutKey(event);
  const act = singleKeys(editor, event.shiftKey)[key];
  if (!act) return;
  if (!KEYS_PASSED_ON.includes(key)) event.preventDefault();
  // Only the arrows repeat while they are held down. Delete would remove the caption, and then the footage.
  if (!event.repeat || key.startsWith("arrow")) act();
}

const isCommand = (event: KeyboardEvent, letter: string) =>
  (event.metaKey || event.ctrlKey) && shortcutKey(event) === letter;

function singleKeys({ document, playback, screen }: Editor, shift: boolean): Record<string, () => void> {
  const { state } = document;
  const cue = playheadCue(state);
  const target = selectedSegmentIndex(state) ?? cue?.segmentIndex;
  const element = selectedElementId(state);
  const step = shift ? LARGE_STEP_SECONDS : STEP_SECONDS;
  const remove = () => {
    if (element) document.run((state) => removeElement(state, element));
    else if (target !== undefined) document.run((state) => deleteSegment(state, target));
  };
  return {
    escape: () => {
      const { picking, speedOpen } = screen.getState();
      if (picking) screen.setState({ picking: false });
      else if (speedOpen) screen.setState({ speedOpen: false });
      else document.look(clearSelection);
    },
    ...(playback.source && { " ": () => playback.toggle() }),
    v: () => screen.setState({ tool: "cursor" }),
    c: () => screen.setState({ tool: "split" }),
    s: () => cue && document.run((state) => splitSegmentAt(state, cue.segmentIndex, cue.sourceSeconds)),
    m: () => target !== undefined && document.run((state) => mergeWithNext(state, target)),
    backspace: remove,
    delete: remove,
    arrowleft: () => document.seek(state.playheadOutputSeconds - step),
    arrowright: () => document.seek(state.playheadOutputSeconds + step),
    home: () => document.seek(0),
    end: () => document.seek(outputDurationSeconds(state.segments)),
  };
}
