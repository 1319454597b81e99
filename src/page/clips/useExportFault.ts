import { useMemo } from "react";
import type { ListedClip } from "#model/clip.ts";
import { type ExportFault, exportFault } from "#model/exporting/exportFreshness.ts";
import { useVelmoraStore } from "../store/index.ts";

/** Why the clip's last export does not show it any more, if so. */
export function useExportFault(clip: ListedClip): ExportFault | undefined {
  const layouts = useVelmoraStore((state) => state.boot?.layouts);
  return useMemo(() => exportFault(clip, layouts ?? []), [clip, layouts]);
}
