import { expect, test } from "vitest";
import { createHistory, type HistoryAction, historyReducer } from "./history.ts";

/** The letter is the document, its case stands for a selection: no step, and kept through undo. */
const reduce = historyReducer<string>({
  maxSteps: 3,
  same: (one, other) => one.toLowerCase() === other.toLowerCase(),
  restore: (restored, present) => (/[A-Z]/.test(present) ? restored.toUpperCase() : restored),
});

test.each([
  ["commit b, commit c, undo", "a [b] c"],
  ["commit b, undo, undo, redo, redo", "a [b]"],
  ["commit b, undo, commit c", "a [c]"],
  ["commit b, commit c, commit d, commit e", "b c d [e]"],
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
      const [type, document] = line.split(" ");
      return reduce(history, { ...({ type, document } as HistoryAction<string>), id: "mine" });
    },
    createHistory("mine", "a"),
  );
  expect([...past, `[${present}]`, ...future].join(" ")).toBe(expected);
});

test("an edit of another document is dropped", () => {
  const history = createHistory("copy", "a");
  expect(reduce(history, { id: "original", type: "commit", document: "b" })).toBe(history);
});
