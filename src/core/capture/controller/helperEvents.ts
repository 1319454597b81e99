import type { CapturePreviewFrame } from "#contract/capture.ts";
import type { Lane } from "#core/common/index.ts";
import type { JsonObject, NativeEvent } from "../backend/types.ts";
import { finiteNumber } from "../trades/fieldChecks.ts";
import { readChartPosition, readChartWatcherStatus } from "../trades/readings.ts";
import { readHelperStatus } from "./captureStatus.ts";
import type { Parts } from "./parts.ts";
import type { TradeDesk } from "./tradeDesk.ts";

/** Reads the helper's events and hands each to whom it concerns. */
export class HelperEvents {
  latestPreview?: CapturePreviewFrame;

  constructor(
    private readonly parts: Parts<"backend" | "board" | "view" | "clips" | "now">,
    private readonly desk: TradeDesk,
    /** Copying footage takes long, so completions queue here and never delay the next reading. */
    private readonly adoption: Lane,
  ) {}

  async handle({ event, result = {} }: NativeEvent): Promise<void> {
    switch (event) {
      case "chart-watcher-status":
        return this.onWatcherStatus(result);
      case "position":
        return this.onPosition(result);
      case "capture-status":
        return this.onCaptureStatus(result);
      case "capture-preview":
        return this.onPreview(result);
      case "trade-completed":
        return this.onTradeCompleted(result);
      case "chart-watcher-error":
        return this.onWatcherError(messageOf(result) ?? "Native chart OCR failed.");
      case "capture-error":
        this.parts.board.warn("Capture warning", messageOf(result) ?? "Native capture failed.");
    }
  }

  private async onWatcherStatus(result: JsonObject): Promise<void> {
    const status = readChartWatcherStatus(result);
    if (!status) throw new Error("The native helper emitted an invalid chart watcher status.");
    this.parts.board.updateStatus({ chartWatcher: status });
    await this.desk.onScan(status);
  }

  private async onPosition(result: JsonObject): Promise<void> {
    const reading = readChartPosition(result);
    if (!reading) throw new Error("The selected-window chart watcher emitted an invalid position event.");
    await this.desk.onPosition(reading);
  }

  private onCaptureStatus(snapshot: JsonObject): void {
    const { backend, board, view } = this.parts;
    // Sent before the helper was lost, and read after.
    if (backend.getStatus().health !== "ready") return;
    const wasStalled = board.status.stalled;
    const status = readHelperStatus(board.status, snapshot);
    board.updateStatus(status);
    const trade = this.desk.openTrade;
    if (status.stalled) board.setOverlay({ mode: "error", message: status.message ?? "Capture stalled" });
    else if (wasStalled && trade) view.showTrade(trade);
    else if (wasStalled) board.setOverlay({ mode: "watching", message: status.message });
  }

  private onPreview(frame: JsonObject): void {
    const { board, now } = this.parts;
    if (typeof frame.jpegBase64 !== "string" || !frame.jpegBase64) return;
    const capturedAt = finiteNumber(frame.capturedAt);
    this.latestPreview = {
      sourceId: typeof frame.sourceId === "string" ? frame.sourceId : (board.status.sourceId ?? ""),
      width: finiteNumber(frame.width) ?? 0,
      height: finiteNumber(frame.height) ?? 0,
      capturedAt: capturedAt === undefined ? now() : capturedAt * 1000,
      frameIndex: finiteNumber(frame.frameIndex) ?? 0,
      dataUrl: `data:image/jpeg;base64,${frame.jpegBase64}`,
    };
    board.publish({ type: "capture-preview", payload: this.latestPreview });
  }

  private onTradeCompleted(manifest: JsonObject): void {
    const { board, clips } = this.parts;
    this.adoption
      .run(() => clips.attach(manifest))
      .catch((error) =>
        board.notice("error", "Could not save the completed recording", board.recordError(error)),
      );
  }

  private onWatcherError(message: string): void {
    const { board } = this.parts;
    board.updateStatus({ chartWatcher: { ...board.status.chartWatcher, phase: "error", message } });
    board.warn("Chart detector warning", message);
  }
}

const messageOf = ({ message }: JsonObject): string | undefined =>
  typeof message === "string" ? message : undefined;
