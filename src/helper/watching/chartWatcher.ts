import type { ChartObservation, ChartWatcherStatus } from "#contract/capture.ts";
import type { Connection } from "../connection.ts";
import type { FedFrame } from "../feed.ts";
import type { Detector, Watcher } from "../helper.ts";
import { symbolInTitle } from "../reader/axis/symbol.ts";
import type { Scan } from "../reader/readChart.ts";
import type { Recorder } from "../recording/recorder.ts";
import type { Session } from "../session.ts";
import { type Look, looksBetween, RecentFrames } from "./changeSearch.ts";
import { CONFIRMATIONS } from "./confirmation.ts";
import { ReaderThread } from "./readerThread.ts";
import { SeveralCharts, type WatchedChart } from "./severalCharts.ts";

/** In "on-trade" mode nothing is recorded until an entry is believed, so the scan that confirms it comes soon. */
const SECOND_LOOK_MS = 300;
const FRESH_MS = 150;
/** A window may draw its next chart this much sooner or later than its title names it. */
const APART_MS = 500;
/** Between looks that lie further apart nobody has seen what the position was worth. */
const MISSED_MS = 3000;
/**
 * A title that has gone from one to another of the same few instruments for so long, and never kept one for `STEADY_MS`,
 * does not tell the chart. A trader who looks through a list comes to new ones.
 */
const [RESTLESS_MS, STEADY_MS] = [20_000, 3000];

export const chartDetector = (connection: Connection): Detector => ({
  description: {
    detectorVersion: "1",
    requirements: [
      "The position's row on its entry line, with the signed size and the live P&L with its unit",
      "The price axis, with at least three labels",
      "The symbol at the start of the window's title, or of the chart's legend",
    ],
    limitations: [
      "The row needs text of 11 px or more in Latin letters. Text without a box is not read where something lies over it, or where a line or a candle of its own colour runs through it.",
      "A row may not be read while the crosshair runs through its numbers.",
      "A size without a sign, and without the word Short or Sell, is read as a long position.",
      "Take-profit and stop-loss are read where their rows show an amount; a price alone is not enough.",
      "Where a position's row is drawn just like its levels, it is recognised once its P&L has moved.",
      "An exit is seen only while the entry price is among the visible prices and nothing covers the chart. Leave the chart open for two seconds after it.",
      "One position is followed at a time: the last one that was seen to open, to change or to close.",
    ],
  },
  watch: (session, sourceId, interval) =>
    new ChartWatcher(session, sourceId, interval, connection, new ReaderThread()),
});

/** Looks at a session's chart at its interval, and reports what it has seen. */
export class ChartWatcher implements Watcher {
  private readonly charts = new SeveralCharts();
  private readonly recent: RecentFrames;
  private earlier: Pick<Scan, "sightings" | "brackets"> = { sightings: [] };
  /** The last look that was clear. */
  private before: Look | undefined;
  private lookedAt: number | undefined;
  private timer: NodeJS.Timeout | undefined;
  /** The window's last title that named an instrument. */
  private title: string | undefined;
  /** When the newest picture was taken that the title has outlasted. */
  private namedUntil = 0;
  private renamedAt = Number.NEGATIVE_INFINITY;
  /** The instruments that the title has named since it last stood still, and when the latest of them was new. */
  private readonly named = new Set<string | undefined>();
  private restlessSince = Number.NEGATIVE_INFINITY;
  private isStopped = false;
  private failure: string | undefined;
  private readonly counts = {
    scansCompleted: 0,
    positiveScans: 0,
    ocrErrors: 0,
    consecutivePresent: 0,
    consecutiveAbsent: 0,
  };
  private last: Pick<
    ChartWatcherStatus,
    "lastScanAt" | "lastMatchAt" | "lastScanDurationMilliseconds" | "lastObservation"
  > = {};

