import type { PointerEvent } from "react";
import { startDrag } from "../../ui/index.ts";
import { outputDurationSeconds } from "../model/plan.ts";
import { fractionOf } from "../widgets/stageBox.tsx";
import type { ClipDocument } from "./clipDocument.ts";
import type { Editor } from "./editor.ts";

type Pointer = { clientX: number; clientY: number };

/** The output second under a pointer, along the time axis that was pressed. */
export function outputAxis(press: PointerEvent, document: ClipDocument): (pointer: Pointer) => number {
  const axis = press.currentTarget.closest("[data-axis]")!.getBoundingClientRect();
  return (pointer) => fractionOf(pointer, axis).x * outputDurationSeconds(document.state.segments);
}

/** The playhead goes to the press and follows the pointer from there. */
export function scrub(press: PointerEvent, { document, playback }: Editor): void {
  if (press.button !== 0) return;
  const outputAt = outputAxis(press, document);
  document.seek(outputAt(press));
  startDrag(press, {
    onMove: ({ event }) => playback.scrubTo(outputAt(event)),
    onEnd: () => playback.catchUp(),
  });
}
