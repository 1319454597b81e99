import { renderProgressPresentation } from "../../../logic/renderProgress.ts";
import { awaitsFootage, STILL_RECORDING, useVelmoraStore } from "../../../store/index.ts";
import { describePreview } from "../../preview/previewSource.ts";
import { useClip, usePlayback } from "../context.ts";

/** Why the stage has no video to play, and whether one is sure to come. */
export function useNothingToPlay(): { label: string; detail: string; waits: boolean } {
  const clip = useClip();
  const merging = useVelmoraStore(({ renderStages }) => renderStages[clip.id] === "merging");
  const recording = useVelmoraStore(({ boot }) => awaitsFootage(clip, boot));
  const failure = useVelmoraStore((state) => state.previewFailure);
  const failedFiles = usePlayback((state) => state.failedFiles);
  if (merging) return { ...renderProgressPresentation("merging", undefined), waits: true };
  if (recording) return { ...STILL_RECORDING, waits: true };
  const { title: label, detail } = describePreview(clip, failedFiles);
  return { ...(failure?.clipId === clip.id ? failure : { label, detail }), waits: false };
}
