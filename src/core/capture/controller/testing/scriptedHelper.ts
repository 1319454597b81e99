import { EventEmitter } from "node:events";
import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CaptureBackendDescriptor, NativeEngineStatus } from "#contract/capture.ts";
import type { HelperCommand, JsonObject, ManifestSegment } from "#contract/helperProtocol.ts";
import type { CaptureBackend } from "../../backend/index.ts";

const DESCRIPTOR: CaptureBackendDescriptor = {
  id: "scripted",
  platform: "darwin",
  label: "Scripted helper",
  supportsCapture: true,
  transport: "none",
  launch: "none",
  screenRecordingGate: "none",
  reportsPermissions: false,
};

const FRAGMENT_SECONDS = 10;
/** A wrong time must not fill the disk. */
const LONGEST_TRADE_MS = 3_600_000;

type Answer = (payload: JsonObject) => JsonObject | Promise<JsonObject>;

/**
 * A capture helper without a process, a chart or a clock: tests say what it sees, in any order and as fast as they
 * like. Its footage is a few bytes per fragment, described by the manifests that a real helper writes.
 */
export class ScriptedHelper extends EventEmitter implements CaptureBackend {
  readonly descriptor = DESCRIPTOR;
  readonly requests: { command: HelperCommand; payload: JsonObject }[] = [];
  /** Overrides how a command is answered; a thrown error refuses it. */
  readonly answers: Partial<Record<HelperCommand, Answer>> = {};
  private health: NativeEngineStatus["health"] = "ready";
  private readonly marks = new Map<string, JsonObject>();

  constructor(private readonly cacheFolder: string) {
    super();
  }

  async request(command: HelperCommand, payload: JsonObject = {}): Promise<JsonObject> {
    this.requests.push({ command, payload });
    const answer = this.answers[command] ?? this.defaults[command];
    return (await answer?.(payload)) ?? {};
  }

  see(event: string, result: JsonObject): void {
    this.emit("event", { type: "event", event, result });
  }

  /** "unavailable" when it was told to end. */
  die(health: "error" | "unavailable" = "error"): void {
    this.health = health;
    this.emit("status", { ...this.getStatus(), message: "The capture helper ended." });
  }

  comeBack(): void {
    this.health = "ready";
    this.emit("status", this.getStatus());
    this.emit("restarted", this.getStatus());
  }

  /** Writes the footage of one trade and its manifest, and answers the manifest. Times are epoch milliseconds. */
  record(sessionId: string, fromMs: number, toMs: number): JsonObject {
    const manifests = join(this.cacheFolder, "manifests");
    mkdirSync(manifests, { recursive: true });
    const initializationPath = join(this.cacheFolder, "init.mp4");
    writeFileSync(initializationPath, "init");
    if (toMs - fromMs > LONGEST_TRADE_MS) throw new Error(`No test records ${toMs - fromMs} ms.`);
    const segments: ManifestSegment[] = [];
    for (let startedAt = fromMs / 1000; startedAt < toMs / 1000; startedAt += FRAGMENT_SECONDS) {
      const endedAt = Math.min(startedAt + FRAGMENT_SECONDS, toMs / 1000);
      const path = join(this.cacheFolder, `${sessionId}-${segments.length}-${fromMs}.m4s`);
      writeFileSync(path, path);
      segments.push({
        path,
        initializationPath,
        startedAt,
        endedAt,
        durationSeconds: endedAt - startedAt,
        byteCount: Buffer.byteLength(path),
      });
    }
    const manifest = { sessionId, segments, hasGaps: false, occurredAt: fromMs / 1000 };
    writeFileSync(join(manifests, `${sessionId}-${fromMs}.json`), JSON.stringify(manifest));
    return manifest;
  }

  getStatus(): NativeEngineStatus {
    return { health: this.health, backend: DESCRIPTOR, restartCount: 0, recentLog: [] };
  }

  getIdentity() {
    return undefined;
  }

  async start() {
    return this.getStatus();
  }

  async restart() {
    return this.getStatus();
  }

  async dispose() {}

  async requestScreenPermission() {
    return { screen: true, requiresRestart: false };
  }

  private readonly defaults: Partial<Record<HelperCommand, Answer>> = {
    releaseTrade: ({ sessionId }) => {
      const manifests = join(this.cacheFolder, "manifests");
      for (const name of readdirSync(manifests))
        if (name.startsWith(`${sessionId}-`)) rmSync(join(manifests, name));
      return {};
    },
    startChartWatcher: ({ sourceId }) => ({ phase: "watching", sourceId }),
    markTrade: (payload) => {
      this.marks.set(String(payload.sessionId), payload);
      return {};
    },
    endTrade: ({ sessionId, occurredAt, postRollSeconds }) => {
      const id = String(sessionId);
      const mark = this.marks.get(id);
      if (!mark) throw new Error(`No trade ${id} is marked.`);
      this.marks.delete(id);
      const from = Number(mark.occurredAt) - Number(mark.preRollSeconds) * 1000;
      const manifest = this.record(id, from, Number(occurredAt) + Number(postRollSeconds) * 1000);
      this.see("trade-completed", { ...manifest, effectivePreRollSeconds: mark.preRollSeconds });
      return {};
    },
  };
}
