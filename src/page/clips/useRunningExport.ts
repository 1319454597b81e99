import type { ClipRecord } from "#model/clip.ts";
import { useVelmoraStore } from "../store/index.ts";

/** Whether the clip is being exported or merged, and how far that has come. Only cloud exports and merges have a stage. */
export function useRunningExport({ id, status }: Pick<ClipRecord, "id" | "status">) {
  const stage = useVelmoraStore((state) => state.renderStages[id]);
  const ratio = useVelmoraStore((state) => state.renderProgress[id]);
  return { exporting: stage !== undefined || status === "rendering", stage, ratio };
}
