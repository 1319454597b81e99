import { memo } from "react";
import type { ListedClip } from "#model/clip.ts";
import { clipChoice } from "../logic/clipLine.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Field, Select } from "../ui/index.ts";

export interface PreviewClipSelectProps {
  label: string;
  /** What the choice of no clip is called. */
  none: string;
  clips: readonly ListedClip[];
  clip: ListedClip | undefined;
}

/** Chooses the clip that layouts are drawn over. With thousands to choose from, it is not drawn anew for each edit. */
export const PreviewClipSelect = memo(({ label, none, clips, clip }: PreviewClipSelectProps) => {
  const setPreviewClipId = useVelmoraStore((state) => state.setPreviewClipId);
  const options = [
    { value: "", label: none },
    ...clips.map((offer) => ({ value: offer.id, label: clipChoice(offer) })),
  ];
  return (
    <Field label={label}>
      {(field) => (
        <Select
          id={field}
          value={clip?.id ?? ""}
          options={options}
          onChange={(id) => setPreviewClipId(id || undefined)}
        />
      )}
    </Field>
  );
});
