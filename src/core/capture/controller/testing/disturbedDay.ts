import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { JsonObject, ManifestSegment } from "#contract/helperProtocol.ts";
import type { AppSettings } from "#model/settings.ts";
import { captureCacheFolder, manifestFolder } from "../captureFolders.ts";
import { type CaptureRig, SOURCE } from "./captureRig.ts";

const DISTURBANCES = [
  "none",
  "stall",
  "settings",
  "helper lost",
  "helper restarted",
  "stop",
  "stop while lost",
  "application killed",
] as const;
type Disturbance = (typeof DISTURBANCES)[number];
const FRAGMENT_SECONDS = 2;

/** What really happened, in epoch seconds. A trade that was cut off has no exit that anybody could have seen. */
export interface TrueTrade {
  symbol: string;
  entry: number;
  exit?: number;
}

interface Pin {
  sessionId: string;
  from: number;
  until?: number;
}

/**
 * Plays trades second by second through a rig whose helper keeps footage as a real one does, and disturbs them at any
 * moment from the entry to the end of the post-roll. Each fragment holds the epoch second at which it began.
 */
export class DisturbedDay {
  readonly trades: TrueTrade[] = [];
  private second = 0;
  private position = { position: 0, symbol: "", price: 0 };
  private reported = 0;
  private isRecording = false;
  private isRolling = false;
  private stalledUntil = 0;
  private processes = 0;
  private ring: ManifestSegment[] = [];
  private pins: Pin[] = [];
  private fragmentStart?: number;

  constructor(
    private readonly rig: CaptureRig,
    private readonly recordMode: AppSettings["recordMode"],
    private readonly random: () => number,
  ) {}

  async play(count: number): Promise<void> {
    const { rig } = this;
    rig.controller.setSettings(await rig.store.updateSettings({ recordMode: this.recordMode }));
    await this.startSession();
    for (let index = 0; index < count; index++) await this.playTrade(index);
    await this.pass(30);
    await rig.controller.stop();
    await rig.controller.footageSettled();
  }

  private async playTrade(index: number): Promise<void> {
    const symbol = `T${index}`;
    const trade: TrueTrade = { symbol, entry: this.now + 1 };
    this.trades.push(trade);
    this.position = { position: 1, symbol, price: 100 * (index + 1) };
    const length = this.between(8, 25);
    const exitsUnseen = this.random() < 0.2;
    const disturbances = new Map([0, 1].map(() => [this.between(4, length + 14), this.pick(DISTURBANCES)]));
    // The next entry comes during the hold, or well after it.
    const end = length + this.pick([this.between(5, 10), 30]);
    for (let elapsed = 0; elapsed < end; elapsed++) {
      if (elapsed === 6) this.position.position = 2;
      if (elapsed === length) {
        this.position.position = 0;
        if (exitsUnseen) await this.restartHelper();
        // As soon as anybody can see it.
        trade.exit = this.now + 1;
        if (exitsUnseen) await this.pass(4);
      }
      await this.pass(1);
      const disturbance = disturbances.get(elapsed);
      if (disturbance === "stop") trade.exit ??= this.now;
      if (disturbance && !(await this.goesOnAfter(disturbance))) return;
    }
    // The next entry is recorded.
    await this.pass(Math.max(0, this.stalledUntil - this.second));
  }

  private async goesOnAfter(disturbance: Disturbance): Promise<boolean> {
    switch (disturbance) {
      case "none":
        return true;
      case "stall":
        this.stalledUntil = this.second + this.between(1, 3);
        return true;
      case "settings":
        await this.changeSettings();
        return true;
      case "helper lost":
        await this.restartHelper();
        return true;
      case "helper restarted":
        this.finishPins();
        await this.restartHelper("unavailable");
        return true;
      default:
        await this.cutOff(disturbance);
        return false;
    }
  }

  private async changeSettings(): Promise<void> {
    const { store, controller } = this.rig;
    const patch = {
      preRollSeconds: this.between(0, 15),
      postRollSeconds: this.between(2, 10),
      recordMode: this.pick(["rolling", "on-trade"] as const),
    };
    controller.setSettings(await store.updateSettings(patch));
  }

  private async restartHelper(health: "error" | "unavailable" = "error"): Promise<void> {
    const { rig } = this;
    this.isRecording = false;
    rig.helper.die(health);
    await this.pass(this.between(0, 7));
    const reopened = new Promise((done) =>
      rig.controller.on("session", (now) => now === "recording" && done(now)),
    );
    rig.helper.comeBack();
    await reopened;
    rig.controller.removeAllListeners("session");
  }