  constructor(
    private readonly session: Pick<Session, "feed" | "source"> & {
      recorder: Pick<Recorder, "flatSince" | "mayOpenWith">;
    },
    private readonly sourceId: string,
    private readonly interval: number,
    private readonly connection: Pick<Connection, "event">,
    private readonly thread: Pick<ReaderThread, "scan" | "stop">,
  ) {
    this.recent = new RecentFrames(() => {
      const { latest } = session.feed;
      // Some systems list all windows to tell a title, so it is asked for once with each picture.
      if (latest && latest.takenAt > this.namedUntil && !this.isRenamed) this.namedUntil = latest.takenAt;
      return latest;
    });
    void this.look();
  }

  status(): ChartWatcherStatus {
    const { held } = this.charts.followed;
    const phase = this.counts.scansCompleted === 0 ? "starting" : held ? "trade-open" : "watching";
    return {
      phase: this.failure ? "error" : phase,
      message: this.failure ?? (held ? "Following the open position" : "Watching the chart for a position"),
      supported: true,
      sourceEligible: true,
      sourceId: this.sourceId,
      sourceAppName: this.session.source.appName,
      scanIntervalMilliseconds: this.interval,
      openConfirmations: CONFIRMATIONS.open,
      changeConfirmations: CONFIRMATIONS.change,
      closeConfirmations: CONFIRMATIONS.close,
      positionOpen: held !== undefined,
      currentPosition: held?.size ?? 0,
      ...this.counts,
      ...this.last,
    };
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
    this.recent.stop();
    this.thread.stop();
  }

  private async look(): Promise<void> {
    const began = performance.now();
    // Asked before the picture, which shows the moment of its request.
    const title = await this.readTitle();
    if (this.isStopped) return;
    if (!this.isNamedRight) {
      this.timer = setTimeout(() => void this.look(), SECOND_LOOK_MS);
      return;
    }
    const frame = await this.session.feed.frame(FRESH_MS);
    if (this.isStopped) return;
    if (frame) await this.scan(frame, title);
    else this.tellNothingSeen();
    await this.readTitle();
    if (this.isStopped) return;
    const spent = performance.now() - began;
    const pause = this.charts.sought.confirmation.isInDoubt ? SECOND_LOOK_MS : this.interval;
    this.timer = setTimeout(() => void this.look(), pause - spent);
  }

  /**
   * Another chart is looked at only once it is surely the one that the title names. Where the title never stands still, the
   * chart's own legend tells which one it is.
   */
  private async readTitle(): Promise<string | undefined> {
    if (!this.sourceId.startsWith("window:")) return undefined;
    await this.readToEnd();
    const title = this.session.source.name();
    const isRenamed = this.isOfAnother(title);
    const symbol = symbolInTitle(title);
    if (symbol) this.title = title;
    if (isRenamed) {
      const now = performance.now();
      if (now - this.renamedAt > STEADY_MS) this.named.clear();
      if (!this.named.has(symbol)) this.restlessSince = now;
      this.named.add(symbol);
      this.renamedAt = now;
      if (!this.isRestless) this.lookAway();
    }
    return this.isRestless ? undefined : title;
  }

  /** Whether the title names another instrument than when it was last read. */
  private isOfAnother(title: string): boolean {
    const [symbol, before] = [symbolInTitle(title), this.title && symbolInTitle(this.title)];
    return before !== undefined && symbol !== undefined && symbol !== before;
  }

  private get isRenamed(): boolean {
    return this.title !== undefined && this.isOfAnother(this.session.source.name());
  }

  private get isRestless(): boolean {
    const { renamedAt, restlessSince } = this;
    return renamedAt - restlessSince > RESTLESS_MS && performance.now() - renamedAt < STEADY_MS;
  }

  private get isNamedRight(): boolean {
    return this.isRestless || performance.now() - this.renamedAt > APART_MS + FRESH_MS;
  }

  /** Looks once more at a chart from which the window has turned away: its position may have been closed right before. */
  private async readToEnd(): Promise<void> {
    if (this.isStopped || !this.charts.sought.held || this.isRestless || !this.isRenamed) return;
    const last = this.recent.before(this.namedUntil - APART_MS).at(-1);
    if (last && last.takenAt > this.lookedAt!) await this.scan(last, this.title);
  }

  private scan(frame: FedFrame, title: string | undefined): Promise<void> {
    return this.read(frame, title).catch((error: Error) => this.fail(error));
  }

