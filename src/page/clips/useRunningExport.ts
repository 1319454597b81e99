import type { ListedClip } from "#model/clip.ts";
import { useVelmoraStore } from "../store/index.ts";

/**
 * Whether the clip is being exported or merged, and how far that has come. Only cloud exports and merges have a stage. An
 * export that nobody asked for gives way to the next, so no button waits for it.
 */
export function useRunningExport({
  id,
  status,
  awaitsExport,
}: Pick<ListedClip, "id" | "status" | "awaitsExport">) {
  const stage = useVelmoraStore((state) => state.renderStages[id]);
  const ratio = useVelmoraStore((state) => state.renderProgress[id]);
  const exporting = stage !== undefined || status === "rendering";
  return { exporting, isAsked: exporting && !awaitsExport, stage, ratio };
}
