/*
 * Lets the user search for cameras and saves the one picked through `onChange`. The list comes
 * from the desktop bridge and lives in this component, while the saved device comes in as a prop.
 * A search and a save each have a flag that locks controls while they run, and a running session
 * locks both controls.
 */
import { useState } from "react";
import type { SettingsPatch } from "#contract/desktopApi.ts";
import type { CameraDevice } from "#model/settings.ts";
import { desktop } from "../../store/desktop.ts";
import { errorMessage } from "../../store/stateHelpers.ts";
import { Button, Field, Select } from "../../ui/index.ts";
import "./cameraSourcePicker.css";

export interface CameraSourcePickerProps {
  enabled: boolean;
  sessionActive: boolean;
  device?: CameraDevice | null;
  /** Settles once the change has been saved, or has failed to be. */
  onChange: (patch: SettingsPatch) => Promise<void>;
  /**
   * Called with true when a search starts and with false when it ends, whether or not it worked.
   * Saving a choice does not call it.
   */
  onBusy?: (busy: boolean) => void;
}

/** Chooses among the cameras of this computer. It looks for them only when asked, since that opens them. */
export function CameraSourcePicker({
  enabled,
  sessionActive,
  device,
  onChange,
  onBusy,
}: CameraSourcePickerProps) {
  const [found, setFound] = useState<CameraDevice[]>([]);
  const [finding, setFinding] = useState(false);
  const [saving, setSaving] = useState(false);
  const [problem, setProblem] = useState<string>();
  // Comes after the hooks, so their order holds when the camera is switched on or off. The
  // component stays mounted meanwhile and keeps the cameras it found.
  if (!enabled) return null;

  const findCameras = async () => {
    setFinding(true);
    onBusy?.(true);
    setProblem(undefined);
    try {
      const devices = await desktop().listCameraDevices();
      // Replaces the list only on success; a failed search leaves the earlier cameras selectable
      // beside the message.
      setFound(devices);
      if (devices.length === 0) setProblem("No cameras were found. Connect a camera and try again.");
    } catch (error) {
      setProblem(errorMessage(error, "The cameras could not be listed."));
    } finally {
      setFinding(false);
      onBusy?.(false);
    }
  };

  const choose = async (id: string) => {
    setSaving(true);
    try {
      // "System default camera" has the empty value, which is looked up like any other id. With no
      // match, null is saved, and that stands for no particular device.
      await onChange({ cameraDevice: found.find((camera) => camera.id === id) ?? null });
    } finally {
      setSaving(false);
    }
  };

  // Also true before the first search, when `found` is empty. A saved "Desk" is then listed as
  // "Desk (saved)", so the select has an option for its value. Once a search finds the same id,
  // the extra entry goes and the camera is listed once.
  const savedIsMissing = device && !found.some((camera) => camera.id === device.id);
  const buttonText = found.length > 0 ? "Refresh cameras" : "Find cameras";

  return (
    <Field
      label="Face cam source"
      hint="Choose the webcam you want in clips. The selection applies to the next recording session."
      error={problem}
    >
      {(id) => (
        <div className="camera-source">
          <Select
            id={id}
            value={device?.id ?? ""}
            disabled={sessionActive || saving}
            onChange={choose}
            options={[
              { value: "", label: "System default camera" },
              ...(savedIsMissing ? [{ value: device.id, label: `${device.label} (saved)` }] : []),
              ...found.map((camera) => ({ value: camera.id, label: camera.label })),
            ]}
          />
          <Button size="small" disabled={sessionActive || finding || saving} onClick={findCameras}>
            {finding ? "Finding cameras…" : buttonText}
          </Button>
        </div>
      )}
    </Field>
  );
}
