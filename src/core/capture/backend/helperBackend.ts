import { randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import type { Writable } from "node:stream";
import type { CaptureBackendDescriptor, HelperIdentity, NativeEngineStatus } from "#contract/capture.ts";
import type { HelperCommand, JsonObject, NativeEvent } from "#contract/helperProtocol.ts";
import { describeError } from "#core/common/index.ts";
import { describeMissingBackend } from "./descriptors.ts";
import { JsonLineFramer } from "./framer.ts";
import { PendingRequests } from "./pendingRequests.ts";
import { SilenceWatch } from "./silenceWatch.ts";
import { type CaptureBackend, REQUEST_TIMEOUT_MS } from "./types.ts";

const RESTART_BACKOFF_MS = [500, 1000, 2000, 5000, 10_000];
const MAX_LOG_LINES = 200;
const SHOWN_LOG_LINES = 40;
const TOKEN_BYTES = 24;

type StoredStatus = Omit<NativeEngineStatus, "backend" | "restartCount" | "recentLog" | "identity">;

/** The wait for a started helper to say who it is. */
interface Handshake {
  token: string;
  timer: NodeJS.Timeout;
  succeed(): void;
  fail(error: Error): void;
}

interface HelperTexts {
  wrongPlatform: string;
  missing: string;
  noHandshake: string;
  notRunning: string;
  /** The error of requests that were under way when the helper was stopped. */
  stopping: string;
  stopped: string;
  disposed: string;
}

/**
 * One capture helper's life: launched, greeted, lost, restarted and stopped. How the helper is reached, and what
 * counts as a message from it, is told by the class for each operating system.
 */
export abstract class HelperBackend extends EventEmitter implements CaptureBackend {
  protected readonly framer = new JsonLineFramer();
  protected readonly pending = new PendingRequests();
  protected identity: HelperIdentity | undefined;
  protected handshake: Handshake | null = null;
  protected stopping = false;
  private stored: StoredStatus = { health: "starting" };
  private startInFlight: Promise<NativeEngineStatus> | null = null;
  private stopInFlight: Promise<void> | null = null;
  private disposed = false;
  private restartCount = 0;
  private restartTimer: NodeJS.Timeout | undefined;
  private log: string[] = [];
  private readonly silence = new SilenceWatch(() => {
    if (this.stopping) return;
    this.killHelper();
    this.lose("The capture helper stopped responding.");
  });
  /** However the application ends, a helper that records the screen must not live on. */
  private readonly killAtExit = () => this.killHelper();

  constructor(
    readonly descriptor: CaptureBackendDescriptor,
    private readonly texts: HelperTexts,
    private readonly handshakeTimeoutMs: number,
  ) {
    super();
  }

  protected abstract findHelper(): string | undefined;
  /** Starts the helper; what it then sends goes through `feed`. */
  protected abstract launch(helper: string, token: string): Promise<void>;
  /** Where the helper reads its requests, while it runs. */
  protected abstract readonly input: Writable | null | undefined;
  protected abstract receive(line: string): void;
  /** Asks the helper to end, and sees to it that it does. */
  protected abstract endHelper(): Promise<void>;
  /** Ends the process at once, whatever it does. */
  protected abstract killHelper(): void;
  /** Lets go of the helper's streams; nothing it still sends is heard. */
  protected abstract disconnect(): void;
  /** Takes what the helper last wrote about itself into the log. */
  protected abstract collectLog(): void;
  protected lossMessage(reason: string): string {
    return reason;
  }

  getStatus(): NativeEngineStatus {
    return {
      ...this.stored,
      backend: this.descriptor,
      restartCount: this.restartCount,
      recentLog: this.log.slice(-SHOWN_LOG_LINES),
      ...(this.identity ? { identity: { ...this.identity } } : {}),
    };
  }

  getIdentity(): HelperIdentity | undefined {
    return this.identity && { ...this.identity };
  }

  async start(): Promise<NativeEngineStatus> {
    await this.stopInFlight;
    if (this.disposed) throw new Error(this.texts.disposed);
    if (!this.descriptor.supportsCapture) {
      const unavailable = describeMissingBackend(this.descriptor.platform);
      return this.setStatus({ health: "unavailable", message: this.texts.wrongPlatform, unavailable });
    }
    if (this.stored.health === "ready") return this.getStatus();
    if (!this.startInFlight) {
      this.cancelRestart();
      this.stopping = false;
      this.startInFlight = this.startHelper().finally(() => {
        this.startInFlight = null;
      });
    }
    return this.startInFlight;
  }

  async restart(): Promise<NativeEngineStatus> {
    await this.stop();
    this.restartCount += 1;
    return this.startAnew();
  }

  stop(): Promise<void> {
    this.stopInFlight ??= this.stopHelper().finally(() => {
      this.stopInFlight = null;
    });
    return this.stopInFlight;
  }

  async dispose(): Promise<void> {
    this.disposed = true;
    await this.stop();
    this.removeAllListeners();
  }

  async request(
    command: HelperCommand,
    payload: object = {},
    timeoutMs = REQUEST_TIMEOUT_MS,
  ): Promise<JsonObject> {
    if (this.stopping || this.stored.health !== "ready" || !this.input?.writable)
      throw new Error(this.stored.message ?? this.texts.notRunning);
    const answer = await this.perform(command, payload, timeoutMs).finally(
      () => command === "stopCapture" && this.silence.end(),
    );
    if (command === "startCapture" && this.stored.health === "ready") this.silence.begin();
    return answer;
  }

  async requestScreenPermission() {
    return { screen: false, requiresRestart: false };
  }

  /** Starts the helper and emits "restarted", so that the session knows it has a new one. */
  protected async startAnew(): Promise<NativeEngineStatus> {
    const status = await this.start();
    if (!this.stopping && status.health === "ready") this.emit("restarted", status);
    return status;
  }

  protected perform(command: HelperCommand, payload: object, timeoutMs: number): Promise<JsonObject> {
    return this.pending.send(command, payload, timeoutMs, this.input!);
  }

  protected get helperPath(): string | undefined {
    return this.stored.binaryPath;
  }

  protected get recentLog(): readonly string[] {
    return this.log;
  }

  protected addLog(...lines: string[]): void {
    this.log = [...this.log, ...lines].slice(-MAX_LOG_LINES);
  }

  /** Hands on every line that the chunk finished, until the helper that sent it is let go. */
  protected feed(chunk: string, isCurrent: () => boolean): void {
    let lines: string[];
    try {
      lines = this.framer.push(chunk);
    } catch (error) {
      this.lose(describeError(error));
      return;
    }
    for (const line of lines) if (isCurrent()) this.receive(line);
  }

  protected publish(event: NativeEvent): void {
    this.silence.heard();
    this.emit("event", event);
  }

  protected acceptHelper(identity: HelperIdentity, protocolVersion: number): void {
    if (this.stopping) return;
    const { handshake } = this;
    this.handshake = null;
    clearTimeout(handshake?.timer);
    this.identity = identity;
    process.once("exit", this.killAtExit);
    const { version } = identity;
    this.setStatus({ health: "ready", binaryPath: this.stored.binaryPath, version, protocolVersion });
    handshake?.succeed();
  }

  /** The helper is gone or can no longer be understood. When that happens during its launch, `startHelper` reports it. */
  protected lose(reason: string): void {
    if (this.stopping) return;
    const wasReady = this.stored.health === "ready";
    if (!wasReady && !this.handshake) return;
    this.collectLog();
    this.letGo(reason);
    if (!wasReady) return;
    this.setStatus({
      health: "error",
      message: this.lossMessage(reason),
      lastExitReason: reason,
      binaryPath: this.stored.binaryPath,
    });
    this.scheduleRestart();
  }

  private setStatus(status: StoredStatus): NativeEngineStatus {
    this.stored = status;
    this.emit("status", this.getStatus());
    return this.getStatus();
  }

  private letGo(reason: string): void {
    const { handshake } = this;
    this.handshake = null;
    clearTimeout(handshake?.timer);
    this.silence.end();
    process.off("exit", this.killAtExit);
    this.disconnect();
    this.framer.reset();
    this.pending.failAll(reason);
    handshake?.fail(new Error(reason));
  }

  private async startHelper(): Promise<NativeEngineStatus> {
    const binaryPath = this.findHelper();
    if (!binaryPath) return this.setStatus({ health: "unavailable", message: this.texts.missing });
    this.setStatus({ health: "starting", binaryPath });
    const token = randomBytes(TOKEN_BYTES).toString("hex");
    try {
      const greeted = this.expectHello(token);
      await Promise.all([this.launch(binaryPath, token), greeted]);
      return this.getStatus();
    } catch (error) {
      if (this.stopping) return this.getStatus();
      const reason = describeError(error);
      if (this.handshake) this.lose(reason);
      this.setStatus({ health: "error", message: reason, lastExitReason: reason, binaryPath });
      // The system may examine a program at its first start for longer than we wait, so the next try may succeed.
      this.scheduleRestart();
      return this.getStatus();
    }
  }

  private expectHello(token: string): Promise<void> {
    return new Promise((succeed, fail) => {
      const timer = setTimeout(() => this.lose(this.texts.noHandshake), this.handshakeTimeoutMs);
      this.handshake = { token, timer, succeed, fail };
    });
  }

  private async stopHelper(): Promise<void> {
    this.stopping = true;
    this.cancelRestart();
    await this.endHelper();
    this.letGo(this.texts.stopping);
    await this.startInFlight;
    this.setStatus({
      health: "unavailable",
      message: this.texts.stopped,
      binaryPath: this.stored.binaryPath,
    });
  }

  private cancelRestart(): void {
    clearTimeout(this.restartTimer);
    this.restartTimer = undefined;
  }

  private scheduleRestart(): void {
    if (this.stopping || this.restartTimer) return;
    const delay = RESTART_BACKOFF_MS[Math.min(this.restartCount, RESTART_BACKOFF_MS.length - 1)];
    this.restartCount += 1;
    this.restartTimer = setTimeout(() => {
      this.restartTimer = undefined;
      this.startAnew().catch((error) => this.addLog(describeError(error)));
    }, delay).unref();
  }
}
