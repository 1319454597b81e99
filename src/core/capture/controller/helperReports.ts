import type { CapturePhase, CapturePreviewFrame, CaptureStatus } from "#contract/capture.ts";
import { finiteNumber, type JsonRecord, present } from "../trades/fieldChecks.ts";

/** What the helper says of its recording, out of untrusted JSON. */

export type HelperReport = Partial<CaptureStatus>;

const PHASES: readonly CapturePhase[] = [
  "idle",
  "arming",
  "buffering",
  "in-trade",
  "post-roll",
  "stalled",
  "error",
];

/** A figure that the snapshot lacks stays as it was; any other field it does not carry means "none". */
export function readHelperReport(last: HelperReport, snapshot: JsonRecord): HelperReport {
  const text = (field: keyof CaptureStatus) => {
    const value = snapshot[field];
    return typeof value === "string" ? value : undefined;
  };
  const figure = (field: keyof CaptureStatus) => finiteNumber(snapshot[field]) ?? finiteNumber(last[field]);
  const lastFrameAt = finiteNumber(snapshot.lastFrameAt);
  return present({
    phase: PHASES.find((known) => known === snapshot.phase),
    sourceId: text("sourceId") ?? last.sourceId,
    sourceName: text("sourceName") ?? last.sourceName,
    startedAt: text("startedAt") ?? last.startedAt,
    outputDirectory: text("outputDirectory") ?? last.outputDirectory,
    bufferSeconds: figure("bufferSeconds"),
    retainedSeconds: figure("retainedSeconds"),
    segmentSeconds: figure("segmentSeconds"),
    fps: figure("fps"),
    segmentCount: figure("segmentCount") ?? 0,
    framesCaptured: figure("framesCaptured"),
    framesDropped: figure("framesDropped"),
    measuredFps: figure("measuredFps"),
    restartCount: figure("restartCount") ?? 0,
    lastFrameAt: lastFrameAt === undefined ? last.lastFrameAt : lastFrameAt * 1000,
    stalled: snapshot.stalled === true,
    activeTradeId: text("activeTradeId"),
    message: text("message"),
    encoder: text("encoder"),
  });
}

export function readPreview(
  frame: JsonRecord,
  sourceId: string,
  now: number,
): CapturePreviewFrame | undefined {
  if (typeof frame.jpegBase64 !== "string" || !frame.jpegBase64) return undefined;
  const capturedAt = finiteNumber(frame.capturedAt);
  return {
    sourceId: typeof frame.sourceId === "string" ? frame.sourceId : sourceId,
    width: finiteNumber(frame.width) ?? 0,
    height: finiteNumber(frame.height) ?? 0,
    capturedAt: capturedAt === undefined ? now : capturedAt * 1000,
    frameIndex: finiteNumber(frame.frameIndex) ?? 0,
    dataUrl: `data:image/jpeg;base64,${frame.jpegBase64}`,
  };
}
