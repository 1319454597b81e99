import type { EditorState } from "./document.ts";

/** Whether two pieces of plain data say the same. An absent field and an undefined one do. */
export function sameData(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (typeof left !== "object" || typeof right !== "object" || !left || !right) return false;
  const [one, other] = [left as Record<string, unknown>, right as Record<string, unknown>];
  return (
    Object.keys(one).every((key) => sameData(one[key], other[key])) &&
    Object.keys(other).every((key) => key in one || other[key] === undefined)
  );
}

/** Views compare by identity, so what did not change must stay the very same value. */
export const keepIfSame = <Value>(old: Value, next: Value): Value => (sameData(old, next) ? old : next);

const DOCUMENT_FIELDS = [
  "sourceDurationSeconds",
  "template",
  "aspect",
  "selectedLayoutId",
  "hasWebcamRecording",
  "isCameraLeftToLayouts",
  "segments",
  "tracks",
  "elements",
] as const;

/** The playhead and the selection do not count. */
export const documentsEqual = (left: EditorState, right: EditorState): boolean =>
  DOCUMENT_FIELDS.every((field) => sameData(left[field], right[field]));
