import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createWriteStream, fdatasync, futimes, type WriteStream } from "node:fs";
import { utimes } from "node:fs/promises";
import { join } from "node:path";
import { withTimeLimit } from "#core/common/index.ts";
import type { ShellWindow } from "#desktop/shell.ts";
import type { CameraDevice } from "#model/settings.ts";
import { cameraFileName } from "./cameraFiles.ts";
import { recordingPage } from "./cameraPages.ts";
import { type CameraShell, loadAndAwait, openHiddenPage } from "./hiddenPage.ts";
import type { CameraStartInput } from "./types.ts";

const STOP_TIMEOUT_MS = 8_000;
const CHUNK_INTERVAL_MS = 1_000;
const PACE_TOLERANCE_MS = 1_000;

/** What the hidden page tells once it records. */
interface ReadyReport {
  /** Epoch milliseconds of the first frame. */
  startedAt?: number;
  width?: number;
  height?: number;
  label?: string;
  deviceId?: string;
  /** The camera gives pictures. Without any, the microphone is recorded alone. */
  filmed?: boolean;
  audio?: boolean;
  audioError?: string;
}

export interface RecordingStart extends ReadyReport {
  path: string;
  startedAt: number;
}

interface RecordingListener {
  /** The recording has ended by itself; what was written stays. */
  failed(message: string): void;
  /** It goes on in another file. */
  begunAnew(start: RecordingStart): void;
  soundLost(reason: string): void;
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
  private window: ShellWindow | undefined;
  /** Corked, so that its pieces wait in memory, until they are to be kept. */
  private file: WriteStream | undefined;
  /** The file before it, if that waits, too: the next trade's clip may begin in it. */
  private waitingFile: WriteStream | undefined;
  private descriptor = 0;
  /** When the first picture was taken, by the session's time. */
  private startedAt = 0;
  private ready = false;
  private ended = false;
  /** The newest file. */
  private begun!: RecordingStart;
  private isFlushing = false;
  private awaitsNewFile = false;
  private newestPieceAt = 0;
  /** The file holds what the camera saw before this moment; in epoch milliseconds. */
  private savedUntil = 0;
  private saved = deferred<void>();
  private readonly channel = `velmora:webcam:${randomUUID()}`;
  private readonly started = deferred<RecordingStart>();
  private readonly stopped = deferred<void>();

  constructor(
    private readonly shell: CameraShell,
    private readonly session: CameraStartInput,
    private readonly listener: RecordingListener,
  ) {
    this.started.promise.catch(() => {});
  }

  async start(settings: { wantsSound: boolean; camera: CameraDevice | null }): Promise<RecordingStart> {
    const window = this.openPage();
    const page = recordingPage({
      ...settings,
      isHeard: this.session.wanted().microphoneEnabled,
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
    this.ready = true;
    return this.begun;
  }

  /** Tells the page whether to record the microphone. Until then it records silence. */
  tellMicrophone(): void {
    this.window?.send(`${this.channel}:microphone`, this.session.wanted().microphoneEnabled);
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
    if (!this.ready) this.window?.destroy();
  }

  /** Stops recording; the file is complete when this resolves. */
  async end(): Promise<void> {
    const { window, file, path } = this;
    const endedAt = this.session.now() / 1000;
    this.window = undefined;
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
    if (path) await utimes(path, endedAt, endedAt).catch(() => {});
    this.ended = true;
    this.saved.resolve();
  }

  private openPage(): ShellWindow {
    const { channel } = this;
    const window = openHiddenPage(this.shell, {
      velmoraWebcam: {
        ready: { send: `${channel}:ready` },
        failed: { send: `${channel}:error` },
        audioFailed: { send: `${channel}:audio-error` },
        fellBehind: { send: `${channel}:behind` },
        chunk: { send: `${channel}:chunk` },
        stopped: { send: `${channel}:stopped` },
        onNewFile: { subscribe: `${channel}:new-file` },
        onMicrophone: { subscribe: `${channel}:microphone` },
        onStop: { subscribe: `${channel}:stop` },
      },
    });
    this.window = window;
    window.receive(`${channel}:ready`, (report) => this.openFile((report ?? {}) as ReadyReport));
    window.receive(`${channel}:error`, (text) =>
      this.fail(text ? String(text) : "The camera page reported an unknown failure."),
    );
    window.receive(`${channel}:audio-error`, (text) =>
      this.listener.soundLost(text ? String(text) : "The input device disconnected."),
    );
    window.receive(`${channel}:behind`, (recordedMs) => this.checkPace(Number(recordedMs)));
    window.receive(`${channel}:chunk`, (bytes) => this.append(bytes));
    window.receive(`${channel}:stopped`, () => this.stopped.resolve());
    window.on("crashed", (reason) => this.pageEnded(reason));
    window.on("closed", () => this.pageEnded("its window closed"));
    return window;
  }

  /** Waits for nothing: the first piece of the recording may come right behind the page's report. */
  private openFile(report: ReadyReport): void {
    this.tellMicrophone();
    const { outputDirectory, now } = this.session;
    // The page knows only the system's clock, which may have been set since the session began.
    const age = typeof report.startedAt === "number" ? Date.now() - report.startedAt : 0;
    const startedAt = now() - age;
    this.startedAt = startedAt;
    const path = join(outputDirectory, cameraFileName(startedAt, report.filmed));
    this.path = path;
    this.awaitsNewFile = false;
    this.waitingFile?.destroy();
    if (this.file?.writableCorked) this.waitingFile = this.file;
    else this.endEarlier(this.file);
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
    const start = { ...report, path, startedAt };
    this.begun = start;
    if (this.ready) this.listener.begunAnew(start);
    else this.started.resolve(start);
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
    if (this.ready && this.window) this.listener.failed(`Velmora stopped ${stoppedDoing}: ${reason}`);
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
    this.endEarlier(this.waitingFile);
    this.waitingFile = undefined;
    this.file?.uncork();
  }

  /** The file ended when the present one began. */
  private endEarlier(file: WriteStream | undefined): void {
    const endedAt = this.startedAt / 1000;
    file?.end(() => void utimes(file.path, endedAt, endedAt).catch(() => {}));
  }

  /**
   * Systems keep what was written in memory for half a minute or more, and the power may fail. Clips learn from the file's
   * time when the camera ended, so it is the session's, as all of theirs.
   */
  private flush(): void {
    if (this.isFlushing) return;
    this.isFlushing = true;
    const now = this.session.now() / 1000;
    futimes(this.descriptor, now, now, () =>
      fdatasync(this.descriptor, () => {
        this.isFlushing = false;
      }),
    );
  }
}
