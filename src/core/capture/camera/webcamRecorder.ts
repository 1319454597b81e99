import { mkdir, rm, statfs } from "node:fs/promises";
import { describeError, SerialQueue, untilAborted, withTimeLimit } from "#core/common/index.ts";
import type { CameraDevice } from "#model/settings.ts";
import { cameraRecordings } from "./cameraFiles.ts";
import { CameraRecording, type DeviceReport } from "./cameraRecording.ts";
import type { CameraShell } from "./hiddenPage.ts";
import { listCameras } from "./listCameras.ts";
import { askForMedia, type MediaKind } from "./mediaPermission.ts";
import { notePresence } from "./presence.ts";
import type { CameraStartInput, CameraState, WebcamCapture } from "./types.ts";

/** A camera that stalls holds the voice back for six seconds. */
const SAVING_TIMEOUT_MS = 12_000;
/** An hour takes some 1.6 GB, and a file can be deleted only as a whole. */
const LONG_FILE_MS = 600_000;
/** How long a file gets that only waits in memory: some 13 MB. */
const LONG_WAIT_MS = 30_000;
/** Between two tries to record again: someone may just have touched the cable, or be away with the camera. */
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 30_000;
/** A try needs this much free space, which is enough for some minutes. */
const ROOM_BYTES = 100 * 1024 ** 2;

/** The state, and what only the recorder knows about the file. */
export interface WebcamState extends CameraState {
  path?: string;
  /** Epoch milliseconds. */
  startedAtMs?: number;
}

const IDLE: WebcamState = { status: "disabled", audio: "disabled", bytesWritten: 0 };

/**
 * Records the camera, and the microphone when wanted, for a whole capture session. Its files are shared by the session's
 * clips. A problem with either device never reaches the session: it becomes a state.
 */
export class WebcamRecorder implements WebcamCapture {
  private readonly lane = new SerialQueue();
  private state: WebcamState = IDLE;
  private input?: CameraStartInput;
  /** Aborted, and then replaced, when the camera is no longer wanted, even while the system still asks the user for it. */
  private opening = new AbortController();
  private recording: CameraRecording | null = null;
  /** Why the system refuses the microphone, null if it does not; unknown until it is wanted for the first time. */
  private soundRefusal?: string | null;
  /** The camera that films. In its place no other one is opened unasked. */
  private filming?: CameraDevice;
  /** Runs while the camera should record and does not. */
  private retry?: NodeJS.Timeout;

  constructor(private readonly shell: CameraShell) {}

  start(input: CameraStartInput): Promise<WebcamState> {
    this.input = input;
    return this.lane.run(async () => {
      this.soundRefusal = undefined;
      this.filming = undefined;
      // A crash may have ended the last session.
      notePresence(input.outputDirectory, { sinceMs: input.now(), seen: false, heard: false });
      await this.recordAnew(input);
      return this.getState();
    });
  }

  stop(): Promise<WebcamState> {
    this.input = undefined;
    this.stopOpening();
    return this.lane.run(async () => {
      await this.endRecording();
      if (this.state.status === "recording") this.state = { ...this.state, status: "stopped" };
      return this.getState();
    });
  }

  follow(): void {
    const { input } = this;
    if (!input) return;
    if (this.recording) {
      this.recording.tellMicrophone();
      this.tellDevices(this.recording);
    }
    if (!input.wanted().cameraEnabled) this.stopOpening();
    void this.lane.run(async () => {
      const { cameraEnabled, microphoneEnabled } = input.wanted();
      const { recording, soundRefusal } = this;
      const isOn = this.state.status !== "disabled";
      // Where there is no camera, nothing was recorded without the microphone.
      const isVoiceNew = isOn && !recording && microphoneEnabled && soundRefusal === undefined;
      if (cameraEnabled !== isOn || isVoiceNew) return this.recordAnew(input);
      if (!recording) return;
      await this.askForMicrophone(input);
      recording.tellMicrophone();
      await recording.microphoneAnswers();
      this.tellDevices(recording);
    });
  }

  async dispose(): Promise<void> {
    await this.stop();
  }

