import { mkdir } from "node:fs/promises";
import { sep } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ChartWatcherStatus, HelperIdentity } from "#contract/capture.ts";
import type {
  FollowSettingsPayload,
  KeepClipFilesPayload,
  ReleaseTradePayload,
} from "#contract/helperProtocol.ts";
import { describeError } from "#core/common/index.ts";
import { keptSeconds } from "#model/settings.ts";
import type { TradeSession } from "#model/trade.ts";
import type { CaptureBackend, StartCapturePayload } from "../backend/types.ts";
import { readChartWatcherStatus } from "../trades/readings.ts";
import type { Announcer } from "./announcer.ts";
import type { CaptureLibrary } from "./collaborators.ts";
import type { SessionSettings } from "./sessionSettings.ts";
import type { SessionRequest } from "./sessionState.ts";

const SCAN_INTERVAL_MS = 750;
const START_CAPTURE_TIMEOUT_MS = 30_000;
const STOP_CAPTURE_TIMEOUT_MS = 30_000;
const START_WATCHER_TIMEOUT_MS = 15_000;
const STOP_WATCHER_TIMEOUT_MS = 10_000;
const RECORDER_TIMEOUT_MS = 20_000;
const CACHE_TIMEOUT_MS = 10_000;

/** The session's commands to the helper. */
export class NativeSession {
  /** Whether the helper that runs now records the session. Another one does not know the session's trades. */
  isRecording = false;
  /** What the helper was last told of when to record. */
  private told?: FollowSettingsPayload;

  constructor(
    private readonly backend: CaptureBackend,
    readonly cacheFolder: string,
    private readonly settings: SessionSettings,
    private readonly library: Pick<CaptureLibrary, "getClips">,
    private readonly announcer: Announcer,
  ) {}

  get isReady(): boolean {
    return this.backend.getStatus().health === "ready";
  }

  async startHelper(): Promise<void> {
    const status = await this.backend.start();
    if (status.health !== "ready")
      throw new Error(status.message ?? "The native capture engine is unavailable.");
  }

  async startCapture(
    { sourceId, source: { processId, appName } }: SessionRequest,
    now: number,
    goesOn: boolean,
  ): Promise<void> {
    const { segmentSeconds, captureFps: fps } = this.settings.current;
    const whenToRecord = this.whenToRecord();
    await mkdir(this.cacheFolder, { recursive: true });
    const payload: StartCapturePayload = {
      sourceType: sourceId.startsWith("screen:") ? "screen" : "window",
      sourceId,
      owner: { processId, appName },
      region: this.settings.region,
      outputDirectory: this.cacheFolder,
      clipFiles: this.clipFiles(),
      ...whenToRecord,
      segmentSeconds,
      fps,
      now,
      goesOn,
    };
    await this.backend.request("startCapture", payload, START_CAPTURE_TIMEOUT_MS);
    this.isRecording = this.isReady;
    this.told = whenToRecord;
    await this.followSettings();
  }

  /** When to record holds at once: whoever only watches must not be recorded any longer. */
  async followSettings(): Promise<void> {
    const whenToRecord = this.whenToRecord();
    if (!this.isRecording || isDeepStrictEqual(whenToRecord, this.told)) return;
    this.told = whenToRecord;
    await this.backend.request("followSettings", whenToRecord, RECORDER_TIMEOUT_MS).catch((error) => {
      this.told = undefined;
      if (this.isRecording) this.announcer.warn("This session records as before", error);
    });
  }

  markTrade({ id: sessionId, openedAt: occurredAt }: TradeSession): Promise<void> {
    const { preRollSeconds } = this.settings.framing;
    return this.tellRecorder("markTrade", { sessionId, occurredAt, preRollSeconds });
  }

  endTrade({ id: sessionId, closedAt: occurredAt }: TradeSession): Promise<void> {
    const { postRollSeconds } = this.settings.framing;
    return this.tellRecorder("endTrade", { sessionId, occurredAt, postRollSeconds });
  }

