import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createWriteStream, fdatasync, type WriteStream } from "node:fs";
import { join } from "node:path";
import { withTimeLimit } from "#core/common/index.ts";
import type { ShellWindow } from "#desktop/shell.ts";
import type { CameraDevice } from "#model/settings.ts";
import { cameraFileName } from "./cameraFiles.ts";
import { recordingPage } from "./cameraPages.ts";
import { type CameraShell, loadAndAwait, openHiddenPage } from "./hiddenPage.ts";
import { notePresence, type Presence } from "./presence.ts";
import type { CameraStartInput } from "./types.ts";

const STOP_TIMEOUT_MS = 8_000;
const MICROPHONE_TIMEOUT_MS = 8_000;
const CHUNK_INTERVAL_MS = 1_000;
const PACE_TOLERANCE_MS = 1_000;

/** What the hidden page tells of the camera or the microphone: at first, and whenever it begins or ceases to give anything. */
export interface DeviceReport {
  /** Why nothing comes of it. */
  problem?: string;
  /** It gave something before. */
  isLost?: boolean;
  /** Epoch milliseconds of its first or its last picture or sound. */
  since: number;
  label?: string;
  width?: number;
  height?: number;
  deviceId?: string;
}

interface RecordingListener {
  /** Whether the microphone is on, and may be opened. */
  mayHear(): boolean;
  /** The recording has ended by itself; what was written stays. */
  failed(message: string): void;
  /** Camera, microphone or file have changed. */
  changed(): void;
  /** The recording has missed some time, as in sleep: what follows would be shown too early. */
  fellBehind(): void;
}

interface Deferred<T> {
  promise: Promise<T>;
  resolve(value: T): void;
  reject(error: Error): void;
}

function deferred<T>(): Deferred<T> {
  const settle = {} as Omit<Deferred<T>, "promise">;
  const promise = new Promise<T>((resolve, reject) => Object.assign(settle, { resolve, reject }));
  return { promise, ...settle };
}

/** One recording of the camera: the hidden page that encodes it and the file that it grows in now. */
export class CameraRecording {
  bytesWritten = 0;
  /** Where the file lies; known once the first picture has come. */
  path?: string;
  /** When the file begins, by the session's time. */
  startedAt = 0;
  camera?: DeviceReport;
  microphone?: DeviceReport;
  /** It has begun, and has told of its devices. */
  isReady = false;
  private window: ShellWindow | undefined;
  /** Corked, so that its pieces wait in memory, until they are to be kept. */
  private file: WriteStream | undefined;
  /** The file before it, if that waits, too: the next trade's clip may begin in it. */
  private waitingFile: WriteStream | undefined;
  private descriptor = 0;
  private noted?: Presence;
  private ended = false;
  private isFlushing = false;
  private awaitsNewFile = false;
  private newestPieceAt = 0;
  /** The file holds what the camera saw before this moment; in epoch milliseconds. */
  private savedUntil = 0;
  private saved = deferred<void>();
  private readonly channel = `velmora:webcam:${randomUUID()}`;
  private readonly started = deferred<void>();
  private readonly microphoneAnswered = deferred<void>();
  private readonly stopped = deferred<void>();

  constructor(
    private readonly shell: CameraShell,
    private readonly session: CameraStartInput,
    private readonly listener: RecordingListener,
  ) {
    this.started.promise.catch(() => {});
  }

  get isSeen(): boolean {
    return this.window !== undefined && this.camera !== undefined && !this.camera.problem;
  }

  get isHeard(): boolean {
    const isGiving = this.microphone !== undefined && !this.microphone.problem;
    return this.window !== undefined && isGiving && this.listener.mayHear();
  }

  async start(settings: { wantsSound: boolean; camera: CameraDevice | null }): Promise<void> {
    const window = this.openPage();
    const page = recordingPage({
      ...settings,
      chunkIntervalMs: CHUNK_INTERVAL_MS,
      prefersVp8: this.shell.info.platform === "win32",
    });
    await loadAndAwait(
      window,
      page,
      this.started.promise,
      "The camera did not produce video within 20 seconds.",
    );
    if (this.file?.pending) await once(this.file, "open");
    await this.microphoneAnswers();
    this.isReady = true;
  }

  /** Tells the page whether to record the microphone. Until then it records silence. */
  tellMicrophone(): void {
    this.window?.send(`${this.channel}:microphone`, this.listener.mayHear());
    this.notePresence();
  }

  /** Resolves once the page has told what comes of a microphone that is on. */
  async microphoneAnswers(): Promise<void> {
    if (!this.listener.mayHear()) return;
    await withTimeLimit(this.microphoneAnswered.promise, MICROPHONE_TIMEOUT_MS, "No answer.").catch(() => {});
  }

  /** Goes on in a new file without missing a picture. That can take seconds, in which asking again changes nothing. */
  beginNewFile(): void {
    if (this.awaitsNewFile) return;
    this.awaitsNewFile = true;
    this.window?.send(`${this.channel}:new-file`, null);
  }

  /** Resolves when the file holds what the camera saw up to this moment, or will grow no more. */
  async reaches(momentMs: number): Promise<void> {
    while (!this.ended && this.savedUntil < momentMs) await this.saved.promise;
  }

  /** Gives up a camera that is still being opened. */
  stopWaiting(): void {
    if (!this.isReady) this.window?.destroy();
  }

