/*
 * Builds one random edit operation for a given editor state, for tests that try long or odd
 * sequences of edits. Arguments are drawn first, partly from the state and partly from ranges that
 * go past the valid limits, and then one operation is picked from a list. The caller supplies the
 * source of randomness and applies the operation. Because indexes and ids come from the state
 * passed in, the operation is meant for that same state.
 */
import { type ClipRecord, EXPORT_ASPECTS } from "#model/clip.ts";
import { resolveWebcamPlacement } from "#model/webcamPlacement.ts";
import { applyPlan } from "../model/applyPlan.ts";
import { addWebcamElement, placeWebcam, removeWebcamElement } from "../model/camera.ts";
import type { EditOperation, EditorState } from "../model/document.ts";
import {
  addRegionElement,
  addTextElement,
  dragElementEdge,
  nudgeElement,
  removeElement,
  setElementPosition,
  setRegionFrame,
  updateTextElement,
} from "../model/elements.ts";
import { DEFAULT_TEXT_STYLE } from "../model/limits.ts";
import { addTrack, moveElementToTrack, moveTrack, removeTrack } from "../model/rows.ts";
import { automaticState } from "../model/savedEdit.ts";
import {
  deleteSegment,
  mergeWithNext,
  setAspect,
  setLayout,
  setSegmentSpeed,
  setStrategy,
  splitSegmentAt,
} from "../model/segments.ts";
import { segment } from "./plannedClip.ts";

/** Anything that a user can do to the document, sensible or not. */
export function randomOperation(
  random: () => number,
  state: EditorState,
  clip: ClipRecord,
  layoutIds: readonly string[],
): EditOperation {
  // Expects random to return 0 up to but not including 1, as Math.random does. Floored, between(0,
  // 3) then gives 0, 1 or 2, which is what makes it fit for indexes.
  const between = (least: number, most: number) => least + random() * (most - least);
  // On an empty list this returns undefined in spite of its type, which is why the pick from the
  // elements below uses optional chaining.
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
  const length = clip.durationSeconds;
  const index = Math.floor(between(0, state.segments.length));
  // With no elements the id is "none", so the element operations are also tried on an id that
  // matches nothing.
  const element = pick(state.elements)?.id ?? "none";
  // Unlike the elements, the tracks must not be empty, or reading the id throws.
  const row = pick(state.tracks).id;
  // Reaches a second beyond either end: for a clip of 40 seconds, from -1 to 41.
  const at = between(-1, length + 1);
  // Can start outside the 0 to 1 range or stretch past it, so the operations receive frames that
  // don't fit the stage.
  const rect = {
    x: between(-0.1, 1.1),
    y: between(-0.1, 1.1),
    width: between(0, 1.2),
    height: between(0, 0.3),
  };
  const caption = (startSeconds: number) => ({
    content: pick([" {pnl} ", "{symbol} {elapsed}", "Two\nlines", "Up"]),
    startSeconds,
    endSeconds: startSeconds + between(0, length / 8),
    style: { ...DEFAULT_TEXT_STYLE, fontSize: between(0, 1) },
  });
  // Needs at least one segment in the state; the destructuring throws otherwise.
  const { start: from, end: to } = state.segments[index]!;
  // Often invalid on purpose. For 40 seconds and at = 35, the second segment runs backwards from
  // 35.05 to 30. For at = -0.5 it would start at -0.45 and is filtered out below, while the first
  // still ends before it starts.
  const plan = [segment(0, at), segment(at + 0.05, length * 0.75, between(0, 200))];
  // Cuts within the bounds of the chosen segment. It is listed twice below, which doubles its
  // chance.
  const split: EditOperation = (state) => splitSegmentAt(state, index, between(from, to));
  // Draws inside the arrow functions happen only when the operation runs. To repeat a sequence
  // from a seeded generator, the operations must therefore be run in the same order, and running
  // one of them twice can give two different results.
  return pick<EditOperation>([
    split,
    split,
    (state) => deleteSegment(state, index),
    (state) => setSegmentSpeed(state, index, pick([1, 2, between(-1, 120)])),
    (state) => mergeWithNext(state, index),
    (state) => setAspect(state, pick(EXPORT_ASPECTS)),
    (state) => setStrategy(state, pick(["clean", "vertical", "story", "square"])),
    (state) => setLayout(state, pick([...layoutIds, undefined])),
    (state) =>
      applyPlan(state, {
        sourceDurationSeconds: pick([length, length * 0.8]),
        segments: plan.filter(({ start }) => start >= 0),
      }),
    (state) => applyPlan(state, automaticState(clip)),
    addTrack,
    (state) => removeTrack(state, row),
    (state) => moveTrack(state, row, Math.floor(between(-1, 3))),
    (state) => moveElementToTrack(state, element, row),
    (state) => addTextElement(state, caption(from)),
    (state) => updateTextElement(state, element, caption(at)),
    (state) => setElementPosition(state, element, rect.x, rect.y),
    (state) => addRegionElement(state, rect),
    (state) => setRegionFrame(state, element, rect),
    (state) => dragElementEdge(state, element, pick(["start", "end"]), at),
    (state) => nudgeElement(state, element, between(-length, length)),
    (state) => removeElement(state, element),
    addWebcamElement,
    removeWebcamElement,
    (state) =>
      placeWebcam(
        state,
        resolveWebcamPlacement(undefined, 1),
        pick([{ frame: rect }, { source: rect }, { cornerRadius: rect.x }, { fit: "contain" as const }]),
      ),
  ]);
}
