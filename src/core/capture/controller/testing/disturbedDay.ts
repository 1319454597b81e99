import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { extname, join } from "node:path";
import type { JsonObject, ManifestSegment } from "#contract/helperProtocol.ts";
import type { AppSettings } from "#model/settings.ts";
import { CLOSE_HOLD_SECONDS } from "../../trades/closeGuard.ts";
import { captureCacheFolder, manifestFolder } from "../captureFolders.ts";
import { type CaptureRig, SOURCE } from "./captureRig.ts";
import type { ScriptedCamera } from "./scriptedCamera.ts";
import type { SmallDisk } from "./smallDisk.ts";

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
const DISTURBANCES_OF_DISK = [
  ...DISTURBANCES,
  "disk full",
  "drive pulled",
  "drive pulled, and the session stopped",
  "camera lost",
] as const;
type Disturbance = (typeof DISTURBANCES_OF_DISK)[number];
const FRAGMENT_SECONDS = 2;
const RING_SECONDS = 30;

/** In epoch seconds. A trade that was cut off has no exit that anybody could have seen. */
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

interface Surroundings {
  disk: SmallDisk;
  camera: ScriptedCamera;
}

/**
 * Plays trades second by second through a rig whose helper keeps footage as a real one does, and disturbs them at any
 * moment from the entry to the end of the post-roll. Each fragment holds the epoch second at which it began.
 */
export class DisturbedDay {
  readonly trades: TrueTrade[] = [];
  private second = 0;
  private position = { position: 0, symbol: "", price: 0 };
  /** The trade whose exit is being confirmed. */
  private exiting?: TrueTrade;
  private reported = 0;
  private isRecording = false;
  private isRolling = false;
  private stalledUntil = 0;
  private processes = 0;
  private ring: ManifestSegment[] = [];
  private pins: Pin[] = [];
  private fragmentStart?: number;
  private clipFiles: string[] = [];
  /** The trades whose last manifests the disk has not taken yet. */
  private unwritten: Pin[] = [];
  /** Per trade the seconds that a manifest on disk has named. */
  readonly kept = new Map<string, Set<number>>();

