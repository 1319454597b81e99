import { mkdir } from "node:fs/promises";
import type { ChartWatcherStatus, HelperIdentity } from "#contract/capture.ts";
import { describeError } from "#core/common/index.ts";
import type { AppSettings } from "#model/settings.ts";
import type { StartCapturePayload } from "../backend/types.ts";
import { readChartWatcherStatus } from "../trades/readings.ts";
import { watcherThatDidNotStart } from "./captureStatus.ts";
import type { Parts } from "./parts.ts";

const SCAN_INTERVAL_MS = 750;
const START_CAPTURE_TIMEOUT_MS = 30_000;
const STOP_CAPTURE_TIMEOUT_MS = 30_000;
const START_WATCHER_TIMEOUT_MS = 15_000;
const STOP_WATCHER_TIMEOUT_MS = 10_000;
const RELEASE_TIMEOUT_MS = 10_000;

/** The commands that begin and end recording and chart detection on the helper. */
export class NativeSession {
  constructor(private readonly parts: Parts<"backend" | "board">) {}

  get isReady(): boolean {
    return this.parts.backend.getStatus().health === "ready";
  }

  async startHelper(): Promise<void> {
    const status = await this.parts.backend.start();
    if (status.health !== "ready")
      throw new Error(status.message ?? "The native capture engine is unavailable.");
  }

  async startCapture(sourceId: string, outputDirectory: string, settings: AppSettings): Promise<void> {
    const { recordMode, bufferSeconds, segmentSeconds, captureFps: fps } = settings;
    await mkdir(outputDirectory, { recursive: true });
    const payload: StartCapturePayload = {
      sourceType: sourceId.startsWith("screen:") ? "screen" : "window",
      sourceId,
      outputDirectory,
      recordMode,
      bufferSeconds,
      segmentSeconds,
      fps,
    };
    await this.parts.backend.request("startCapture", payload, START_CAPTURE_TIMEOUT_MS);
  }

  async stopCapture(): Promise<void> {
    if (this.isReady) await this.parts.backend.request("stopCapture", {}, STOP_CAPTURE_TIMEOUT_MS);
  }

  /** Without the watcher the session still records; the status says why no trade will be seen. */
  async startWatcher(sourceId: string): Promise<ChartWatcherStatus> {
    const { backend, board } = this.parts;
    try {
      const answer = await backend.request(
        "startChartWatcher",
        { sourceId, scanIntervalMilliseconds: SCAN_INTERVAL_MS },
        START_WATCHER_TIMEOUT_MS,
      );
      const invalid = "The native helper returned an invalid chart watcher status.";
      return readChartWatcherStatus(answer) ?? { phase: "error", sourceId, message: invalid };
    } catch (error) {
      board.warn("Recording started without chart detection", error);
      return watcherThatDidNotStart(sourceId, describeError(error));
    }
  }

  async stopWatcher(failureTitle: string): Promise<void> {
    const { backend, board } = this.parts;
    if (!this.isReady) return;
    await backend
      .request("stopChartWatcher", {}, STOP_WATCHER_TIMEOUT_MS)
      .catch((error) => board.warn(failureTitle, error));
  }

  /** Only frees space early; the helper's ring gets there by itself. */
  async releaseTrade(sessionId: string): Promise<void> {
    if (this.isReady)
      await this.parts.backend.request("releaseTrade", { sessionId }, RELEASE_TIMEOUT_MS).catch(() => {});
  }

  /** Why a session did not start, with the way out where the system refused screen recording. */
  explainFailedStart(error: unknown): string {
    const { backend } = this.parts;
    const message = describeError(error);
    const isRefusal = /tcc|declined|permission|not authorized|not permitted|screen recording/i.test(message);
    if (backend.descriptor.screenRecordingGate !== "tcc-responsible-process" || !isRefusal) return message;
    return (
      `Screen Recording access is required for ${responsibleProcess(backend.getIdentity())}. ` +
      "Enable it in System Settings → Privacy & Security → Screen & System Audio Recording, " +
      `then quit and reopen Velmora. Underlying error: ${message}`
    );
  }
}

function responsibleProcess(identity: HelperIdentity | undefined): string {
  const name = `"${identity?.responsibleName ?? "Velmora Capture"}"`;
  return identity?.bundleId ? `${name} (${identity.bundleId})` : name;
}
