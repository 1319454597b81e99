import type { CameraState, WebcamCapture } from "#core/capture/index.ts";
import type { CameraDevice } from "#model/settings.ts";

/** Stands in until the camera recorder is there: no camera at all. */
const NO_CAMERA: CameraState = { status: "disabled", audio: "disabled", bytesWritten: 0 };

export class WebcamRecorder implements WebcamCapture {
  start = async () => NO_CAMERA;
  stop = async () => NO_CAMERA;
  describeForClip = () => undefined;
  getState = () => NO_CAMERA;
  listCameraDevices = async (): Promise<CameraDevice[]> => [];
  dispose = async () => {};
}

export const describeWindowsMediaPermission = (_kind: string, _status?: string): string | undefined =>
  undefined;
