import type { ListedClip } from "#model/clip.ts";
import type { ExportSettings } from "#model/exporting/exportSettings.ts";
import type { PostAvailability } from "../logic/posting.ts";
import { useVelmoraStore } from "../store/index.ts";
import { ToggleSetting } from "../ui/index.ts";
import { Group } from "./exportGroup.tsx";

interface ExportSwitchesProps {
  clip: ListedClip;
  /** Whether the export has the sound of a camera to include. */
  hasSound: boolean;
  posting: PostAvailability;
  settings: ExportSettings;
  isOriginalSize: boolean;
  onChange: (choice: Partial<ExportSettings>) => void;
}

/** The choices that are on or off, such as the camera's sound, or a post once the export has finished. */
export function ExportSwitches(props: ExportSwitchesProps) {
  const { clip, hasSound, posting, settings, isOriginalSize, onChange } = props;
  const platform = useVelmoraStore((state) => state.boot!.platform);
  return (
    <Group title="Also" wide>
      <div className="export-switches">
        <ToggleSetting
          density="compact"
          label="Include camera sound"
          description={
            hasSound
              ? "The camera recording's audio is written into the export."
              : clip.webcamHasAudio
                ? "None of it is heard in this export, which leaves it out or plays it faster than 2×."
                : "This clip has no camera audio, so there is none to include."
          }
          checked={hasSound && settings.includeCameraAudio}
          disabled={!hasSound}
          onChange={(includeCameraAudio) => onChange({ includeCameraAudio })}
        />
        <ToggleSetting
          density="compact"
          label="Allow upscaling"
          description={
            isOriginalSize
              ? "Upscaling does not apply to an Original-size export."
              : "Allows the selected export shape to be enlarged beyond the recorded detail."
          }
          checked={!isOriginalSize && settings.allowUpscale}
          disabled={isOriginalSize}
          onChange={(allowUpscale) => onChange({ allowUpscale })}
        />
        <ToggleSetting
          density="compact"
          label={revealLabel(platform)}
          description="Reveals the finished file as soon as it is written."
          checked={settings.revealWhenDone}
          onChange={(revealWhenDone) => onChange({ revealWhenDone })}
        />
        <ToggleSetting
          density="compact"
          label="Post to your profile when it finishes"
          description={
            posting.reason ??
            "The export is uploaded to your cloud library and published on your public page, with the trade's result, size and levels."
          }
          checked={posting.available && settings.postToProfile}
          disabled={!posting.available}
          onChange={(postToProfile) => onChange({ postToProfile })}
        />
      </div>
    </Group>
  );
}

function revealLabel(platform: string): string {
  const place = { win32: "File Explorer", darwin: "Finder" }[platform] ?? "folder";
  return `Show in ${place} when it finishes`;
}
