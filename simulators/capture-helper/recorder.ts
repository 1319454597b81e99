import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import type {
  CaptureManifest,
  EndTradePayload,
  ManifestSegment,
  MarkTradePayload,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";
import { Encoder, type Fragment } from "./encoder.ts";

/** Between two fragments; anything longer is a hole in the footage. */
const GAP_SECONDS = 0.25;
const MAX_DRAWN_RATE = 15;
/** Higher rates would only repeat the drawn frames and take time from everything else that runs here. */
const MAX_RECORDED_RATE = 30;
const ROUNDING_SECONDS = 0.01;

type Segment = Required<ManifestSegment>;

/** One run of the encoder: all its segments share the initialisation file. */
interface Recording {
  initializationPath: string;
  startedAt: number;
}

/** All times in epoch seconds. */
interface Trade {
  sessionId: string;
  occurredAt: number;
  keepFrom: number;
  preRollSeconds: number;
  exitOccurredAt?: number;
  retainThrough?: number;
  completed: boolean;
  segments: Segment[];
}

/**
 * Records frames into segments, keeps a ring of them and pins what a trade needs. In "on-trade" mode nothing is
 * written until a trade is marked.
 */
export class Recorder {
  readonly recordedRate: number;
  readonly drawnRate: number;
  readonly startedAt = Date.now();
  framesCaptured = 0;
  framesDropped = 0;
  lastFrameAt = this.startedAt / 1000;
  private encoder: Encoder | null = null;
  private encoderStartedAt = 0;
  private flushed: Promise<void> = Promise.resolve();
  private framesWritten = 0;
  private recordingNumber = 0;
  private segmentNumber = 0;
  private open: Segment | null = null;
  private ring: Segment[] = [];
  private readonly trades = new Map<string, Trade>();
  private readonly manifests: string;

  constructor(
    private readonly settings: StartCapturePayload,
    private readonly size: { width: number; height: number },
    private readonly onCompleted: (manifest: CaptureManifest) => void,
  ) {
    this.recordedRate = Math.min(settings.fps, MAX_RECORDED_RATE);
    this.drawnRate = Math.min(settings.fps, MAX_DRAWN_RATE);
    this.manifests = join(settings.outputDirectory, "manifests");
    mkdirSync(this.manifests, { recursive: true });
    this.reclaimOrphans();
    if (settings.recordMode === "rolling") this.startEncoder();
  }

  get activeTrade(): string | undefined {
    return this.newestTrade()?.sessionId;
  }

  get phase(): "buffering" | "in-trade" | "post-roll" {
    const trade = this.newestTrade();
    if (!trade) return "buffering";
    return trade.retainThrough === undefined ? "in-trade" : "post-roll";
  }

  get segmentCount(): number {
    return this.ring.length;
  }

  get retainedSeconds(): number {
    const held = this.ring.reduce((sum, segment) => sum + segment.durationSeconds, 0);
    return held + (this.open?.durationSeconds ?? 0);
  }

  /** Writes the frame as often as its time asks for, so that the recording keeps the wall clock's pace. */
  capture(frame: Buffer, now: number): void {
    this.framesCaptured += this.recordedRate / this.drawnRate;
    this.lastFrameAt = now / 1000;
    if (!this.encoder) return;
    const due = Math.floor((now / 1000 - this.encoderStartedAt) * this.drawnRate) + 1;
    for (; this.framesWritten < due; this.framesWritten++)
      if (!this.encoder.write(frame)) {
        this.framesDropped += 1;
        return;
      }
  }

  mark({ sessionId, occurredAt, preRollSeconds }: MarkTradePayload): void {
    const entry = occurredAt / 1000;
    const trade: Trade = {
      sessionId,
      occurredAt: entry,
      keepFrom: entry - preRollSeconds,
      preRollSeconds,
      completed: false,
      segments: this.ring.filter((segment) => segment.endedAt > entry - preRollSeconds),
    };
    this.trades.set(sessionId, trade);
    if (!this.encoder) this.startEncoder();
    this.writeManifest(trade);
  }

  end({ sessionId, occurredAt, postRollSeconds }: EndTradePayload): void {
    const trade = this.trades.get(sessionId);
    if (!trade || trade.completed) throw new Error(`No trade ${sessionId} is being kept.`);
    trade.exitOccurredAt = occurredAt / 1000;
    trade.retainThrough = occurredAt / 1000 + postRollSeconds;
    if (!this.encoder) this.complete(trade);
  }

  release(sessionId: string): void {
    if (!this.trades.get(sessionId)?.completed) return;
    this.trades.delete(sessionId);
    rmSync(this.manifestPath(sessionId), { force: true });
    this.trimRing();
  }

  /** Keeps what has been recorded, and finishes every trade with it. */
  async stop(): Promise<void> {
    await this.stopEncoder();
    for (const trade of this.trades.values()) if (!trade.completed) this.complete(trade);
  }

  async interrupt(seconds: number): Promise<void> {
    if (!this.encoder) return;
    await this.stopEncoder();
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    this.startEncoder();
  }

  cutNewestSegmentShort(): void {
    const newest = this.ring.at(-1);
    if (newest) truncateSync(newest.path, newest.byteCount - 1);
  }

  private newestTrade(): Trade | undefined {
    return [...this.trades.values()].findLast((trade) => !trade.completed);
  }

  private startEncoder(): void {
    const name = `capture-${this.startedAt}-init-${++this.recordingNumber}.mp4`;
    const recording = {
      initializationPath: join(this.settings.outputDirectory, name),
      startedAt: Date.now() / 1000,
    };
    this.encoderStartedAt = recording.startedAt;
    this.framesWritten = 0;
    this.encoder = new Encoder({
      ...this.size,
      ffmpegPath: this.settings.ffmpegPath ?? "ffmpeg",
      inputRate: this.drawnRate,
      outputRate: this.recordedRate,
      onInitialization: (data) => writeFileSync(recording.initializationPath, data),
      onFragment: (fragment) => this.append(fragment, recording),
    });
  }

  /** Resolves when everything recorded so far, by this encoder or an earlier one, lies in its segments. */
  private stopEncoder(): Promise<void> {
    const { encoder } = this;
    this.encoder = null;
    this.flushed = Promise.all([this.flushed, encoder?.end()]).then(() => this.closeSegment());
    return this.flushed;
  }

  private append({ data, start, duration }: Fragment, recording: Recording): void {
    if (this.open && this.open.initializationPath !== recording.initializationPath) this.closeSegment();
    this.open ??= {
      path: join(
        this.settings.outputDirectory,
        `capture-${this.startedAt}-${String(++this.segmentNumber).padStart(5, "0")}.m4s`,
      ),
      initializationPath: recording.initializationPath,
      startedAt: recording.startedAt + start,
      endedAt: 0,
      durationSeconds: 0,
      byteCount: 0,
    };
    appendFileSync(this.open.path, data);
    this.open.byteCount += data.length;
    this.open.durationSeconds += duration;
    this.open.endedAt = recording.startedAt + start + duration;
    const { endedAt, durationSeconds } = this.open;
    const tradeEnds = [...this.trades.values()].some((trade) => !trade.completed && isKept(trade, endedAt));
    if (tradeEnds || durationSeconds >= this.settings.segmentSeconds - ROUNDING_SECONDS) this.closeSegment();
  }

  private closeSegment(): void {
    const segment = this.open;
    if (!segment) return;
    this.open = null;
    this.ring.push(segment);
    for (const trade of this.trades.values()) {
      if (trade.completed || segment.endedAt <= trade.keepFrom) continue;
      trade.segments.push(segment);
      if (isKept(trade, segment.endedAt)) this.complete(trade);
      else this.writeManifest(trade);
    }
    this.trimRing();
  }

  private complete(trade: Trade): void {
    trade.completed = true;
    trade.exitOccurredAt ??= Date.now() / 1000;
    // The exit is told late, when its footage and more has long been recorded.
    const { retainThrough = Number.POSITIVE_INFINITY } = trade;
    trade.segments = trade.segments.filter(({ startedAt }) => startedAt < retainThrough);
    this.onCompleted(this.writeManifest(trade));
    if (this.settings.recordMode === "on-trade" && this.phase === "buffering") void this.stopEncoder();
  }

  private manifestPath(sessionId: string): string {
    return join(this.manifests, `${sessionId.replace(/[^\w.-]/g, "_")}-${this.startedAt}.json`);
  }

  private writeManifest(trade: Trade): CaptureManifest {
    const { sessionId, segments, occurredAt, exitOccurredAt, retainThrough } = trade;
    const manifestPath = this.manifestPath(sessionId);
    const first = segments[0];
    const manifest = {
      sessionId,
      segments,
      hasGaps: segments.some((segment, index) => {
        const previous = segments[index - 1];
        return previous !== undefined && segment.startedAt - previous.endedAt > GAP_SECONDS;
      }),
      effectivePreRollSeconds:
        first && trade.preRollSeconds > 0 ? Math.max(0, occurredAt - first.startedAt) : 0,
      manifestPath,
      occurredAt,
      exitOccurredAt,
      retainThrough,
    };
    writeFileSync(`${manifestPath}.new`, JSON.stringify(manifest));
    renameSync(`${manifestPath}.new`, manifestPath);
    return manifest;
  }

  /** Drops what is older than the buffer and belongs to no trade. */
  private trimRing(): void {
    const oldest = Date.now() / 1000 - this.settings.bufferSeconds;
    const pinned = new Set([...this.trades.values()].flatMap((trade) => trade.segments));
    this.ring = this.ring.filter((segment) => {
      if (segment.endedAt >= oldest || pinned.has(segment)) return true;
      rmSync(segment.path, { force: true });
      return false;
    });
  }

  /** Footage of earlier processes stays only while a trade's manifest names it. */
  private reclaimOrphans(): void {
    const kept = readdirSync(this.manifests)
      .map((name) => readFileSync(join(this.manifests, name), "utf8"))
      .join("");
    for (const name of readdirSync(this.settings.outputDirectory))
      if (name.startsWith("capture-") && !kept.includes(name))
        rmSync(join(this.settings.outputDirectory, name), { force: true });
  }
}

const isKept = (trade: Trade, until: number): boolean =>
  trade.retainThrough !== undefined && until >= trade.retainThrough;
