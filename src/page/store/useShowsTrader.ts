import type { ListedClip } from "#model/clip.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { wouldShowTrader } from "#model/exporting/cameraConsent.ts";
import { isVoiced } from "#model/exporting/voice.ts";
import { useVelmoraStore } from "./store.ts";

/** Whether the next version of the clip's video, as the editor shows it, has the trader's face or voice. */
export function useShowsTrader(clip: ListedClip | undefined): boolean {
  const layouts = useVelmoraStore((state) => state.boot?.layouts);
  const unsavedCamera = useVelmoraStore(({ editorClip, unsavedCamera }) =>
    editorClip && editorClip.id === clip?.id ? unsavedCamera : undefined,
  );
  if (!clip) return false;
  const { layoutId } = effectiveEdit(clip);
  const layout = layouts?.find(({ id }) => id === layoutId);
  const userEdit = unsavedCamera?.(layout) ?? clip.userEdit;
  return wouldShowTrader({ ...clip, userEdit }, layout, { includeCameraAudio: isVoiced(clip) });
}
