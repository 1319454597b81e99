import type { Canvas } from "@napi-rs/canvas";
import type {
  EndTradePayload,
  HelperCommand,
  JsonObject,
  MarkTradePayload,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";
import { ChartPainter } from "./chartPainter.ts";
import { drawClockMark } from "./clockMark.ts";
import type { Connection } from "./connection.ts";
import { Market } from "./market.ts";
import { Recorder } from "./recorder.ts";
import type { ScenarioRun, ScenarioStep } from "./scenario.ts";
import { type HelperPlatform, listSources } from "./sources.ts";
import { ChartWatcher } from "./watcher.ts";

const STATUS_INTERVAL_MS = 1000;
const HANG_MS = 120_000;
const PREVIEW_WIDTH = 640;
const JPEG_QUALITY = 78;

/** One capture helper: a chart, a recorder and a watcher behind the commands of the protocol. */
export class CaptureHelper {
  private readonly market: Market;
  private readonly painter: ChartPainter;
  private readonly thumbnails = new Map<number, ChartPainter>();
  private recorder: Recorder | null = null;
  private session: StartCapturePayload | null = null;
  private watcher: ChartWatcher | null = null;
  private misread: number | undefined;
  private lastFrame: Canvas | null = null;
  private frameIndex = 0;
  private interrupted = false;
  private frameTimer: NodeJS.Timeout | undefined;
  private statusTimer: NodeJS.Timeout | undefined;
  private scanTimer: NodeJS.Timeout | undefined;

  constructor(
    private readonly connection: Connection,
    private readonly run: ScenarioRun,
    private readonly platform: HelperPlatform,
  ) {
    this.market = new Market(run.scenario);
    this.painter = new ChartPainter(this.market, run.scenario.width, run.scenario.height);
  }

  async handle(command: string, payload: JsonObject): Promise<JsonObject> {
    const refusal = this.run.scenario.refuse[command];
    if (refusal) throw new Error(refusal);
    switch (command as HelperCommand) {
      case "listSources":
        return listSources(this.run.scenario, this.platform);
      case "sourceThumbnail":
        return { jpegBase64: await this.thumbnail(Number(payload.maxWidth) || 480) };
      case "startCapture":
        return this.startCapture(payload as unknown as StartCapturePayload);
      case "stopCapture":
        await this.stopCapture();
        this.run.end();
        return {};
      case "startChartWatcher":
        return this.startWatcher(String(payload.sourceId), Number(payload.scanIntervalMilliseconds) || 750);
      case "stopChartWatcher":
        this.stopWatcher();
        return {};
      case "markTrade":
        this.recording().mark(payload as unknown as MarkTradePayload);
        return {};
      case "endTrade":
        this.recording().end(payload as unknown as EndTradePayload);
        return {};
      case "releaseTrade":
        this.recorder?.release(String(payload.sessionId));
        return {};
      case "chartWatcherDiagnostics":
        return {
          detectorVersion: "simulated-1",
          requirements: ["A chart window with its price scale and position line in view"],
          limitations: ["This is a simulated chart; nothing on the real screen is read"],
          status: this.watcher?.status(Date.now()) ?? { phase: "stopped" },
        };
      case "diagnosticFrame":
        if (!this.lastFrame) throw new Error("No frame has been decoded yet.");
        return { jpegBase64: (await this.lastFrame.encode("jpeg", 90)).toString("base64") };
      case "permissions":
        return { screen: this.run.scenario.screenPermission, accessibility: true };
      default:
        throw new Error(`Unknown command ${command}.`);
    }
  }

  /** Ends the recording as it stands; its manifests stay for whoever comes next. */
  async stopCapture(): Promise<void> {
    clearInterval(this.frameTimer);
    clearInterval(this.statusTimer);
    this.stopWatcher();
    const recorder = this.recorder;
    this.recorder = null;
    await recorder?.stop();
  }

  private recording(): Recorder {
    if (!this.recorder) throw new Error("No capture is running.");
    return this.recorder;
  }

  private startCapture(session: StartCapturePayload): JsonObject {
    if (this.recorder) throw new Error("A capture is already running.");
    if (!this.run.scenario.screenPermission) throw new Error("The user declined TCCs for screen recording.");
    const now = Date.now();
    this.run.begin(now);
    this.session = session;
    this.market.skipTo(this.run.seconds(now));
    this.recorder = new Recorder(session, this.run.scenario, (manifest) =>
      this.connection.event("trade-completed", { ...manifest }),
    );
    this.drawFrame();
    this.frameTimer = setInterval(() => this.drawFrame(), 1000 / this.recorder.drawnRate);
    this.statusTimer = setInterval(() => void this.report(), STATUS_INTERVAL_MS);
    return {};
  }

  private startWatcher(sourceId: string, interval: number): JsonObject {
    this.stopWatcher();
    const watcher = new ChartWatcher(this.market, sourceId, interval);
    this.watcher = watcher;
    this.scanTimer = setInterval(() => {
      const now = Date.now();
      const { status, position } = watcher.scan(now, this.run.seconds(now), this.misread);
      this.misread = undefined;
      if (position) this.connection.event("position", position);
      this.connection.event("chart-watcher-status", status);
    }, interval);
    return watcher.status(Date.now());
  }

  private stopWatcher(): void {
    clearInterval(this.scanTimer);
    this.watcher = null;
  }

  private drawFrame(): void {
    const now = Date.now();
    const seconds = this.run.seconds(now);
    for (const step of this.market.advance(seconds)) this.goWrong(step);
    if (this.interrupted) return;
    this.lastFrame = this.painter.paint(now, seconds);
    drawClockMark(this.lastFrame, now);
    this.frameIndex += 1;
    this.recorder?.capture(this.lastFrame.data(), now);
  }

  private goWrong(step: ScenarioStep): void {
    if (step.do === "misread") this.misread = step.quantity;
    if (step.do === "die") process.kill(process.pid, "SIGKILL");
    if (step.do === "hang") {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, HANG_MS);
      process.exit(1);
    }
    if (step.do === "cut-short") this.recorder?.cutNewestSegmentShort();
    if (step.do === "gap") {
      this.interrupted = true;
      void this.recorder?.interrupt(step.seconds).then(() => {
        this.interrupted = false;
      });
    }
  }

  private async report(): Promise<void> {
    const { recorder, session, lastFrame } = this;
    if (!recorder || !session || !lastFrame) return;
    this.connection.event("capture-status", {
      phase: this.interrupted ? "stalled" : recorder.phase,
      message: this.interrupted ? "The chart window sends no frames" : this.statusMessage(recorder, session),
      sourceId: session.sourceId,
      sourceName: listSourceName(listSources(this.run.scenario, this.platform), session.sourceId),
      startedAt: new Date(recorder.startedAt).toISOString(),
      outputDirectory: session.outputDirectory,
      bufferSeconds: session.bufferSeconds,
      segmentSeconds: session.segmentSeconds,
      fps: session.fps,
      retainedSeconds: recorder.retainedSeconds,
      segmentCount: recorder.segmentCount,
      activeTradeId: recorder.activeTrade,
      framesCaptured: Math.round(recorder.framesCaptured),
      framesDropped: recorder.framesDropped,
      measuredFps: this.interrupted ? 0 : recorder.recordedRate,
      lastFrameAt: recorder.lastFrameAt,
      stalled: this.interrupted,
      restartCount: 0,
      captureBackend: this.platform === "win32" ? "windows-graphics-capture" : undefined,
      capturesWholeScreen: session.sourceType === "screen",
      encoder: "libx264 (simulated helper)",
    });
    const preview = await this.thumbnail(PREVIEW_WIDTH);
    this.connection.event("capture-preview", {
      sourceId: session.sourceId,
      width: PREVIEW_WIDTH,
      height: Math.round((PREVIEW_WIDTH * this.run.scenario.height) / this.run.scenario.width),
      capturedAt: recorder.lastFrameAt,
      frameIndex: this.frameIndex,
      jpegBase64: preview,
    });
  }

  private statusMessage(recorder: Recorder, session: StartCapturePayload): string {
    const { symbol } = this.run.scenario;
    if (recorder.phase === "in-trade") return `Recording the ${symbol} trade`;
    if (recorder.phase === "post-roll") return `Keeping the moments after the ${symbol} exit`;
    return session.recordMode === "rolling"
      ? `Buffering ${symbol}, waiting for a position`
      : `Watching ${symbol}, waiting for a position`;
  }

  private async thumbnail(width: number): Promise<string> {
    const { scenario } = this.run;
    const painter =
      this.thumbnails.get(width) ??
      new ChartPainter(this.market, width, Math.round((width * scenario.height) / scenario.width));
    this.thumbnails.set(width, painter);
    const now = Date.now();
    return (await painter.paint(now, this.run.seconds(now)).encode("jpeg", JPEG_QUALITY)).toString("base64");
  }
}

function listSourceName(list: JsonObject, id: string): string | undefined {
  return (list.sources as { id: string; name: string }[]).find((source) => source.id === id)?.name;
}