  /** Stops recording; the file is complete when this resolves. */
  async end(): Promise<void> {
    const { window, file } = this;
    this.window = undefined;
    this.notePresence();
    if (window && !window.isDestroyed()) {
      window.send(`${this.channel}:stop`, null);
      await withTimeLimit(this.stopped.promise, STOP_TIMEOUT_MS, "No answer.").catch(() => {});
      window.destroy();
    }
    this.writeWhatIsKept();
    this.waitingFile?.destroy();
    this.file = undefined;
    if (file && !file.closed)
      await new Promise<void>((resolve) => {
        file.once("close", resolve);
        if (file.writableCorked) file.destroy();
        else file.end();
      });
    this.ended = true;
    this.saved.resolve();
  }

  private openPage(): ShellWindow {
    const { channel } = this;
    const window = openHiddenPage(this.shell, {
      velmoraWebcam: {
        ready: { send: `${channel}:ready` },
        failed: { send: `${channel}:error` },
        camera: { send: `${channel}:camera` },
        microphone: { send: `${channel}:audio` },
        fellBehind: { send: `${channel}:behind` },
        chunk: { send: `${channel}:chunk` },
        stopped: { send: `${channel}:stopped` },
        onNewFile: { subscribe: `${channel}:new-file` },
        onMicrophone: { subscribe: `${channel}:microphone` },
        onStop: { subscribe: `${channel}:stop` },
      },
    });
    this.window = window;
    window.receive(`${channel}:ready`, (startedAt) => this.openFile(Number(startedAt)));
    window.receive(`${channel}:camera`, (report) => {
      this.camera = report as DeviceReport;
      this.changed(this.camera);
    });
    window.receive(`${channel}:audio`, (report) => {
      this.microphone = report as DeviceReport;
      this.microphoneAnswered.resolve();
      this.changed(this.microphone);
    });
    window.receive(`${channel}:error`, (text) =>
      this.fail(text ? String(text) : "The camera page reported an unknown failure."),
    );
    window.receive(`${channel}:behind`, (recordedMs) => this.checkPace(Number(recordedMs)));
    window.receive(`${channel}:chunk`, (bytes) => this.append(bytes));
    window.receive(`${channel}:stopped`, () => this.stopped.resolve());
    window.on("crashed", (reason) => this.pageEnded(reason));
    window.on("closed", () => this.pageEnded("its window closed"));
    return window;
  }

  /** Waits for nothing: the first piece of the recording may come right behind the page's report. */
  private openFile(pageTimeMs: number): void {
    const { outputDirectory } = this.session;
    const startedAt = this.sessionTime(pageTimeMs);
    this.startedAt = startedAt;
    const path = join(outputDirectory, cameraFileName(startedAt));
    this.path = path;
    this.awaitsNewFile = false;
    this.waitingFile?.destroy();
    if (this.file?.writableCorked) this.waitingFile = this.file;
    else this.file?.end();
    this.file = createWriteStream(path);
    this.file.cork();
    this.file.on("open", (descriptor) => {
      this.descriptor = descriptor;
    });
    this.file.on("error", ({ message }) =>
      this.shell.info.platform === "win32"
        ? this.fail(`Could not write camera recording: ${message}`)
        : this.fail(message, "writing the camera recording"),
    );
    this.tellMicrophone();
    this.started.resolve();
    this.listener.changed();
  }

  /** The page knows only the system's clock, which may have been set since the session began. */
  private sessionTime(pageTimeMs: number): number {
    return this.session.now() - (Date.now() - pageTimeMs);
  }

  private changed({ since }: DeviceReport): void {
    this.notePresence(this.sessionTime(since));
    this.listener.changed();
  }

  private notePresence(sinceMs = this.session.now()): void {
    const [seen, heard] = [this.isSeen, this.isHeard];
    if (seen === this.noted?.seen && heard === this.noted.heard) return;
    this.noted = { seen, heard };
    notePresence(this.session.outputDirectory, { sinceMs, seen, heard });
  }

  /** Tells sleep from a system's clock that was set forward. The page cannot, but the session's clock is never set. */
  private checkPace(recordedMs: number): void {
    if (this.session.now() - this.startedAt - recordedMs > PACE_TOLERANCE_MS) this.listener.fellBehind();
  }

  private pageEnded(reason: string): void {
    this.stopped.resolve();
    this.fail(`The camera page stopped: ${reason}`);
  }

  private fail(reason: string, stoppedDoing = "recording the camera"): void {
    this.started.reject(new Error(reason));
    if (this.isReady && this.window) this.listener.failed(`Velmora stopped ${stoppedDoing}: ${reason}`);
  }

  private append(bytes: unknown): void {
    if (!(bytes instanceof Uint8Array) || bytes.length === 0 || !this.file) return;
    this.writeWhatIsKept();
    // Pictures take a while to be encoded: those seen before the previous piece came are sure to be in this one.
    const holdsUntil = this.newestPieceAt;
    this.newestPieceAt = this.session.now();
    this.file.write(bytes, (error) => {
      if (error) return;
      this.bytesWritten += bytes.length;
      this.flush();
      this.savedUntil = holdsUntil;
      this.saved.resolve();
      this.saved = deferred();
    });
  }

  private writeWhatIsKept(): void {
    if (!this.session.isKept()) return;
    this.waitingFile?.end();
    this.waitingFile = undefined;
    this.file?.uncork();
  }

  /** Systems keep what was written in memory for half a minute or more, and the power may fail. */
  private flush(): void {
    if (this.isFlushing) return;
    this.isFlushing = true;
    fdatasync(this.descriptor, () => {
      this.isFlushing = false;
    });
  }
}
