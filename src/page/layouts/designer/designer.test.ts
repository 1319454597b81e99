import { expect, test } from "vitest";
import { createLayout } from "../../logic/layoutDocument.ts";
import { toHex } from "./colorField.tsx";
import { EMPTY_HISTORY, recorded, redone, undone } from "./history.ts";

const drafts = Array.from({ length: 60 }, (_, index) => createLayout("desktop", `${index}`));

test("fifty steps lead back, and a new edit forgets the way forward", () => {
  let history = EMPTY_HISTORY;
  for (const draft of drafts.slice(0, 51)) history = recorded(history, draft);
  expect(history.undo.map(({ name }) => name)).toEqual(drafts.slice(1, 51).map(({ name }) => name));

  const back = undone(history, drafts[51]!)!;
  expect(back.draft.name).toBe("50");
  expect(redone(back.history, back.draft)?.draft.name).toBe("51");
  expect(recorded(back.history, back.draft).redo).toEqual([]);
  expect(undone(EMPTY_HISTORY, drafts[0]!)).toBeUndefined();
});

test.each([
  [" #A1b2C3 ", "#A1b2C3"],
  ["#fb0", "#ffbb00"],
  ["tomato", undefined],
  ["#11223344", undefined],
  [undefined, undefined],
])("the swatch of %j shows %j", (text, hex) => {
  expect(toHex(text)).toBe(hex);
});
