import { TriangleAlert } from "lucide-react";
import type { ListedClip } from "#model/clip.ts";
import { effectiveEdit, hasCameraPicture } from "#model/effectiveEdit.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Button } from "../ui/index.ts";

/**
 * A face is in no video before somebody has seen it there. So a clip that nobody has edited is exported without it, unless
 * through a layout that has a place for it.
 */
export function CameraLeftOut({ clip, throughLayout }: { clip: ListedClip; throughLayout: boolean }) {
  const { closeExportDialog, openEditor } = useVelmoraStore.getState();
  if (throughLayout || effectiveEdit(clip).camera || !hasCameraPicture(clip)) return null;
  const showCamera = () => {
    closeExportDialog();
    openEditor(clip);
  };
  return (
    <div className="export-note">
      <TriangleAlert aria-hidden />
      <span>
        <strong>Without the camera picture.</strong> In the editor you choose where it shows.{" "}
        <Button size="tiny" onClick={showCamera}>
          Open editor
        </Button>
      </span>
    </div>
  );
}