  async deleteRecordings(folder: string, isUnwanted: (path: string) => boolean): Promise<void> {
    for (const path of await cameraRecordings(folder))
      if (path !== this.recording?.path && isUnwanted(path)) await rm(path, { force: true }).catch(() => {});
  }

  get isFileLong(): boolean {
    const { input, recording } = this;
    if (!recording?.startedAt || !input) return false;
    return input.now() - recording.startedAt > (input.isKept() ? LONG_FILE_MS : LONG_WAIT_MS);
  }

  beginNewFile(): void {
    this.recording?.beginNewFile();
  }

  getState(): WebcamState {
    return { ...this.state, bytesWritten: this.recording?.bytesWritten ?? this.state.bytesWritten };
  }

  async savedUntil(momentMs: number): Promise<void> {
    const { recording } = this;
    if (!recording) return;
    await withTimeLimit(recording.reaches(momentMs), SAVING_TIMEOUT_MS, "No picture came.").catch(() => {});
  }

  listCameraDevices(): Promise<CameraDevice[]> {
    const { signal } = this.opening;
    return this.lane.run(async () => {
      if (this.state.status === "recording")
        throw new Error("Stop the current session before changing cameras.");
      const refusal = await this.ask("camera", signal);
      if (refusal) throw new Error(refusal);
      return listCameras(this.shell);
    });
  }

  /** Goes on in a new file, if the session still lasts and the camera is wanted. */
  private async recordAnew(input: CameraStartInput): Promise<void> {
    await this.endRecording();
    if (this.input !== input) return;
    await this.startRecording(input);
    this.tryAgain(input);
  }

  private ask(kind: MediaKind, signal: AbortSignal): Promise<string | undefined> {
    return untilAborted(() => askForMedia(this.shell, kind), signal);
  }

  private stopOpening(): void {
    this.opening.abort(new Error("The camera is not wanted any longer."));
    this.opening = new AbortController();
    this.recording?.stopWaiting();
  }

  private async askForMicrophone(input: CameraStartInput): Promise<void> {
    if (input.wanted().microphoneEnabled && this.soundRefusal === undefined)
      this.soundRefusal = (await this.ask("microphone", this.opening.signal)) ?? null;
  }

  private async startRecording(input: CameraStartInput): Promise<void> {
    const { cameraEnabled, cameraDevice } = input.wanted();
    const settle = (state: Partial<WebcamState>) => {
      this.state = { ...IDLE, ...state };
    };
    if (!cameraEnabled) {
      this.filming = undefined;
      return settle(IDLE);
    }
    const { signal } = this.opening;
    try {
      const refusal = await this.ask("camera", signal);
      if (refusal) return settle({ status: "denied", message: refusal });
      await this.askForMicrophone(input);
    } catch {
      return settle(IDLE);
    }

    const { outputDirectory } = input;
    try {
      await mkdir(outputDirectory, { recursive: true });
    } catch (error) {
      const message = `Velmora could not create the camera folder ${outputDirectory}: ${describeError(error)}`;
      return settle({ status: "failed", message });
    }

    if (signal.aborted) return settle(IDLE);

    const recording = this.createRecording(input);
    this.recording = recording;
    try {
      await recording.start({ wantsSound: !this.soundRefusal, camera: cameraDevice ?? this.filming ?? null });
      if (!recording.isSeen && !recording.isHeard) throw new Error(recording.camera?.problem);
      this.tellDevices(recording);
    } catch (error) {
      const reason = describeError(error);
      await this.endRecording();
      // The file has no picture in it.
      if (recording.path) await rm(recording.path, { force: true }).catch(() => {});
      if (signal.aborted) return settle(IDLE);
      settle(withoutCamera(reason, this.shell.info.platform));
    }
  }

  private createRecording(input: CameraStartInput): CameraRecording {
    const recording: CameraRecording = new CameraRecording(this.shell, input, {
      mayHear: () => input.wanted().microphoneEnabled && this.soundRefusal === null,
      failed: (message) => {
        if (this.recording === recording)
          this.state = { ...this.state, status: "failed", audio: "disabled", message };
        void this.lane.run(async () => {
          if (this.recording !== recording) return;
          await this.endRecording();
          this.tryAgain(input);
        });
      },
      changed: () => this.tellDevices(recording),
      fellBehind: () =>
        void this.lane.run(async () => {
          if (this.recording === recording) await this.recordAnew(input);
        }),
    });
    return recording;
  }

