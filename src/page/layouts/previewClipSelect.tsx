import type { ClipRecord } from "#model/clip.ts";
import { tickerOf } from "#model/trades.ts";
import { captureTime } from "../logic/clipFacts.ts";
import { formatDuration } from "../logic/formats.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Field, Select } from "../ui/index.ts";

export interface PreviewClipSelectProps {
  label: string;
  /** What the choice of no clip is called. */
  none: string;
  clips: readonly ClipRecord[];
  clip: ClipRecord | undefined;
}

/** A list of thousands would keep the window waiting; the newest are enough to look at a layout. */
const MAX_CHOICES = 200;

const nameOf = (clip: ClipRecord): string => {
  const side = clip.side === "long" ? "Long" : "Short";
  return [tickerOf(clip), captureTime(clip), side, formatDuration(clip.durationSeconds)].join(" · ");
};

/** Chooses the clip that layouts are drawn over. */
export function PreviewClipSelect({ label, none, clips, clip }: PreviewClipSelectProps) {
  const setPreviewClipId = useVelmoraStore((state) => state.setPreviewClipId);
  const offered = clips.slice(0, MAX_CHOICES);
  if (clip && !offered.includes(clip)) offered.push(clip);
  const options = [
    { value: "", label: none },
    ...offered.map((offer) => ({ value: offer.id, label: nameOf(offer) })),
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
}
