import { useVelmoraStore } from "../store/index.ts";

/** How far the clip's export has come, if one runs. Only cloud exports and merges have a stage. */
export const useRunningExport = (clipId: string) => ({
  stage: useVelmoraStore((state) => state.renderStages[clipId]),
  ratio: useVelmoraStore((state) => state.renderProgress[clipId]),
});