  constructor(
    private readonly rig: CaptureRig,
    private readonly recordMode: AppSettings["recordMode"],
    private readonly random: () => number,
    private readonly surroundings?: Surroundings,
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
    this.exiting = undefined;
    this.trades.push(trade);
    this.position = { position: 1, symbol, price: 100 * (index + 1) };
    const length = this.between(8, 25);
    const exitsUnseen = this.random() < 0.2;
    const possible: readonly Disturbance[] = this.surroundings ? DISTURBANCES_OF_DISK : DISTURBANCES;
    const disturbances = new Map([0, 1].map(() => [this.between(4, length + 14), this.pick(possible)]));
    const lastsHours = this.surroundings !== undefined && this.random() < 0.2;
    // The next entry comes during the hold, or well after it.
    const end = length + this.pick([this.between(5, 10), 30]);
    for (let elapsed = 0; elapsed < end; elapsed++) {
      if (elapsed === 6) this.position.position = 2;
      if (elapsed === 7 && lastsHours) await this.pass(this.between(60, 180), 60);
      if (elapsed === length) {
        this.position.position = 0;
        if (exitsUnseen) await this.restartHelper();
        // The next scan is the first that can show the exit.
        trade.exit = this.now + 1;
        this.exiting = trade;
        if (exitsUnseen) await this.pass(4);
      }
      await this.pass(1);
      const disturbance = disturbances.get(elapsed);
      if (disturbance === "stop") trade.exit ??= this.now;
      if (disturbance && !(await this.goesOnAfter(disturbance))) return;
    }
    // A stall has to end first, so that the next entry is recorded.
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
      case "disk full":
        this.surroundings!.disk.fill();
        await this.pass(this.between(1, 6));
        this.surroundings!.disk.makeRoom();
        return true;
      case "camera lost":
        this.surroundings!.camera.lose();
        await this.pass(this.between(1, 4));
        this.surroundings!.camera.record();
        return true;
      case "drive pulled":
        this.surroundings!.disk.pull();
        await this.pass(this.between(1, 6));
        await this.rig.controller.footageSettled();
        this.surroundings!.disk.plugIn();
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

  private async cutOff(how: Disturbance): Promise<void> {
    const { rig, surroundings } = this;
    if (how === "drive pulled, and the session stopped") {
      surroundings!.disk.pull();
      await this.pass(this.between(1, 6));
      await rig.controller.stop();
      await rig.controller.footageSettled();
      surroundings!.disk.plugIn();
    }
    this.isRecording = false;
    if (how === "stop") await rig.controller.stop();
    else if (how === "stop while lost") {
      rig.helper.die();
      await this.pass(this.between(0, 14));
      await rig.controller.stop();
      rig.helper.comeBack();
    } else if (how === "application killed") {
      if (this.exiting) this.exiting.exit = undefined;
      // The application runs in this process, where it cannot be stopped in the middle of a write.
      await rig.controller.footageSettled();
      surroundings?.camera.lose("stopped");
      await rig.relaunch();
      await rig.controller.recoverOrphanedCaptures();
    }
    this.exiting = undefined;
    this.position.position = 0;
    await this.pass(5);
    await this.startSession();
  }

  private async startSession(): Promise<void> {
    const pinOf = (sessionId: unknown) => this.pins.find((pin) => pin.sessionId === sessionId);
    Object.assign(this.rig.helper.answers, {
      startCapture: ({ recordMode, clipFiles }: JsonObject) => {
        this.clipFiles = clipFiles as string[];
        this.isRolling = recordMode === "rolling";
        this.processes += 1;
        writeFileSync(this.initializationPath, `init ${this.processes}`);
        [this.ring, this.pins, this.unwritten, this.reported, this.stalledUntil] = [[], [], [], 0, 0];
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
        if (this.surroundings) this.ring = [];
        this.tidy();
        return {};
      },
      keepClipFiles: ({ clipFiles }: JsonObject) => {
        this.clipFiles = clipFiles as string[];
        return {};
      },
      releaseTrade: ({ sessionId }: JsonObject) => {
        // Also the manifests that could not be written whole on a full disk.
        for (const name of readdirSync(this.manifestFolder))
          if (name.startsWith(`${sessionId}-`) && !pinOf(sessionId)) rmSync(join(this.manifestFolder, name));
        this.tidy();
        return {};
      },
    });
    await this.rig.controller.start(SOURCE);
    await this.pass(this.between(1, 20));
  }

  private async pass(steps: number, secondsEach = 1): Promise<void> {
    for (let left = steps; left > 0; left--) {
      this.second += secondsEach;
      this.rig.at(this.second);
      if (!this.isRecording) continue;
      this.record();
      const { position, symbol, price } = this.position;
      const where = position !== 0 && { price, entryPriceTolerance: 1 };
      if (position !== this.reported) void this.rig.position(position, { symbol, ...where });
      this.reported = position;
      // The P&L tells the second at which it was read.
      await this.rig.scan({ detected: position !== 0, pnl: this.now, currency: "USD" }, position);
      if (this.exiting && this.now - this.exiting.exit! >= CLOSE_HOLD_SECONDS) this.exiting = undefined;
    }
  }

  private record(): void {
    const { fragmentStart: startedAt, now: endedAt } = this;
    if (startedAt === undefined) return;
    const isStalled = this.second <= this.stalledUntil;
    if (isStalled) this.fragmentStart = endedAt;
    if (isStalled || endedAt - startedAt < FRAGMENT_SECONDS) return;
    this.writeFragment(startedAt);
    this.unwritten = this.unwritten.filter((pin) => !this.writeManifest(pin));
    this.pins = this.pins.filter((pin) => !this.keepFor(pin));
    this.ring = this.ring.filter(
      (segment) => this.isPinned(segment) || segment.endedAt > endedAt - RING_SECONDS,
    );
    this.fragmentStart = this.isRolling || this.pins.length > 0 ? endedAt : undefined;
  }

  private writeFragment(startedAt: number): void {
    const { now: endedAt } = this;
    const path = join(this.cacheFolder, `${startedAt}.m4s`);
    try {
      writeFileSync(path, String(startedAt));
    } catch {
      // The disk is full or away.
      if (existsSync(path)) rmSync(path);
      return;
    }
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
  private keepFor(pin: Pin): boolean {
    const { sessionId, until = Infinity } = pin;
    const isWritten = this.writeManifest(pin);
    if (this.isRecording && this.now < until) return false;
    if (!isWritten) this.unwritten.push(pin);
    this.rig.helper.see("trade-completed", {
      sessionId,
      segments: this.segmentsOf(pin),
      effectivePreRollSeconds: 0,
    });
    return true;
  }

  /** False when the disk is full or away. */
  private writeManifest(pin: Pin): boolean {
    const { sessionId } = pin;
    const segments = this.segmentsOf(pin);
    const path = join(this.manifestFolder, `${sessionId}-${this.processes}.json`);
    try {
      mkdirSync(this.manifestFolder, { recursive: true });
      writeFileSync(`${path}.new`, JSON.stringify({ sessionId, segments, effectivePreRollSeconds: 0 }));
      renameSync(`${path}.new`, path);
    } catch {
      return false;
    }
    const seconds = this.kept.get(sessionId) ?? new Set();
    this.kept.set(sessionId, seconds);
    for (const { startedAt, endedAt } of segments)
      for (let second = startedAt; second < endedAt; second++) seconds.add(second);
    return true;
  }

  private segmentsOf({ from, until = Infinity }: Pin): ManifestSegment[] {
    return this.ring.filter(
      ({ path, startedAt, endedAt }) => endedAt > from && startedAt < until && existsSync(path),
    );
  }

  private isPinned({ startedAt, endedAt }: ManifestSegment): boolean {
    return [...this.pins, ...this.unwritten].some(
      ({ from, until = Infinity }) => endedAt > from && startedAt < until,
    );
  }

  /** Deletes what no manifest names. */
  private tidy(): void {
    if (!this.surroundings || !existsSync(this.manifestFolder)) return;
    const manifests = this.manifests().map((name) => readFileSync(join(this.manifestFolder, name), "utf8"));
    const named = [
      ...manifests.flatMap((text): ManifestSegment[] => JSON.parse(text).segments),
      ...this.ring,
    ];
    const needed = new Set([
      ...this.clipFiles,
      this.initializationPath,
      ...named.flatMap(({ path, initializationPath }) => [path, initializationPath]),
    ]);
    for (const name of readdirSync(this.cacheFolder)) {
      const path = join(this.cacheFolder, name);
      if (extname(name) && !needed.has(path)) rmSync(path);
    }
  }

  private manifests(): string[] {
    return readdirSync(this.manifestFolder).filter((name) => name.endsWith(".json"));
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

  private get manifestFolder(): string {
    return manifestFolder(this.rig.videosFolder);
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
