import { renderProgressPresentation } from "../../../logic/renderProgress.ts";
import { awaitsFootage, STILL_RECORDING, useVelmoraStore } from "../../../store/index.ts";
import { describePreview } from "../../preview/previewSource.ts";
import { useClip } from "../context.ts";

const WILL_NOT_PLAY = {
  label: "That file will not play",
  detail:
    "The renderer could not load this clip's file. It may have been moved or deleted since it was exported.",
};

/** Why the stage has no video to play, and whether one is sure to come. */
export function useNothingToPlay(): { label: string; detail: string; waits: boolean } {
  const clip = useClip();
  const merging = useVelmoraStore(({ renderStages }) => renderStages[clip.id] === "merging");
  const recording = useVelmoraStore(({ boot }) => awaitsFootage(clip, boot));
  const failure = useVelmoraStore((state) => state.previewFailure);
  if (merging) return { ...renderProgressPresentation("merging", undefined), waits: true };
  if (recording) return { ...STILL_RECORDING, waits: true };
  const { src, title: label, detail } = describePreview(clip);
  const notYet = failure?.clipId === clip.id ? failure : { label, detail };
  return { ...(src ? WILL_NOT_PLAY : notYet), waits: false };
}