  private async cutOff(how: "stop" | "stop while lost" | "application killed"): Promise<void> {
    const { rig } = this;
    this.isRecording = false;
    if (how === "stop") await rig.controller.stop();
    else if (how === "stop while lost") {
      rig.helper.die();
      await this.pass(this.between(0, 14));
      await rig.controller.stop();
      rig.helper.comeBack();
    } else {
      // An application in this process cannot be made to stop writing.
      await rig.controller.footageSettled();
      await rig.relaunch();
      await rig.controller.recoverOrphanedCaptures();
    }
    this.position.position = 0;
    await this.pass(5);
    await this.startSession();
  }

  private async startSession(): Promise<void> {
    const pinOf = (sessionId: unknown) => this.pins.find((pin) => pin.sessionId === sessionId);
    Object.assign(this.rig.helper.answers, {
      startCapture: ({ recordMode }: JsonObject) => {
        this.isRolling = recordMode === "rolling";
        this.processes += 1;
        writeFileSync(this.initializationPath, `init ${this.processes}`);
        [this.ring, this.pins, this.reported, this.stalledUntil] = [[], [], 0, 0];
        this.isRecording = true;
        this.fragmentStart = this.isRolling ? this.now : undefined;
      },
      markTrade: ({ sessionId, occurredAt, preRollSeconds }: JsonObject) => {
        this.pins.push({
          sessionId: String(sessionId),
          from: Number(occurredAt) / 1000 - Number(preRollSeconds),
        });
        this.fragmentStart ??= this.now;
      },
      endTrade: ({ sessionId, occurredAt, postRollSeconds }: JsonObject) => {
        const pin = pinOf(sessionId);
        if (!pin) throw new Error(`No trade ${sessionId} is being kept.`);
        pin.until = Number(occurredAt) / 1000 + Number(postRollSeconds);
      },
      stopCapture: () => {
        this.finishPins();
        return {};
      },
    });
    await this.rig.controller.start(SOURCE);
    await this.pass(this.between(1, 20));
  }

  private async pass(seconds: number): Promise<void> {
    for (let left = seconds; left > 0; left--) {
      this.rig.at(++this.second);
      if (!this.isRecording) continue;
      this.record();
      const { position, symbol, price } = this.position;
      const where = position !== 0 && { price, entryPriceTolerance: 1 };
      if (position !== this.reported) void this.rig.position(position, { symbol, ...where });
      this.reported = position;
      // The P&L tells the second at which it was read.
      await this.rig.scan({ detected: position !== 0, pnl: this.now, currency: "USD" }, position);
    }
  }

  private record(): void {
    const { fragmentStart: startedAt, now: endedAt } = this;
    if (startedAt === undefined) return;
    const isStalled = this.second <= this.stalledUntil;
    if (isStalled) this.fragmentStart = endedAt;
    if (isStalled || endedAt - startedAt < FRAGMENT_SECONDS) return;
    this.writeFragment(startedAt);
    this.pins = this.pins.filter((pin) => !this.keepFor(pin));
    this.fragmentStart = this.isRolling || this.pins.length > 0 ? endedAt : undefined;
  }

  private writeFragment(startedAt: number): void {
    const { now: endedAt } = this;
    const path = join(this.cacheFolder, `${startedAt}.m4s`);
    writeFileSync(path, String(startedAt));
    const byteCount = String(startedAt).length;
    this.ring.push({
      path,
      initializationPath: this.initializationPath,
      startedAt,
      endedAt,
      durationSeconds: endedAt - startedAt,
      byteCount,
    });
  }

  /** Writes the trade's manifest; true when that completes it. */
  private keepFor({ sessionId, from, until = Infinity }: Pin): boolean {
    const segments = this.ring.filter(({ startedAt, endedAt }) => endedAt > from && startedAt < until);
    const manifest = { sessionId, segments, effectivePreRollSeconds: 0 };
    const folder = manifestFolder(this.rig.videosFolder);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, `${sessionId}-${this.processes}.json`), JSON.stringify(manifest));
    if (this.isRecording && this.now < until) return false;
    this.rig.helper.see("trade-completed", manifest);
    return true;
  }

  /** A helper that is told to end keeps what it has. */
  private finishPins(): void {
    this.isRecording = false;
    const { fragmentStart } = this;
    if (fragmentStart !== undefined && fragmentStart < this.now) this.writeFragment(fragmentStart);
    this.fragmentStart = undefined;
    for (const pin of this.pins) this.keepFor(pin);
    this.pins = [];
  }

  private get cacheFolder(): string {
    return captureCacheFolder(this.rig.videosFolder);
  }

  private get initializationPath(): string {
    return join(this.cacheFolder, `init-${this.processes}.mp4`);
  }

  private get now(): number {
    return this.rig.now / 1000;
  }

  private between(least: number, most: number): number {
    return least + Math.floor(this.random() * (most - least + 1));
  }

  private pick<T>(values: readonly T[]): T {
    return values[this.between(0, values.length - 1)]!;
  }
}