  /** Also looks at the pictures since the last scan: on a busy computer a trade may come and go between two scans. */
  private async read(frame: FedFrame, title: string | undefined): Promise<void> {
    const began = performance.now();
    const { sought } = this.charts;
    const { held } = sought;
    const { sightings: earlier, brackets } = this.earlier;
    const look = async (frame: FedFrame): Promise<Look> => {
      const { picture } = frame;
      const read = await this.thread.scan({ picture, title, held: held?.anchor, earlier, brackets });
      const scan = sought.uncover(read);
      return { frame, scan, isClear: this.isClear(scan) };
    };
    const latest = await look(frame);
    const duration = performance.now() - began;
    const { before = latest } = this;
    const between = await looksBetween([before, latest], this.recent.before(frame.takenAt), duration, look);
    if (this.isStopped) return;
    this.failure = undefined;
    this.earlier = latest.scan;
    // The last pictures may have shown the next chart already.
    const sureUntil = title !== undefined && this.isRenamed ? this.namedUntil - APART_MS : frame.takenAt;
    for (const each of [...between, latest])
      if (each.frame.takenAt <= sureUntil) this.take(each, duration, sought);
  }

  private isClear({ anchor, isGone, elsewhere }: Scan): boolean {
    return anchor !== undefined || isGone || elsewhere !== undefined || !this.charts.sought.held;
  }

  private take(look: Look, duration: number, sought: WatchedChart): void {
    const { frame, scan } = look;
    const { takenAt, inSightSince } = frame;
    const { recorder } = this.session;
    const { lookedAt = takenAt } = this;
    // A busy computer may read a chart seldom that was in sight all the time.
    if (lookedAt < inSightSince) this.lookAway();
    if (takenAt - lookedAt > MISSED_MS) this.tellNothingSeen();
    this.lookedAt = Math.max(lookedAt, takenAt);
    const { observation, readings } = this.charts.judge(scan, takenAt, sought);
    // Asked again, as the position may be believed only since this scan was made: then the scan did not look for it.
    if (this.isClear(scan)) {
      this.before = look;
      this.recent.keepFrom(takenAt);
    }
    const { confirmation } = this.charts.followed;
    recorder.flatSince = confirmation.isFlat ? (recorder.flatSince ?? takenAt) : undefined;
    if (confirmation.isNews(takenAt)) recorder.mayOpenWith([frame, ...this.recent.after(takenAt)]);
    this.count({ ...observation, observedAt: takenAt, symbol: scan.symbol }, duration);
    for (const reading of readings) this.connection.event("position", reading);
    this.connection.event("chart-watcher-status", this.status());
  }

  private lookAway(): void {
    this.before = undefined;
    for (const reading of this.charts.lookAway()) this.connection.event("position", reading);
  }

  /** The window was minimised or closed, or nobody has looked at it, since the last look. */
  private tellNothingSeen(): void {
    this.last.lastObservation = { detected: false, priceAxisReadable: false, observedAt: this.lookedAt };
    this.connection.event("chart-watcher-status", this.status());
  }

  private count(observation: ChartObservation, duration: number): void {
    const { counts } = this;
    const { detected, observedAt } = observation;
    counts.scansCompleted += 1;
    counts.positiveScans += detected ? 1 : 0;
    counts.consecutivePresent = detected ? counts.consecutivePresent + 1 : 0;
    counts.consecutiveAbsent = detected ? 0 : counts.consecutiveAbsent + 1;
    this.last = {
      lastScanAt: observedAt,
      lastMatchAt: detected ? observedAt : this.last.lastMatchAt,
      lastScanDurationMilliseconds: Math.round(duration),
      lastObservation: observation,
    };
  }

  private fail(error: Error): void {
    const message = `The chart could not be read: ${error.message}`;
    if (!this.failure && !this.isStopped) this.connection.event("chart-watcher-error", { message });
    this.failure = message;
    this.counts.ocrErrors += 1;
    this.last.lastObservation = undefined;
    if (!this.isStopped) this.connection.event("chart-watcher-status", this.status());
  }
}
