import { Check, Cloud } from "lucide-react";
import { type MouseEvent, memo, type SyntheticEvent } from "react";
import type { ListedClip } from "#model/clip.ts";
import { mergeEligibility } from "#model/editing/mergeRules.ts";
import { clipName } from "#model/trades.ts";
import { recordingIsCloudOnly, useVelmoraStore } from "../store/index.ts";
import { useStill } from "./useStill.ts";

interface ThumbnailProps {
  clip: ListedClip;
  /** The clip can be picked for a merge here. */
  mergeable: boolean;
}

const NO_STILL = "No thumbnail was written for this clip";

/** The clip's still. A press opens the clip; with Command or Control held it picks the clip for a merge. */
export const ClipThumbnail = memo(({ clip, mergeable }: ThumbnailProps) => {
  const { openEditor, toggleMergeSelection } = useVelmoraStore.getState();
  const still = useStill(clip);
  const onClick = (event: MouseEvent) => {
    if ((event.metaKey || event.ctrlKey) && mergeable && mergeEligibility(clip).ok)
      toggleMergeSelection(clip.id);
    else openEditor(clip);
  };
  return (
    <button
      type="button"
      className="clip-thumbnail"
      aria-label={`Open the ${clipName(clip)} clip`}
      aria-description={still ? undefined : NO_STILL}
      onClick={onClick}
    >
      {still ? (
        <img
          {...still}
          alt={`Frame from the ${clipName(clip)} clip`}
          decoding="async"
          draggable={false}
          onLoad={markNarrow}
        />
      ) : (
        <span className="clip-no-still" data-note={NO_STILL}>
          <img src="brand/velmora-mark-64.png" alt="" />
        </span>
      )}
      {recordingIsCloudOnly(clip) && (
        <span
          className="clip-cloud"
          role="img"
          aria-label="Stored in cloud · Not downloaded on this device"
          title="Stored in cloud · Not downloaded on this device"
        >
          <Cloud />
        </span>
      )}
    </button>
  );
});

/** Marks an upright or square still, to be shown whole: the strip that fills a wide card would tell nothing. */
function markNarrow({ currentTarget: picture }: SyntheticEvent<HTMLImageElement>) {
  picture.toggleAttribute("data-narrow", picture.naturalWidth < picture.naturalHeight * 1.25);
}

interface SelectControlProps {
  clip: ListedClip;
  /** The clip is pointed at or holds the focus. */
  reached: boolean;
}

/** Picks the clip for a merge, and shows its place in the merge order. */
export function ClipSelectControl({ clip, reached }: SelectControlProps) {
  const position = useVelmoraStore((state) => state.mergeSelection.indexOf(clip.id)) + 1;
  const picking = useVelmoraStore((state) => state.mergeSelection.length > 0);
  if (!(reached || picking) || !mergeEligibility(clip).ok) return null;
  return (
    <label className="clip-select vl-num" data-picking={picking || undefined}>
      <input
        type="checkbox"
        className="vl-visually-hidden"
        aria-label={`Select the ${clipName(clip)} clip for merging`}
        checked={position > 0}
        onChange={() => useVelmoraStore.getState().toggleMergeSelection(clip.id)}
      />
      {position || <Check aria-hidden />}
    </label>
  );
}
