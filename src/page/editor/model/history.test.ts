import { expect, test } from "vitest";
import { plannedClip } from "../testing/plannedClip.ts";
import type { EditorState } from "./document.ts";
import { createHistory, editorHistory, type HistoryAction } from "./history.ts";
import { createEditorState } from "./savedEdit.ts";

const start = createEditorState(plannedClip());
/** The letter is the document; its case says where the playhead stands: no step, and kept through undo. */
const written = (letter: string): EditorState => ({
  ...start,
  selectedLayoutId: letter.toLowerCase(),
  playheadOutputSeconds: /[A-Z]/.test(letter) ? 5 : 0,
});
const read = ({ selectedLayoutId: letter = "", playheadOutputSeconds }: EditorState) =>
  playheadOutputSeconds > 0 ? letter.toUpperCase() : letter;

test.each([
  ["commit b, commit c, undo", "a [b] c"],
  ["commit b, undo, undo, redo, redo", "a [b]"],
  ["commit b, undo, commit c", "a [c]"],
  ["commit b, undo, commit A", "[A] b"],
  ["commit b, commit B, undo", "[A] B"],
  ["commit b, replace c, undo", "[a] c"],
  ["live b, live c, settle", "a [c]"],
  ["commit b, undo, live c, live a, settle", "[a] b"],
  ["commit b, undo, settle", "[a] b"],
  ["live b, undo, settle", "[a] b"],
  ["live b, commit c, settle", "a b [c]"],
])("%s gives %s", (script, expected) => {
  const { past, present, future } = script.split(", ").reduce(
    (history, line) => {
      const [type, letter] = line.split(" ");
      return editorHistory(history, { type, ...(letter && { document: written(letter) }) } as HistoryAction);
    },
    createHistory(written("a")),
  );
  expect([...past.map(read), `[${read(present)}]`, ...future.map(read)].join(" ")).toBe(expected);
});

test("the last hundred steps can be undone", () => {
  let history = createHistory(written("0"));
  for (let step = 1; step <= 103; step++)
    history = editorHistory(history, { type: "commit", document: written(String(step)) });
  expect([history.past.length, history.past[0]!.selectedLayoutId]).toEqual([100, "3"]);
});
