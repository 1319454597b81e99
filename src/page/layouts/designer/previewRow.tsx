import { Download } from "lucide-react";
import type { ListedClip } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { formatDuration } from "#model/tradeFigures.ts";
import { isLayoutUnsaved, useVelmoraStore } from "../../store/index.ts";
import { Button, rangeFillStyle } from "../../ui/index.ts";
import { PreviewClipSelect } from "../previewClipSelect.tsx";

interface PreviewRowProps {
  layout: ClipLayout;
  clips: readonly ListedClip[];
  clip: ListedClip | undefined;
  atSeconds: number;
  onSeek: (seconds: number) => void;
}

/** Which clip fills the canvas, and at which moment. */
export function PreviewRow({ layout, clips, clip, atSeconds, onSeek }: PreviewRowProps) {
  const dirty = useVelmoraStore(isLayoutUnsaved);
  const exportClipWithLayout = useVelmoraStore((state) => state.exportClipWithLayout);
  const duration = clip?.durationSeconds ?? 0;
  const end = Math.max(0.1, duration);
  const at = Math.min(atSeconds, end);
  const whyNotExport = !clip
    ? "Choose a captured clip to export through this layout."
    : dirty
      ? "Save the layout before exporting a clip through it."
      : undefined;
  return (
    <div className="designer-preview">
      <div className="designer-clip">
        <PreviewClipSelect
          label="Preview with a real clip"
          none="No clip — placeholder boxes only"
          clips={clips}
          clip={clip}
        />
      </div>
      <div className="designer-transport">
        <span className="vl-num">{formatDuration(at)}</span>
        <input
          type="range"
          className="vl-range"
          aria-label="Preview position in the clip"
          min={0}
          max={end}
          step={0.1}
          value={at}
          disabled={!clip}
          style={rangeFillStyle(at, 0, end)}
          onChange={(event) => onSeek(event.target.valueAsNumber)}
        />
        <span className="vl-num">{formatDuration(duration)}</span>
      </div>
      <Button
        icon={<Download />}
        hint="Render this clip through this layout."
        disabledReason={whyNotExport}
        onClick={() => clip && exportClipWithLayout(clip.id, layout.id)}
      >
        Export this clip
      </Button>
    </div>
  );
}
