import { expect, test } from "vitest";
import { clipUserEditSchema } from "#contract/requests.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { userEditSchema } from "#model/clip.ts";
import { validateEditSegments } from "#model/editing/editSegments.ts";
import { resolveWebcamPlacement } from "#model/webcamPlacement.ts";
import { plannedClip, segment } from "../testing/plannedClip.ts";
import { randomOperation } from "../testing/randomOperation.ts";
import { applyPlan, describeLostCaptions } from "./applyPlan.ts";
import { addWebcamElement, placeWebcam } from "./camera.ts";
import {
  type EditOperation,
  type EditorState,
  elementRows,
  isText,
  selectedSegmentIndex,
} from "./document.ts";
import {
  addRegionElement,
  addTextElement,
  dragElementEdge,
  nudgeElement,
  removeElement,
  setElementPosition,
  updateTextElement,
} from "./elements.ts";
import { documentsEqual } from "./equality.ts";
import { canUndo, createHistory, type EditorHistory, editorHistory } from "./history.ts";
import { DEFAULT_TEXT_STYLE } from "./limits.ts";
import { playheadCue, selectSegment, setPlayheadOutput } from "./playhead.ts";
import { moveElementToTrack, moveTrack, removeTrack } from "./rows.ts";
import { createEditorState, toUserEdit } from "./savedEdit.ts";
import { deleteSegment, mergeWithNext, setAspect, setSegmentSpeed, splitSegmentAt } from "./segments.ts";

const clip = plannedClip({ webcamPath: "/clips/camera.webm", webcamOffsetSeconds: 2 });
const start = createEditorState(clip);
const caption = (startSeconds: number, endSeconds: number, content = " {pnl} ") => ({
  content,
  startSeconds,
  endSeconds,
  style: DEFAULT_TEXT_STYLE,
});
const after = (...operations: EditOperation[]) =>
  operations.reduce((state, operation) => {
    const result = operation(state);
    expect(result.message).toBeUndefined();
    return result.state;
  }, start);
const TWO_LINES = 2.5 * DEFAULT_TEXT_STYLE.fontSize;
const captioned = after((state) => addTextElement(state, caption(5, 8)));
const text = (state: EditorState) => state.elements.find((element) => element.kind === "text")!;
const { id } = text(captioned);

test("new captions stand at the bottom, each above those that show with it, on the first row that is free", () => {
  const four = after(
    (state) => addTextElement(state, caption(0, 5)),
    (state) => addTextElement(state, caption(4, 8)),
    (state) => addTextElement(state, caption(4.5, 5)),
    (state) => addTextElement(state, caption(8, 10)),
  );
  const texts = four.elements.filter(isText);
  const rows = elementRows(four).map(({ id }) => id);
  expect(texts.map(({ trackId }) => rows.indexOf(trackId))).toEqual([0, 1, 2, 0]);
  const [first, second, third, fourth] = texts.map(({ position }) => position.y);
  expect([first, fourth]).toEqual([0.88, 0.88]);
  expect(first! - second!).toBeGreaterThan(TWO_LINES);
  expect(second! - third!).toBeGreaterThan(TWO_LINES);
});

test.each<[string, EditOperation]>([
  ["was removed", (state) => removeElement(state, text(state).id)],
  ["was moved up a little", (state) => setElementPosition(state, text(state).id, 0.5, 0.78)],
])("a new caption covers no other after one %s", (_, change) => {
  const { elements } = after(
    (state) => addTextElement(state, caption(0, 5)),
    (state) => addTextElement(state, caption(0, 5)),
    change,
    (state) => addTextElement(state, caption(0, 5)),
  );
  const heights = elements.filter(isText).map(({ position }) => position.y);
  const added = heights.pop()!;
  expect(Math.min(...heights.map((y) => Math.abs(y - added)))).toBeGreaterThan(TWO_LINES);
});