  async stopCapture(): Promise<void> {
    this.isRecording = false;
    if (this.isReady) await this.backend.request("stopCapture", {}, STOP_CAPTURE_TIMEOUT_MS);
  }

  /** Without the watcher the session still records; the status says why no trade will be seen. */
  async startWatcher(sourceId: string): Promise<ChartWatcherStatus> {
    const { backend, announcer } = this;
    try {
      const answer = await backend.request(
        "startChartWatcher",
        { sourceId, scanIntervalMilliseconds: SCAN_INTERVAL_MS },
        START_WATCHER_TIMEOUT_MS,
      );
      const invalid = "The native helper returned an invalid chart watcher status.";
      return readChartWatcherStatus(answer) ?? { phase: "error", sourceId, message: invalid };
    } catch (error) {
      const message = announcer.recordError(error);
      announcer.warn("Recording started without chart detection", message);
      const isUnsupported = /unknown command|unsupported|not eligible/i.test(message);
      return { phase: isUnsupported ? "unsupported" : "error", sourceId, message };
    }
  }

  async stopWatcher(): Promise<void> {
    const { backend, announcer } = this;
    if (!this.isReady) return;
    await backend
      .request("stopChartWatcher", {}, STOP_WATCHER_TIMEOUT_MS)
      .catch((error) => announcer.warn("Chart detector stopped with a warning", error));
  }

  /** Lets the helper delete what it keeps of this trade. If it cannot be told now, it is told again later. */
  async releaseTrade(sessionId: string): Promise<void> {
    const payload: ReleaseTradePayload = { sessionId };
    await this.tellCache("releaseTrade", payload);
  }

  /** Tells the helper which of its files clips play from, as after a failed copy, so that it does not delete them. */
  async keepClipFiles(): Promise<void> {
    const payload: KeepClipFilesPayload = { clipFiles: this.clipFiles() };
    await this.tellCache("keepClipFiles", payload);
  }

  private whenToRecord(): FollowSettingsPayload {
    const { current } = this.settings;
    return { recordMode: current.recordMode, bufferSeconds: keptSeconds(current) };
  }

  private async tellCache(command: "releaseTrade" | "keepClipFiles", payload: object): Promise<void> {
    if (this.isReady) await this.backend.request(command, payload, CACHE_TIMEOUT_MS).catch(() => {});
  }

  private clipFiles(): string[] {
    const folder = this.cacheFolder + sep;
    const isHere = (path: string) => path.startsWith(folder);
    // Only what could not be copied into its clip's folder is still here.
    const clips = this.library.getClips(
      ({ vault, segments }) => segments.length > 0 && (!vault || vault.warnings !== undefined),
    );
    const files = clips.flatMap(({ segments }) =>
      segments.flatMap(({ path, initializationPath }) => [path, initializationPath]),
    );
    return [...new Set(files)].filter(isHere);
  }

  /** Why a session did not start, with the way out where the system refused screen recording. */
  explainFailedStart(error: unknown): string {
    const { backend } = this;
    const message = describeError(error);
    const isRefusal = /tcc|declined|permission|not authorized|not permitted|screen recording/i.test(message);
    if (backend.descriptor.screenRecordingGate !== "tcc-responsible-process" || !isRefusal) return message;
    return (
      `Screen Recording access is required for ${responsibleProcess(backend.getIdentity())}. ` +
      "Enable it in System Settings → Privacy & Security → Screen & System Audio Recording, " +
      `then quit and reopen Velmora. Underlying error: ${message}`
    );
  }

  /** Fails only when the helper refuses: what a lost one has kept is found on disk. */
  private async tellRecorder(command: "markTrade" | "endTrade", payload: object): Promise<void> {
    try {
      if (this.isRecording) await this.backend.request(command, payload, RECORDER_TIMEOUT_MS);
    } catch (error) {
      if (this.isRecording) throw error;
    }
  }
}

function responsibleProcess(identity: HelperIdentity | undefined): string {
  if (!identity?.bundleId) return '"Velmora Capture"';
  return `"${identity.responsibleName ?? "Velmora Capture"}" (${identity.bundleId})`;
}