  /** Takes over what has become of the camera and the microphone. */
  private tellDevices(recording: CameraRecording): void {
    if (this.recording !== recording || !recording.isReady) return;
    const { path, startedAt, camera, microphone } = recording;
    if (camera?.deviceId) this.filming = { id: camera.deviceId, label: camera.label ?? "" };
    this.state = {
      ...describeCamera(camera, this.shell.info.platform),
      ...(this.input?.wanted().microphoneEnabled
        ? describeSound(this.soundRefusal, microphone)
        : { audio: "disabled" }),
      path,
      startedAtMs: startedAt,
      bytesWritten: recording.bytesWritten,
    };
  }

  /** Tries until the camera records or is not wanted: its page may have died, it was unplugged, or a disk is full. */
  private tryAgain(input: CameraStartInput, delayMs = FIRST_RETRY_MS): void {
    const { status } = this.state;
    // After a refusal the system would only ask the user again and again.
    if (this.recording || status === "disabled" || status === "denied") return;
    const turn = async () => {
      if (this.retry !== retry || this.input !== input) return;
      const disk = await statfs(input.outputDirectory).catch(() => undefined);
      const hasRoom = disk !== undefined && disk.bavail * disk.bsize > ROOM_BYTES;
      if (hasRoom) await this.startRecording(input);
      // A look at the disk is cheap. Only tries to record become rarer.
      this.tryAgain(input, hasRoom ? Math.min(2 * delayMs, LONGEST_RETRY_MS) : delayMs);
    };
    const retry = setTimeout(() => void this.lane.run(turn), delayMs).unref();
    this.retry = retry;
  }

  /** Ends the recording and keeps its file. */
  private async endRecording(): Promise<void> {
    clearTimeout(this.retry);
    this.retry = undefined;
    const { recording } = this;
    if (!recording) return;
    await recording.end();
    this.state = { ...this.state, bytesWritten: recording.bytesWritten };
    this.recording = null;
  }
}

const REFUSED = /NotAllowedError|SecurityError|Permission|denied/i;
const NO_MICROPHONE = /NotFoundError|DevicesNotFound|OverconstrainedError|no microphone|Opus/i;
const NO_CAMERA = /no camera|not found|unavailable|NotFoundError|NotReadableError|WebM/i;

type Told<Device extends "status" | "audio"> = Pick<WebcamState, Device> & Partial<WebcamState>;

const withoutCamera = (reason: string, platform: string) => ({
  status: failureStatus(reason, platform),
  message: `Velmora could not start the camera: ${reason}`,
});

function describeCamera(report: DeviceReport | undefined, platform: string): Told<"status"> {
  const { problem, isLost, width, height, label } = report ?? {};
  if (problem && isLost)
    return { status: "failed", message: `Velmora stopped recording the camera: ${problem}` };
  if (problem) return withoutCamera(problem, platform);
  return { status: "recording", width, height, ...(label ? { deviceLabel: label } : {}) };
}

function describeSound(refusal: string | null | undefined, report?: DeviceReport): Told<"audio"> {
  if (refusal === undefined) return { audio: "disabled" };
  if (refusal) return { audio: "denied", audioMessage: refusal };
  const { problem, isLost } = report ?? { problem: "The microphone produced no audio." };
  if (!problem) return { audio: "recording" };
  if (isLost) return { audio: "failed", audioMessage: `Microphone recording stopped: ${problem}` };
  return {
    audio: REFUSED.test(problem) ? "denied" : NO_MICROPHONE.test(problem) ? "unavailable" : "failed",
    audioMessage: `Velmora recorded your camera without sound: ${problem}`,
  };
}

function failureStatus(reason: string, platform: string): WebcamState["status"] {
  // Elsewhere the system's own prompt has already settled whether the camera may be used.
  if (platform === "win32" && REFUSED.test(reason)) return "denied";
  return NO_CAMERA.test(reason) ? "unavailable" : "failed";
}
