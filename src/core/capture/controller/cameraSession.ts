import type { WebcamStatus } from "#contract/capture.ts";
import type { AppSettings } from "#model/settings.ts";
import { present } from "../trades/fieldChecks.ts";
import type { WebcamCapture } from "./collaborators.ts";
import type { Parts } from "./parts.ts";

const NO_CAMERA = "Recording without your camera";

/** Runs the camera beside a capture session, which never depends on it. */
export class CameraSession {
  constructor(
    private readonly parts: Parts<"camera" | "board" | "library" | "clips">,
    private readonly outputDirectory: string,
  ) {}

  async start(settings: AppSettings): Promise<void> {
    const { camera, board, library, clips } = this.parts;
    if (!camera) return;
    try {
      // The helper was restarted, the camera was not: its recording goes on for the trade that goes on.
      if (settings.cameraEnabled && camera.getState().status === "recording") return;
      clips.cameraClaimed = false;
      const state = await camera.start({
        enabled: settings.cameraEnabled,
        microphoneEnabled: settings.microphoneEnabled,
        cameraDevice: settings.cameraDevice,
        outputDirectory: this.outputDirectory,
        isFileInUse: (path) => library.getClips().some(({ webcamPath }) => webcamPath === path),
      });
      if (state.status === "recording" && state.audio !== "recording" && state.audio !== "disabled")
        board.notice(
          "warning",
          "Recording your camera without sound",
          state.audioMessage ??
            "Velmora could not open your microphone, so your camera is recorded without sound.",
        );
      if (state.status === "denied" || state.status === "failed" || state.status === "unavailable") {
        board.recordError(state.message ?? `Camera unavailable (${state.status}).`);
        board.notice(
          "warning",
          NO_CAMERA,
          state.message ?? "Velmora could not open your camera, so this session records the chart only.",
        );
      }
    } catch (error) {
      board.warn(NO_CAMERA, error);
    }
  }

  /** A recording that no clip took is deleted. */
  async stop(): Promise<void> {
    const { camera, board, clips } = this.parts;
    try {
      await camera?.stop({ keepRecording: clips.cameraClaimed });
    } catch (error) {
      board.warn("Camera stopped with a warning", error);
    }
    clips.cameraClaimed = false;
  }
}

/** The camera's part of the capture status, as it is at this moment. */
export function describeCamera(camera: WebcamCapture | undefined): WebcamStatus | undefined {
  try {
    const state = camera?.getState();
    if (!state) return undefined;
    const { status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height } = state;
    return present({ status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height });
  } catch {
    return undefined;
  }
}
