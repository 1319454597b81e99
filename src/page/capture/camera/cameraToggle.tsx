/*
 * Shows the camera switch with a description that fits its state. A running session locks the
 * switch and its text replaces the others; otherwise the text follows `enabled`. A press is handed
 * on as a settings patch, and the switch moves only when the new `enabled` comes back.
 */
import type { SettingsPatch } from "#contract/desktopApi.ts";
import { useSettings } from "../../store/index.ts";
import { ToggleSetting } from "../../ui/index.ts";

const CAMERA_TOGGLE_LABEL = "Camera";
const CAMERA_OFF_DESCRIPTION = "The camera is not opened, so another app can use it.";
const NO_COMMENTARY = "Your commentary is not recorded either.";
const CAMERA_ON_DESCRIPTION = "Your camera records to its own file in the Velmora webcam folder.";
const CAMERA_SESSION_DESCRIPTION =
  "This cannot change while a session is running. Stop the session to set it for the next one.";

const cameraSettingsPatch = (cameraEnabled: boolean): SettingsPatch => ({ cameraEnabled });

export interface CameraToggleProps {
  enabled: boolean;
  sessionActive?: boolean;
  onChange: (patch: SettingsPatch) => void;
}

export function CameraToggle({ enabled, sessionActive = false, onChange }: CameraToggleProps) {
  const losesCommentary = useSettings().settings?.microphoneEnabled;
  // The commentary sentence is added only when the microphone setting is on. While the settings
  // are not loaded, the value is undefined and the shorter text is used.
  const off = losesCommentary ? `${CAMERA_OFF_DESCRIPTION} ${NO_COMMENTARY}` : CAMERA_OFF_DESCRIPTION;
  const setting = enabled ? CAMERA_ON_DESCRIPTION : off;
  return (
    <ToggleSetting
      label={CAMERA_TOGGLE_LABEL}
      description={sessionActive ? CAMERA_SESSION_DESCRIPTION : setting}
      checked={enabled}
      disabled={sessionActive}
      onChange={(checked) => onChange(cameraSettingsPatch(checked))}
    />
  );
}
