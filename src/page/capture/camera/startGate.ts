import type { CaptureSource } from "#contract/capture.ts";
import type { SettingsPatch } from "#contract/desktopApi.ts";

export interface CameraWriteState {
  pending: boolean;
  /** What the latest write sets the camera to; absent when it changes something else. */
  wanted?: boolean;
}

export const CAMERA_WRITE_IDLE: CameraWriteState = { pending: false };

export interface CameraStartGate {
  /** Saves the change. Resolves also when that has failed. */
  write(patch: SettingsPatch): Promise<void>;
  start(source: CaptureSource): Promise<void>;
}

/** Keeps a capture session from starting before the camera settings made ahead of it have been written. */
export function createCameraStartGate(
  updateSettings: (patch: SettingsPatch) => Promise<unknown> | unknown,
  startCapture: (source: CaptureSource) => Promise<void>,
  reportWriteState: (state: CameraWriteState) => void,
): CameraStartGate {
  let outstanding = 0;
  let writesSoFar: Promise<unknown> = Promise.resolve();

  return {
    write(patch) {
      outstanding += 1;
      reportWriteState({ pending: true, wanted: patch.cameraEnabled });
      const settled = attempt(() => updateSettings(patch)).then(() => {
        outstanding -= 1;
        if (outstanding === 0) reportWriteState(CAMERA_WRITE_IDLE);
      });
      writesSoFar = Promise.all([writesSoFar, settled]);
      return settled;
    },
    async start(source) {
      await writesSoFar;
      await startCapture(source);
    },
  };
}

/** The store reports failed writes itself; here they only count as finished. */
async function attempt(write: () => unknown): Promise<void> {
  try {
    await write();
  } catch {}
}
