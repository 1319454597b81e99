import type { CaptureOverlayState, CaptureStatus, WebcamStatus } from "#contract/capture.ts";
import type { DesktopEvent, DesktopNotice } from "#contract/desktopApi.ts";
import { describeError } from "#core/common/index.ts";
import { mergeStatus } from "./captureStatus.ts";

const RECENT_ERRORS = 50;

export interface BoardOutlets {
  now: () => number;
  cameraStatus: () => WebcamStatus | undefined;
  publish: (event: DesktopEvent) => void;
  publishOverlay: (overlay: CaptureOverlayState) => void;
}

/** Owns what people are shown of capture: the status, the pill's state, the notices and the latest errors. */
export class CaptureBoard {
  private currentOverlay: CaptureOverlayState = { mode: "idle" };
  private errors: string[] = [];

  constructor(
    private current: CaptureStatus,
    private readonly outlets: BoardOutlets,
  ) {}

  get status(): Readonly<CaptureStatus> {
    return this.current;
  }

  get overlay(): Readonly<CaptureOverlayState> {
    return this.currentOverlay;
  }

  get recentErrors(): string[] {
    return [...this.errors];
  }

  /** A copy for others, with the camera as it is at this moment. */
  describeStatus(): CaptureStatus {
    const webcam = this.outlets.cameraStatus();
    return { ...this.current, chartWatcher: { ...this.current.chartWatcher }, ...(webcam && { webcam }) };
  }

  updateStatus(patch: Partial<CaptureStatus>): void {
    this.replaceStatus(mergeStatus(this.current, patch));
  }

  replaceStatus(status: CaptureStatus): void {
    this.current = status;
    this.publish({ type: "capture-status", payload: this.describeStatus() });
  }

  /** Between the end of one helper and the start of the next, which tells the page itself. */
  returnToIdleSilently(): void {
    this.current = { ...this.current, phase: "idle" };
  }

  setOverlay(overlay: CaptureOverlayState): void {
    this.currentOverlay = overlay;
    this.outlets.publishOverlay({ ...overlay });
  }

  notice(level: DesktopNotice["level"], title: string, message: string): void {
    this.publish({ type: "notice", payload: { level, title, message } });
  }

  /** A failure that the session survives. */
  warn(title: string, error: unknown): void {
    this.notice("warning", title, this.recordError(error));
  }

  publish(event: DesktopEvent): void {
    this.outlets.publish(event);
  }

  /** Keeps the failure for the diagnostics and answers its message. */
  recordError(error: unknown): string {
    const message = describeError(error);
    const line = `${new Date(this.outlets.now()).toISOString()} ${message}`;
    this.errors = [...this.errors, line].slice(-RECENT_ERRORS);
    return message;
  }

  /** A helper event could not be handled; the next one is handled as usual. */
  reportFailedEvent(error: unknown): void {
    const message = this.recordError(error);
    this.updateStatus({ chartWatcher: { phase: "error", message } });
    this.notice("error", "Chart detector event failed", message);
  }

  showError(message: string): void {
    this.updateStatus({ phase: "error", message });
    this.setOverlay({ mode: "error", message });
  }
}
