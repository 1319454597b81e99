import { mkdir, rm, statfs } from "node:fs/promises";
import { describeError, SerialQueue, untilAborted, withTimeLimit } from "#core/common/index.ts";
import type { CameraDevice } from "#model/settings.ts";
import { cameraRecordings } from "./cameraFiles.ts";
import { CameraRecording, type RecordingStart } from "./cameraRecording.ts";
import type { CameraShell } from "./hiddenPage.ts";
import { listCameras } from "./listCameras.ts";
import { askForMedia, type MediaKind } from "./mediaPermission.ts";
import type { CameraFacts, CameraStartInput, CameraState, WebcamCapture } from "./types.ts";

const SAVING_TIMEOUT_MS = 5_000;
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
  /** Set once the microphone was wanted in this session, and then kept: no track can be added to a running recorder. */
  private takesMicrophone = false;
  private hasSound = false;
  /** The camera that films. In its place no other one is opened unasked. */
  private filming?: CameraDevice;
  /** Runs while the camera should record and does not. */
  private retry?: NodeJS.Timeout;

  constructor(private readonly shell: CameraShell) {}

  start(input: CameraStartInput): Promise<WebcamState> {
    this.input = input;
    return this.lane.run(async () => {
      this.takesMicrophone = false;
      this.filming = undefined;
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
    this.recording?.tellMicrophone();
    if (!input.wanted().cameraEnabled) this.stopOpening();
    void this.lane.run(async () => {
      const { cameraEnabled, cameraDevice, microphoneEnabled } = input.wanted();
      const isOn = this.state.status !== "disabled";
      // No track can be added to a running recorder.
      const lacksMicrophone = microphoneEnabled && !this.takesMicrophone && this.recording !== null;
      // While a camera gives no pictures the trader may choose another one.
      const isReplaced =
        this.recording &&
        this.state.status === "failed" &&
        cameraDevice &&
        cameraDevice.id !== this.filming?.id;
      if (cameraEnabled !== isOn || (isOn && (lacksMicrophone || isReplaced))) await this.recordAnew(input);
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
    const { input, state } = this;
    if (!this.recording || !input || state.startedAtMs === undefined) return false;
    return input.now() - state.startedAtMs > (input.isKept() ? LONG_FILE_MS : LONG_WAIT_MS);
  }

  beginNewFile(): void {
    this.recording?.beginNewFile();
  }

  getState(): WebcamState {
    return { ...this.state, bytesWritten: this.recording?.bytesWritten ?? this.state.bytesWritten };
  }

  /** Where a clip finds its part of the recording, given the epoch milliseconds of the clip's first frame. */
  describeForClip(clipStartMs: number): CameraFacts | undefined {
    const { path, startedAtMs } = this.state;
    if (!path || startedAtMs === undefined || !Number.isFinite(clipStartMs)) return undefined;
    return {
      webcamPath: path,
      webcamOffsetSeconds: Math.round(startedAtMs - clipStartMs) / 1000,
      webcamHasAudio: this.hasSound,
    };
  }

  async savedUntil(momentMs: number): Promise<void> {
    const { recording } = this;
    if (!recording) return;
    // A camera that has stalled has nothing more to give.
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

  private async startRecording(input: CameraStartInput): Promise<void> {
    const { cameraEnabled, cameraDevice = null, microphoneEnabled } = input.wanted();
    const settle = (state: Partial<WebcamState>) => {
      this.state = { ...IDLE, ...state };
    };
    if (!cameraEnabled) {
      this.filming = undefined;
      return settle(IDLE);
    }
    const { signal } = this.opening;
    this.takesMicrophone ||= microphoneEnabled;
    let soundRefusal: string | undefined;
    try {
      const refusal = await this.ask("camera", signal);
      if (refusal) return settle({ status: "denied", message: refusal });
      soundRefusal = this.takesMicrophone ? await this.ask("microphone", signal) : undefined;
    } catch {
      return settle(IDLE);
    }
    const wantsSound = this.takesMicrophone && !soundRefusal;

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
      const report = await recording.start({ wantsSound, camera: cameraDevice ?? this.filming ?? null });
      const { deviceId, label = "" } = report;
      if (deviceId) this.filming = { id: deviceId, label };
      this.hasSound = wantsSound && report.audio === true;
      const sound = soundRefusal
        ? ({ audio: "denied", audioMessage: soundRefusal } as const)
        : describeSound(wantsSound && input.wanted().microphoneEnabled, report);
      settle({ ...describeStart(report), ...sound });
    } catch (error) {
      const reason = describeError(error);
      await this.endRecording();
      // The file has no picture in it.
      if (recording.path) await rm(recording.path, { force: true }).catch(() => {});
      if (signal.aborted) return settle(IDLE);
      settle({
        status: failureStatus(reason, this.shell.info.platform),
        message: `Velmora could not start the camera: ${reason}`,
      });
    }
  }

  private createRecording(input: CameraStartInput): CameraRecording {
    const whileRecording = (change: Partial<WebcamState>) => {
      if (this.recording === recording) this.state = { ...this.state, ...change };
    };
    const recording: CameraRecording = new CameraRecording(this.shell, input, {
      failed: (message) => {
        whileRecording({ status: "failed", audio: "disabled", message });
        void this.lane.run(async () => {
          if (this.recording !== recording) return;
          await this.endRecording();
          this.tryAgain(input);
        });
      },
      begunAnew: (start) => {
        if (this.recording !== recording) return;
        this.hasSound = start.audio === true;
        const isOff = !start.audio && !input.wanted().microphoneEnabled;
        const sound =
          start.audio || isOff ? { audioMessage: undefined, ...describeSound(!isOff, start) } : {};
        this.state = { ...this.state, ...describeStart(start), ...sound };
      },
      soundLost: (reason) =>
        whileRecording({ audio: "failed", audioMessage: `Microphone recording stopped: ${reason}` }),
      fellBehind: () =>
        void this.lane.run(async () => {
          if (this.recording === recording) await this.recordAnew(input);
        }),
    });
    return recording;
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

const describeStart = ({
  filmed,
  path,
  startedAt,
  width,
  height,
  label,
}: RecordingStart): Partial<WebcamState> => ({
  status: filmed === false ? "failed" : "recording",
  message: filmed === false ? "Velmora stopped recording the camera: It gives no pictures." : undefined,
  path,
  startedAtMs: startedAt,
  ...(typeof width === "number" ? { width } : {}),
  ...(typeof height === "number" ? { height } : {}),
  ...(label ? { deviceLabel: label } : {}),
});

function describeSound(wanted: boolean, { audio, audioError }: RecordingStart): Partial<WebcamState> {
  if (!wanted) return { audio: "disabled" };
  if (audio === true) return { audio: "recording" };
  const reason = audioError || "The microphone produced no audio.";
  return {
    audio: REFUSED.test(reason) ? "denied" : NO_MICROPHONE.test(reason) ? "unavailable" : "failed",
    audioMessage: `Velmora recorded your camera without sound: ${reason}`,
  };
}

function failureStatus(reason: string, platform: string): WebcamState["status"] {
  // Elsewhere the system's own prompt has already settled whether the camera may be used.
  if (platform === "win32" && REFUSED.test(reason)) return "denied";
  return NO_CAMERA.test(reason) ? "unavailable" : "failed";
}
