import type { FollowSettingsPayload, StartCapturePayload } from "#contract/helperProtocol.ts";
import { SteadyClock } from "#contract/steadyClock.ts";
import type { Connection } from "./connection.ts";
import type { Source } from "./desktop.ts";
import { Feed } from "./feed.ts";
import { toJpeg } from "./jpeg.ts";
import { CODEC } from "./recording/encoder.ts";
import { Recorder } from "./recording/recorder.ts";

const REPORT_INTERVAL_MS = 1000;
const PREVIEW_WIDTH = 640;

/** One source being recorded, from "startCapture" to "stopCapture"; it tells the core how that goes. */
export class Session {
  readonly feed: Feed;
  readonly recorder: Recorder;
  private readonly startedAt = new Date().toISOString();
  private counted = { frames: 0, at: performance.now() };
  private reports: NodeJS.Timeout | undefined;
  /** The losses that the trader has heard of. A window that is hidden again and again is no news. */
  private readonly told = new Set<string>();

  constructor(
    readonly source: Source,
    private readonly settings: Required<StartCapturePayload>,
    private readonly connection: Pick<Connection, "event">,
  ) {
    const { now } = new SteadyClock(() => performance.now(), Date.now, settings.now);
    const { pictures, frames } = source.limits ?? { pictures: settings.fps, frames: settings.fps };
    this.feed = new Feed(
      source,
      {
        frame: (frame) => this.recorder.record(frame),
        stall: () => this.recorder.interrupt(),
      },
      now,
    );
    this.recorder = new Recorder(
      { ...settings, fps: Math.min(settings.fps, frames) },
      {
        wantsFrames: (wanted) =>
          wanted ? this.feed.run(Math.min(settings.fps, pictures)) : this.feed.rest(),
        completed: (manifest) => connection.event("trade-completed", { ...manifest }),
        failed: (message) => connection.event("capture-error", { message }),
      },
      now,
    );
  }

  async start(): Promise<void> {
    if (!this.settings.goesOn) await this.feed.open();
    this.recorder.start();
    this.reports = setInterval(() => this.report(), REPORT_INTERVAL_MS);
  }

  follow(settings: FollowSettingsPayload): void {
    Object.assign(this.settings, settings);
    this.recorder.follow(settings);
  }

  stop(): Promise<void> {
    clearInterval(this.reports);
    this.reports = undefined;
    return this.recorder.stop();
  }

  private report(): void {
    const { feed, recorder, settings } = this;
    if (feed.stall) recorder.interrupt();
    this.tellLoss();
    const stall = feed.stall ?? recorder.failure;
    this.connection.event("capture-status", {
      phase: stall ? "stalled" : recorder.phase,
      message: stall ?? this.describePhase(),
      sourceId: settings.sourceId,
      sourceName: this.source.name(),
      startedAt: this.startedAt,
      outputDirectory: settings.outputDirectory,
      bufferSeconds: settings.bufferSeconds,
      segmentSeconds: settings.segmentSeconds,
      fps: settings.fps,
      retainedSeconds: recorder.retainedSeconds,
      segmentCount: recorder.segmentCount,
      activeTradeId: recorder.activeTrade,
      framesCaptured: feed.framesTaken,
      framesDropped: recorder.framesDropped,
      measuredFps: this.measureRate(),
      lastFrameAt: feed.latest && feed.latest.takenAt / 1000,
      stalled: stall !== undefined,
      restartCount: recorder.restarts,
      encoder: CODEC,
    });
    void this.preview();
  }

  private tellLoss(): void {
    const { loss: message } = this.feed;
    if (!message || this.told.has(message)) return;
    this.told.add(message);
    this.connection.event("capture-error", { message });
  }

  /** The frames a second since the last report, without those that the encoder had no time for. */
  private measureRate(): number {
    const before = this.counted;
    this.counted = { frames: this.feed.framesTaken - this.recorder.framesDropped, at: performance.now() };
    return Math.round(((this.counted.frames - before.frames) * 10_000) / (this.counted.at - before.at)) / 10;
  }

  private describePhase(): string {
    if (this.recorder.phase === "in-trade") return "Recording the trade";
    if (this.recorder.phase === "post-roll") return "Keeping the moments after the exit";
    return `${this.settings.recordMode === "rolling" ? "Buffering" : "Watching"} the chart, waiting for a position`;
  }

  private async preview(): Promise<void> {
    const frame = await this.feed.frame(REPORT_INTERVAL_MS);
    if (!frame || !this.reports) return;
    this.connection.event("capture-preview", {
      sourceId: this.settings.sourceId,
      capturedAt: frame.takenAt / 1000,
      frameIndex: this.feed.framesTaken,
      ...toJpeg(frame.picture, PREVIEW_WIDTH),
    });
  }
}
