/*
 * Draws the setup card for the part of the source that gets exported, once as a small picture and
 * once in words. The region from the store goes through `regionIn` with the source's size, and
 * that one result feeds both the frame and `describeCaptureRegion`, so picture and text cannot
 * disagree. The button hands the current source to the store's picker; whether the picker is open,
 * and any notice it leaves, come back through the same store fields.
 */
import { Crop, RefreshCw } from "lucide-react";
import type { CaptureSource } from "#contract/capture.ts";
import { regionIn } from "#model/captureRegion.ts";
import { boxStyle } from "../../logic/boxStyle.ts";
import { describeCaptureRegion, useStoreFields } from "../../store/index.ts";
import { Alert, Button, Card, classes } from "../../ui/index.ts";

export interface RegionCardProps {
  source: CaptureSource | undefined;
  captureActive: boolean;
}

/** The part of the source that becomes the clip. */
export function RegionCard({ source, captureActive }: RegionCardProps) {
  const {
    captureRegion: region,
    regionPickerOpen,
    regionPickerNotice,
    pickCaptureRegion,
  } = useStoreFields("captureRegion", "regionPickerOpen", "regionPickerNotice", "pickCaptureRegion");
  // A missing source and a source without bounds both end as 0×0, so one size check covers them.
  // `isPlaced` also guards the picture's aspect ratio, which would otherwise divide by zero; 16:9
  // stands in until a size is known.
  const { width = 0, height = 0 } = source?.bounds ?? {};
  const isPlaced = width > 0 && height > 0;
  // With no usable size to fit into, the stored region passes through as it is. An undefined
  // region stays undefined, and the frame then takes its "whole" style.
  const shown = region && isPlaced ? regionIn(region, { width, height }) : region;
  const { title, detail, cropped } = describeCaptureRegion(shown, source?.bounds);
  return (
    <Card
      density="roomy"
      title="Capture region"
      description="The rectangle inside the source that becomes the clip. Drag it over the real window. Exports show only this region; the whole source is still recorded and stored, and uploaded for cloud rendering and sync."
      data-tour="capture-region"
    >
      <div className="setup-region">
        <div className="setup-region-picture" style={{ aspectRatio: isPlaced ? width / height : 16 / 9 }}>
          <span
            className={classes("setup-region-frame", !shown && "setup-region-frame--whole")}
            style={shown && boxStyle(shown)}
          />
        </div>
        <div className="setup-region-text">
          <span className="vl-muted setup-region-note">{cropped ? "Cropped region" : "Whole source"}</span>
          <strong className="vl-num">{title}</strong>
          <span className="vl-num">{detail}</span>
          <span className="vl-muted vl-truncate setup-region-note">
            {source?.name ?? "Select a source to set a region"}
          </span>
        </div>
        <Button
          icon={<Crop />}
          busy={regionPickerOpen}
          busyIcon={<RefreshCw />}
          disabled={!source && !captureActive}
          disabledReason={captureActive ? "Stop the current session before changing the region" : undefined}
          onClick={() => source && pickCaptureRegion(source)}
        >
          {regionPickerOpen ? "Picker is open" : region ? "Change region" : "Choose region"}
        </Button>
      </div>
      {regionPickerNotice && (
        <Alert tone="warning" title="Region picker">
          {regionPickerNotice}
        </Alert>
      )}
    </Card>
  );
}
