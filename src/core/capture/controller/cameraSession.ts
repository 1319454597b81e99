import { dirname } from "node:path";
import type { WebcamStatus } from "#contract/capture.ts";
import type { ListedClip } from "#model/clip.ts";
import { withoutHoles } from "#model/editing/cameraClock.ts";
import { buildMediaTimeline, type MediaTimeline } from "#model/editing/mediaTimeline.ts";
import type { SourceRange } from "#model/effectiveEdit.ts";
import { cameraRecordings, findCameraRecording, findParts } from "../camera/cameraFiles.ts";
import { deletePresence } from "../camera/presence.ts";
import type { CameraFacts, CameraState, WebcamCapture } from "../camera/types.ts";
import { present } from "../trades/fieldChecks.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";
import type { SessionSettings } from "./sessionSettings.ts";

/** Runs the camera beside a capture session, which never depends on it. */
export class CameraSession {
  private isOpen = false;
  private ended: Promise<void> = Promise.resolve();
  /** How the camera was when the user last heard of it in this session. */
  private told?: CameraState;

  constructor(
    private readonly camera: WebcamCapture | undefined,
    private readonly folder: string,
    private readonly library: Pick<CaptureLibrary, "getClips" | "whole">,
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

  /** Does nothing when the camera is on already: it goes on while a lost helper is started again. */
  async start(isKept: () => boolean): Promise<void> {
    const { camera, announcer } = this;
    if (!camera || this.isOpen) return;
    this.isOpen = true;
    try {
      const state = await camera.start({
        wanted: () => this.settings.current,
        outputDirectory: this.folder,
        isKept,
        now: this.now,
      });
      if (this.isOpen) this.tell(state);
    } catch (error) {
      announcer.warn(this.withoutCamera(), announcer.recordError(error));
    }
  }

  /** Applies the settings at once: a microphone that is switched off must not record any longer. */
  followSettings(): void {
    this.camera?.follow();
  }

  /** Gives notice when the camera or its sound has stopped. The main window, which shows it, is hidden in a session. */
  tellChanges(): void {
    const { told, camera, announcer } = this;
    const state = camera?.getState();
    if (!told || !state || state.status === "disabled") return;
    const [wasRecording, isRecording] = [told, state].map(({ status }) => status === "recording");
    if (isRecording && !wasRecording && told.status !== "disabled")
      announcer.notice("info", "Recording your camera again", "What was recorded meanwhile has no camera.");
    const isSoundNews = state.audio !== told.audio;
    const isSoundLost = isSoundNews && state.audio !== "recording" && state.audio !== "disabled";
    if (
      isRecording === wasRecording &&
      isSoundNews &&
      state.audio === "recording" &&
      told.audio !== "disabled"
    )
      announcer.notice(
        "info",
        "Recording your microphone again",
        "What was recorded meanwhile has no sound.",
      );
    // While the camera is away, each try to open it may fail for another reason, which is no news.
    if (isRecording !== wasRecording || isSoundLost) this.tell(state);
    else if (isSoundNews) this.told = state;
  }

  /** Whether the camera's file has grown long. It can be deleted only as a whole. */
  get isFileLong(): boolean {
    return this.camera?.isFileLong === true;
  }

  beginNewFile(): void {
    this.camera?.beginNewFile();
  }

  /** The camera's recording of these moments, from this session or an interrupted one, once its file holds them all. */
  async find({ firstStartedAt, lastEndedAt, gaps }: MediaTimeline): Promise<CameraFacts | undefined> {
    const [fromMs, untilMs] = [firstStartedAt * 1000, lastEndedAt * 1000];
    await this.camera?.savedUntil(untilMs);
    const found = await findCameraRecording(this.folder, fromMs, untilMs).catch(() => undefined);
    const inSource = (stretches?: readonly SourceRange[]) =>
      stretches
        ?.map(({ start, end }) => ({ start: withoutHoles(gaps, start), end: withoutHoles(gaps, end) }))
        .filter(({ start, end }) => start < end);
    return found && present({ ...found, filmed: inSource(found.filmed), voiced: inSource(found.voiced) });
  }

  /** Stops the camera. What it has recorded stays until no trade is left that could want it. */
  stop(): Promise<void> {
    if (!this.isOpen) return this.ended;
    this.isOpen = false;
    this.told = undefined;
    this.ended = Promise.resolve(this.camera?.stop()).then(
      () => {},
      (error) => this.announcer.warn("Camera stopped with a warning", error),
    );
    return this.ended;
  }

  /** Deletes the recordings that no clip needs. One that has yet to copy its camera, as on a full disk, may need several. */
  async deleteUnclaimed(): Promise<void> {
    // A clip that only its folder remembers comes into the library last.
    await this.library.whole;
    const claimed = new Set<string>();
    const isUncopied = ({ webcamPath }: ListedClip) => dirname(webcamPath ?? "") === this.folder;
    for (const { webcamPath, segments } of this.library.getClips(isUncopied)) {
      claimed.add(webcamPath!);
      const { firstStartedAt, lastEndedAt } = buildMediaTimeline(segments);
      for (const { path } of await findParts(this.folder, firstStartedAt * 1000, lastEndedAt * 1000))
        claimed.add(path);
    }
    await this.camera?.deleteRecordings(this.folder, (path) => !claimed.has(path));
    if ((await cameraRecordings(this.folder)).length === 0) await deletePresence(this.folder);
  }

  /** Whether a clip has its camera from this very file. */
  isPlayed(path: string): boolean {
    return this.library.getClips(({ webcamPath }) => webcamPath === path).length > 0;
  }

  /** The microphone is recorded by the camera's page, so the commentary is lost with that. */
  private withoutCamera(audio?: CameraState["audio"]): string {
    return this.settings.current.microphoneEnabled && audio !== "recording"
      ? "Recording without your camera and microphone"
      : "Recording without your camera";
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
        this.withoutCamera(audio),
        message ?? "Velmora could not open your camera, so this session records the chart only.",
      );
    }
  }
}
