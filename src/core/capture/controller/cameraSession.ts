import type { WebcamStatus } from "#contract/capture.ts";
import type { MediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { AppSettings } from "#model/settings.ts";
import { findCameraRecording } from "../camera/cameraFiles.ts";
import type { CameraFacts, WebcamCapture } from "../camera/types.ts";
import { present } from "../trades/fieldChecks.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";

const NO_CAMERA = "Recording without your camera";

/** Runs the camera beside a capture session, which never depends on it. */
export class CameraSession {
  /** A clip needs the recording, so it must outlive the session. */
  private isClaimed = false;

  constructor(
    private readonly camera: WebcamCapture | undefined,
    private readonly folder: string,
    private readonly library: Pick<CaptureLibrary, "getClips">,
    private readonly announcer: Announcer,
  ) {}

  /** The camera's part of the capture status, as it is at this moment. */
  get status(): WebcamStatus | undefined {
    const state = this.camera?.getState();
    if (!state) return undefined;
    const { status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height } = state;
    return present({ status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height });
  }

  async start(settings: AppSettings): Promise<void> {
    const { camera, announcer } = this;
    // The helper was restarted, the camera was not: its recording goes on for the trade that goes on.
    if (!camera || (settings.cameraEnabled && camera.getState().status === "recording")) return;
    this.isClaimed = false;
    try {
      const state = await camera.start({
        enabled: settings.cameraEnabled,
        microphoneEnabled: settings.microphoneEnabled,
        cameraDevice: settings.cameraDevice,
        outputDirectory: this.folder,
        isFileInUse: (path) => this.library.getClips().some(({ webcamPath }) => webcamPath === path),
      });
      if (state.status === "recording" && state.audio !== "recording" && state.audio !== "disabled")
        announcer.notice(
          "warning",
          "Recording your camera without sound",
          state.audioMessage ??
            "Velmora could not open your microphone, so your camera is recorded without sound.",
        );
      if (state.status === "denied" || state.status === "failed" || state.status === "unavailable") {
        announcer.recordError(state.message ?? `Camera unavailable (${state.status}).`);
        announcer.notice(
          "warning",
          NO_CAMERA,
          state.message ?? "Velmora could not open your camera, so this session records the chart only.",
        );
      }
    } catch (error) {
      announcer.warn(NO_CAMERA, error);
    }
  }

  /** The recording of these moments, this session's or an interrupted run's, once its file holds them all. */
  async claim({
    firstStartedAt,
    lastEndedAt,
    wallClockSeconds,
  }: MediaTimeline): Promise<CameraFacts | undefined> {
    const [fromMs, untilMs] = [firstStartedAt * 1000, lastEndedAt * 1000];
    const facts = this.camera?.describeForClip(fromMs);
    if (!facts || facts.webcamOffsetSeconds >= wallClockSeconds)
      return findCameraRecording(this.folder, fromMs, untilMs).catch(() => undefined);
    this.isClaimed = true;
    await this.camera?.savedUntil(untilMs);
    return facts;
  }

  /** A recording that no clip took is deleted, unless a clip may yet come for it. */
  async stop(mayBeWanted: boolean): Promise<void> {
    try {
      await this.camera?.stop({ keepRecording: this.isClaimed || mayBeWanted });
    } catch (error) {
      this.announcer.warn("Camera stopped with a warning", error);
    }
    this.isClaimed = false;
  }
}