test("another plan moves nothing that covers the recording, and tells what hardly shows", () => {
  const covered = after(
    (state) => addTextElement(state, caption(0, 9)),
    (state) => addTextElement(state, caption(9, 10)),
    (state) => addTextElement(state, caption(20, 30)),
    (state) => addRegionElement(state, { x: 0, y: 0, width: 0.5, height: 0.1 }),
  );
  const { state } = applyPlan(covered, {
    sourceDurationSeconds: 40,
    segments: [segment(0, 10, 5), segment(30, 40)],
  });
  expect(state.elements).toEqual(covered.elements);
  expect(describeLostCaptions(state)).toBe("2 captions cut out or too brief to read");
});

test.each<[string, EditOperation]>([
  ["A split must leave at least 0.1s on each side.", (state) => splitSegmentAt(state, 0, 0.05)],
  ["A split must leave at least 0.1s on each side.", (state) => splitSegmentAt(state, 0, 15)],
  ["This is the only segment left.", (state) => deleteSegment(deleteSegment(state, 0).state, 0)],
  ["Segment 2 is already at 2x.", (state) => setSegmentSpeed(state, 1, 2.00004)],
  ["Those two segments are not adjacent", (state) => mergeWithNext(state, 0)],
  ["There is no segment after this one", (state) => mergeWithNext(state, 1)],
  [
    "Those segments run at 2.5x and 1x.",
    (state) => mergeWithNext(setSegmentSpeed(splitSegmentAt(state, 0, 5).state, 0, 2.5).state, 0),
  ],
  [
    "This clip already exports at Original size.",
    (state) => setAspect(setAspect(state, "original").state, "original"),
  ],
  ["Every moment that range covers has been cut", (state) => addTextElement(state, caption(12, 18))],
  ["An element must be on screen for at least 0.2s.", (state) => addTextElement(state, caption(1, 1.19))],
  ["An element cannot run past the end", (state) => updateTextElement(state, id, caption(5, 41))],
  ["Type the text before adding", (state) => addTextElement(state, caption(1, 2, "  "))],
  ["The video row holds the clip's own segments", (state) => moveElementToTrack(state, id, "track-video")],
  ["The camera lane only holds the camera.", (state) => moveElementToTrack(state, id, "track-webcam")],
  ["The video row is the clip itself", (state) => removeTrack(state, "track-video")],
  ["There is no such row to move it to.", (state) => moveTrack(state, "track-elements", -1)],
  ["The element is already as far", (state) => nudgeElement(nudgeElement(state, id, 100).state, id, 1)],
  ["Drag a bigger area", (state) => addRegionElement(state, { x: 0.995, y: 0, width: 0.5, height: 0.5 })],
  ["The camera already has its lane", addWebcamElement],
])("refused: %s", (sentence, operation) => {
  expect(operation(captioned)).toMatchObject({ changed: false, message: expect.stringContaining(sentence) });
});

test("a range stays inside the recording and keeps its least length", () => {
  const range = (operation: EditOperation) => {
    const { startSeconds, endSeconds } = text(operation(captioned).state);
    return [startSeconds, endSeconds];
  };
  expect(range((state) => nudgeElement(state, id, 100))).toEqual([37, 40]);
  expect(range((state) => dragElementEdge(state, id, "start", 30))).toEqual([7.8, 8]);
  expect(range((state) => dragElementEdge(state, id, "end", 99))).toEqual([5, 40]);
});

test("a caption without a row gets one, and a caption that is all cut can still be reworded", () => {
  const state = after(
    (state) => removeTrack(state, "track-elements"),
    (state) => addTextElement(state, caption(5, 8)),
    (state) => deleteSegment(state, 0),
    (state) => updateTextElement(state, text(state).id, caption(5, 8, "later")),
  );
  expect(state.tracks.map(({ name }) => name)).toEqual(["Camera", "Video", "Row 1"]);
  expect(text(state)).toMatchObject({ content: "later", trackId: state.tracks[2]!.id });
});

test("the first change to the camera keeps everything else as the stage showed it", () => {
  const shown = { ...resolveWebcamPlacement(undefined, 4 / 3), cornerRadius: 0.1 };
  const state = after((state) => placeWebcam(state, shown, { fit: "contain" }));
  expect(toUserEdit(state)!.webcam).toEqual({
    startSeconds: 2,
    endSeconds: 40,
    placement: { ...shown, fit: "contain" },
  });
});

