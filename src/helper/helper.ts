/*
 * Carries out the core's commands around one current capture session. A command enters through
 * `handle`, which passes it to the session, its recorder, the watcher or the desktop, and returns
 * the result or throws. Commands can overlap at every await, so starting and stopping share
 * `session`, `stopping` and `stops` to notice each other. The last recorder outlives its session,
 * while the watcher is stopped whenever the capture is.
 */
import type {
  EndTradePayload,
  FollowSettingsPayload,
  HelperCommand,
  JsonObject,
  KeepClipFilesPayload,
  MarkTradePayload,
  ReleaseTradePayload,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";
import type { Connection } from "./connection.ts";
import type { Desktop } from "./desktop.ts";
import { toJpeg } from "./jpeg.ts";
import type { Recorder } from "./recording/recorder.ts";
import { ffmpegPath } from "./runtime.ts";
import { Session } from "./session.ts";

const THUMBNAIL_WIDTH = 480;
const SCAN_INTERVAL_MS = 750;

/** Tells the core, by events of its own, what happens on a session's chart. */
export interface Watcher {
  status(): object;
  stop(): void;
}

export interface Detector {
  readonly description: { detectorVersion: string; requirements: string[]; limitations: string[] };
  watch(session: Session, sourceId: string, scanIntervalMs: number): Watcher;
}

/** The commands of the protocol. */
export class CaptureHelper {
  private session: Session | undefined;
  /** Kept after its session, as it can release trades from the capture cache. */
  private lastRecorder: Recorder | undefined;
  private watcher: Watcher | undefined;
  private stopping: Promise<void> | undefined;
  /**
   * Counts calls to `stopCapture`, even those that find no session, so that a start still waiting
   * for the permission answer can tell that it was cancelled.
   */
  private stops = 0;

  constructor(
    private readonly connection: Connection,
    private readonly desktop: Desktop,
    private readonly detector: Detector,
  ) {}

  async handle(command: string, payload: JsonObject): Promise<object> {
    switch (command as HelperCommand) {
      case "listSources":
        return this.listSources();
      case "sourceThumbnail": {
        const picture = await this.desktop.open(`${payload.sourceType}:${payload.sourceId}`).take();
        return toJpeg(picture, Number(payload.maxWidth) || THUMBNAIL_WIDTH);
      }
      case "startCapture":
        await this.startCapture(payload as unknown as StartCapturePayload);
        return {};
      case "stopCapture":
        await this.stopCapture();
        return {};
      case "startChartWatcher": {
        // The old watcher goes first, so if `running` throws because there is no capture, no
        // watcher is left either.
        this.stopWatcher();
        // A missing, zero or non-numeric interval becomes 750 ms.
        const interval = Number(payload.scanIntervalMilliseconds) || SCAN_INTERVAL_MS;
        this.watcher = this.detector.watch(this.running(), String(payload.sourceId), interval);
        return this.watcher.status();
      }
      case "stopChartWatcher":
        this.stopWatcher();
        return {};
      case "markTrade":
        this.running().recorder.mark(payload as unknown as MarkTradePayload);
        return {};
      case "endTrade":
        this.running().recorder.end(payload as unknown as EndTradePayload);
        return {};
      case "releaseTrade":
        this.release(payload as unknown as ReleaseTradePayload);
        return {};
      case "keepClipFiles":
        // This works after the capture has ended too, and does nothing before the first one.
        this.lastRecorder?.keepClipFiles((payload as unknown as KeepClipFilesPayload).clipFiles);
        return {};
      case "followSettings":
        this.running().follow(payload as unknown as FollowSettingsPayload);
        return {};
      case "chartWatcherDiagnostics":
        return { ...this.detector.description, status: this.watcher?.status() ?? { phase: "stopped" } };
      case "diagnosticFrame": {
        // Shows the newest frame already taken, however old, and asks the source for no new one.
        // Without a session or a frame the answer is an empty object.
        const frame = this.session?.feed.latest;
        return frame ? toJpeg(frame.picture) : {};
      }
      case "permissions":
        return { screen: await this.desktop.mayRecord(), accessibility: await this.desktop.mayControl() };
      default:
        throw new Error(`Unknown command ${command}.`);
    }
  }

  /** Ends the recording, and finishes its trades with the footage that there is. */
  async stopCapture(): Promise<void> {
    this.stops += 1;
    this.stopWatcher();
    const { session } = this;
    // Cleared before the wait, so commands that need a session fail from here on. A second stop
    // finds none to end and waits for the same `stopping` promise instead.
    this.session = undefined;
    if (session)
      this.stopping = session.stop().finally(() => {
        this.stopping = undefined;
      });
    await this.stopping;
  }

  private release({ sessionId }: ReleaseTradePayload): void {
    // A recorder that is just finishing may still add footage to this trade, so it is released at a later request.
    if (!this.stopping) this.lastRecorder?.release(sessionId);
  }

  private running(): Session {
    if (!this.session) throw new Error("No capture is running.");
    return this.session;
  }

  private async listSources(): Promise<object> {
    const onWindows = this.desktop.platform === "win32";
    const foundBy = (id: string) =>
      id.startsWith("screen:") ? "win32-enumdisplaymonitors" : "win32-enumwindows";
    return {
      discovery: onWindows ? "win32" : undefined,
      screenPermission: await this.desktop.mayRecord(),
      sources: this.desktop
        .list()
        .map((source) => ({ ...source, discovery: onWindows ? foundBy(source.id) : "coregraphics" })),
    };
  }

  private async startCapture(settings: StartCapturePayload): Promise<void> {
    const { stops } = this;
    if (!(await this.desktop.mayRecord())) throw new Error("Screen recording is not permitted.");
    // If `stops` was 2 on entry and a stop came during the permission check, it is 3 now, and the
    // capture must not begin after all.
    if (this.stops !== stops) throw new Error("The capture was stopped before it had begun.");
    // Checked after the await, with no other await before `session` is set, so two overlapping
    // starts cannot both get through.
    if (this.session) throw new Error("A capture is already running.");
    const source = this.desktop.open(settings.sourceId, settings.owner);
    const session = new Session(source, { ffmpegPath: ffmpegPath(), ...settings }, this.connection);
    // Set before the start is awaited, so that a stop can reach a session that is still starting.
    this.session = session;
    this.lastRecorder = session.recorder;
    try {
      await session.start();
    } catch (error) {
      // This also clears `session`, without which the next start would be refused as already
      // running.
      await this.stopCapture();
      throw error;
    }
    // A stop that came during `start` has taken the session out of the field, perhaps before all
    // of it was running, so it is stopped once more. `Session.stop` must therefore bear a second
    // call.
    if (this.session !== session) await session.stop();
  }

  private stopWatcher(): void {
    this.watcher?.stop();
    this.watcher = undefined;
  }
}
