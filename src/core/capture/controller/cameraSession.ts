import { sep } from "node:path";
import type { WebcamStatus } from "#contract/capture.ts";
import type { MediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { AppSettings } from "#model/settings.ts";
import { findCameraRecording } from "../camera/cameraFiles.ts";
import type { CameraFacts, CameraState, JoinCameras, WebcamCapture } from "../camera/types.ts";
import { present } from "../trades/fieldChecks.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";

const NO_CAMERA = "Recording without your camera";

/** Runs the camera beside a capture session, which never depends on it. */
export class CameraSession {
  /** How the camera was when the user last heard of it in this session. */
  private told?: CameraState;

  constructor(
    private readonly camera: WebcamCapture | undefined,
    private readonly folder: string,
    private readonly library: Pick<CaptureLibrary, "getClips">,
    private readonly announcer: Announcer,
    private readonly now: () => number,
    private readonly joinCameras?: JoinCameras,
  ) {}

  /** The camera's part of the capture status, as it is at this moment. */
  get status(): WebcamStatus | undefined {
    const state = this.camera?.getState();
    if (!state) return undefined;
    const { status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height } = state;
    return present({ status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height });
  }

  async start(settings: AppSettings): Promise<void> {
    const { camera, announcer, told } = this;
    // The helper was restarted, the camera was not: its recording goes on for the trade that goes on.
    if (!camera || (told && settings.cameraEnabled === (told.status !== "disabled"))) return;
    try {
      const state = await camera.start({
        enabled: settings.cameraEnabled,
        microphoneEnabled: settings.microphoneEnabled,
        cameraDevice: settings.cameraDevice,
        outputDirectory: this.folder,
        now: this.now,
      });
      this.tell(state);
    } catch (error) {
      announcer.warn(NO_CAMERA, error);
    }
  }

  /** Whoever switches the microphone off must not be heard from then on. */
  followSettings({ microphoneEnabled }: AppSettings): void {
    this.camera?.muteMicrophone(!microphoneEnabled);
  }

  /** The main window is away during a session: nobody would see that camera or microphone have stopped. */
  tellChanges(): void {
    const { told, camera, announcer } = this;
    const state = camera?.getState();
    // A camera that is about to go on in another file is "disabled" until it does.
    if (!state || !told || state.status === "disabled") return;
    const [wasRecording, isRecording] = [told, state].map(({ status }) => status === "recording");
    if (isRecording && !wasRecording)
      announcer.notice("info", "Recording your camera again", "What was recorded meanwhile has no camera.");
    // While it is away, each try to open it may fail for another reason.
    if (isRecording !== wasRecording || (isRecording && state.audio !== told.audio)) this.tell(state);
  }

  renew(isFlat: () => boolean, reachBackSeconds: number): void {
    this.camera?.renew(isFlat, reachBackSeconds * 1000);
  }

  /** The recording of these moments, this session's or an interrupted run's, once its file holds them all. */
  async claim({
    firstStartedAt,
    lastEndedAt,
    wallClockSeconds,
  }: MediaTimeline): Promise<CameraFacts | undefined> {
    const [fromMs, untilMs] = [firstStartedAt * 1000, lastEndedAt * 1000];
    // A camera that has stopped may have done so before the trade; its file tells.
    const facts = this.status?.status === "recording" ? this.camera?.describeForClip(fromMs) : undefined;
    if (facts && facts.webcamOffsetSeconds < wallClockSeconds) {
      await this.camera?.savedUntil(untilMs);
      if (facts.webcamOffsetSeconds <= 0) return facts;
    }
    return findCameraRecording(this.folder, fromMs, untilMs, this.joinCameras).catch(() => undefined);
  }

  /** What it has recorded stays until no trade is left that could want it. */
  async stop(): Promise<void> {
    this.told = undefined;
    try {
      await this.camera?.stop();
    } catch (error) {
      this.announcer.warn("Camera stopped with a warning", error);
    }
  }

  /** Every trade has its camera: what is left shows none. */
  async deleteUnclaimed(): Promise<void> {
    const clips = this.library.getClips(
      ({ webcamPath }) => webcamPath?.startsWith(this.folder + sep) === true,
    );
    const claimed = new Set(clips.map(({ webcamPath }) => webcamPath));
    await this.camera?.deleteRecordings(this.folder, (path) => !claimed.has(path));
  }

  private tell(state: CameraState): void {
    const { status, audio, message, audioMessage } = state;
    this.told = state;
    if (status === "recording" && audio !== "recording" && audio !== "disabled")
      this.announcer.notice(
        "warning",
        "Recording your camera without sound",
        audioMessage ?? "Velmora could not open your microphone, so your camera is recorded without sound.",
      );
    if (status === "denied" || status === "failed" || status === "unavailable") {
      this.announcer.recordError(message ?? `Camera unavailable (${status}).`);
      this.announcer.notice(
        "warning",
        NO_CAMERA,
        message ?? "Velmora could not open your camera, so this session records the chart only.",
      );
    }
  }
}