test.each([
  [9.9, 0, 9.9],
  [10, 1, 20],
  [12.5, 1, 25],
  [99, 1, 30],
])("output second %d plays segment %d at source second %d", (output, segmentIndex, sourceSeconds) => {
  expect(playheadCue(setPlayheadOutput(start, output))).toMatchObject({ segmentIndex, sourceSeconds });
});

test.each<[string, EditOperation, number | undefined]>([
  ["a split before it", (state) => splitSegmentAt(state, 0, 5), 2],
  ["a split of it", (state) => splitSegmentAt(state, 1, 25), 1],
  ["a cut before it", (state) => deleteSegment(state, 0), 0],
  ["the deletion of the last one, which it was", (state) => deleteSegment(state, 1), undefined],
])("the selection stays on its footage after %s, and when that is undone", (_, operation, index) => {
  const selected = selectSegment(start, 1);
  const document = operation(selected).state;
  expect(selectedSegmentIndex(document)).toBe(index);
  const history = editorHistory(createHistory(selected), { type: "commit", document });
  const undone = editorHistory(history, { type: "undo" }).present;
  expect(selectedSegmentIndex(undone)).toBe(index === undefined ? undefined : 1);
});

test("after a segment was deleted the one that took its place is selected", () => {
  const state = after(
    (state) => splitSegmentAt(state, 0, 5),
    (state) => deleteSegment(selectSegment(state, 1), 1),
  );
  expect([selectedSegmentIndex(state), state.segments[1]!.start]).toEqual([1, 20]);
});

test("undo leaves the playhead and the selection where they are, as far as they still exist", () => {
  const slowed = selectSegment(
    setPlayheadOutput(
      after((state) => setSegmentSpeed(state, 0, 0.5)),
      22,
    ),
    1,
  );
  const history = editorHistory(createHistory(start), { type: "commit", document: slowed });
  const { present } = editorHistory(history, { type: "undo" });
  expect(present).toMatchObject({
    playheadOutputSeconds: 15,
    selection: { index: 1 },
    segments: start.segments,
  });
});

const SEEDS = Number(process.env.SEEDS ?? 40);

test("whatever is done, the core takes the edit, it loads as it was saved, and it can all be undone", () => {
  const act = (history: EditorHistory, type: "settle" | "undo" | "redo") => editorHistory(history, { type });
  for (let seed = 1; seed <= SEEDS; seed++) {
    const random = seededRandom(seed);
    let history = createHistory(start);
    for (let step = 0; step < 100; step++) {
      const where = `seed ${seed}, step ${step}`;
      const before = history.present;
      // A drag is one step, however many moves it has.
      const moves = Math.ceil(random() * 4);
      for (let move = 0; move < moves; move++) {
        const { state } = randomOperation(random, history.present, clip, ["layout"])(history.present);
        history = editorHistory(history, { type: moves > 1 ? "live" : "commit", document: state });
      }
      history = act(history, "settle");
      if (!documentsEqual(history.present, before)) {
        const undone = act(history, "undo");
        const redone = act(undone, "redo");
        expect(documentsEqual(undone.present, before), where).toBe(true);
        expect(documentsEqual(redone.present, history.present), where).toBe(true);
        history = random() < 0.2 ? undone : redone;
      }

      const accepted = clipUserEditSchema.parse(toUserEdit(history.present));
      validateEditSegments(accepted.segments, accepted.sourceDurationSeconds, "user");
      const userEdit = userEditSchema.parse(JSON.parse(JSON.stringify(accepted)));
      const loaded = createEditorState({ ...clip, template: history.present.template, userEdit });
      expect(documentsEqual(loaded, history.present), where).toBe(true);
    }
    while (canUndo(history)) history = act(history, "undo");
    expect(toUserEdit(history.present, "now")).toEqual(toUserEdit(start, "now"));
  }
});
