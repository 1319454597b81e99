import { sameData } from "#model/sameData.ts";
import type { EditorState } from "./document.ts";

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
