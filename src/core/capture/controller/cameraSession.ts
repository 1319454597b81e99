import { sep } from "node:path";
import type { WebcamStatus } from "#contract/capture.ts";
import type { MediaTimeline } from "#model/editing/mediaTimeline.ts";
import { findCameraRecording } from "../camera/cameraFiles.ts";
import type { CameraFacts, CameraState, WebcamCapture } from "../camera/types.ts";
import { present } from "../trades/fieldChecks.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";
import type { SessionSettings } from "./sessionSettings.ts";

const NO_CAMERA = "Recording without your camera";

/** Runs the camera beside a capture session, which never depends on it. */
export class CameraSession {
  /** A clip of this session has a part of its recording. */
  isClaimed = false;
  private isOpen = false;

  constructor(
    private readonly camera: WebcamCapture | undefined,
    private readonly folder: string,
    private readonly library: Pick<CaptureLibrary, "getClips">,
    private readonly settings: Pick<SessionSettings, "current">,
    private readonly announcer: Announcer,
    private readonly now: () => number,
  ) {}

  /** The camera's part of the capture status, as it is at this moment. */
  get status(): WebcamStatus | undefined {
    const state = this.camera?.getState();
    if (!state) return undefined;
    const { status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height } = state;
    return present({ status, audio, message, audioMessage, deviceLabel, bytesWritten, width, height });
  }

  async start(): Promise<void> {
    const { camera, announcer } = this;
    // The helper was restarted, the camera was not: its recording goes on for the trade that goes on.
    if (!camera || (this.isOpen && camera.getState().status !== "disabled")) return;
    this.isOpen = true;
    this.isClaimed = false;
    try {
      const state = await camera.start({
        wanted: () => this.settings.current,
        outputDirectory: this.folder,
        now: this.now,
      });
      this.tell(state);
    } catch (error) {
      announcer.warn(NO_CAMERA, announcer.recordError(error));
    }
  }

  /** Applies the settings at once: a microphone that is switched off must not record any longer. */
  followSettings(): void {
    this.camera?.follow();
  }

  async claim(footage: MediaTimeline): Promise<CameraFacts | undefined> {
    const facts = await this.find(footage);
    this.isClaimed ||= facts !== undefined;
    return facts;
  }

  /** The recording of these moments, this session's or an interrupted run's, once its file holds them all. */
  private async find({
    firstStartedAt,
    lastEndedAt,
    wallClockSeconds,
  }: MediaTimeline): Promise<CameraFacts | undefined> {
    const [fromMs, untilMs] = [firstStartedAt * 1000, lastEndedAt * 1000];
    // A camera that has stopped may have stopped before the trade, so the files are searched instead.
    const facts = this.status?.status === "recording" ? this.camera?.describeForClip(fromMs) : undefined;
    if (facts && facts.webcamOffsetSeconds < wallClockSeconds) {
      await this.camera?.savedUntil(untilMs);
      if (facts.webcamOffsetSeconds <= 0) return facts;
    }
    return findCameraRecording(this.folder, fromMs, untilMs).catch(() => undefined);
  }

  /** What it has recorded stays until no trade is left that could want it. */
  async stop(): Promise<void> {
    this.isOpen = false;
    try {
      await this.camera?.stop();
    } catch (error) {
      this.announcer.warn("Camera stopped with a warning", error);
    }
  }

  /** Deletes the recordings that no clip points at. */
  async deleteUnclaimed(): Promise<void> {
    const clips = this.library.getClips(
      ({ webcamPath }) => webcamPath?.startsWith(this.folder + sep) === true,
    );
    const claimed = new Set(clips.map(({ webcamPath }) => webcamPath));
    await this.camera?.deleteRecordings(this.folder, (path) => !claimed.has(path));
  }

  private tell(state: CameraState): void {
    const { status, audio, message, audioMessage } = state;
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
