/*
 * Decides whether a preview is alive and writes its figures as text. The functions keep no state
 * and take `now` where they need it, so the caller's clock decides when a verdict changes. Missing
 * or unusable input has a written form here, such as "never" or a dash, so the view can pass on
 * what it has.
 */
import type {
  CapturePreviewFrame,
  CaptureStatus,
  ChartTextCandidate,
  WebcamStatus,
} from "#contract/capture.ts";
import { clamp } from "#model/clamp.ts";

/** Whether the preview of a running capture is really alive, and how its figures are written. */

export type PreviewLiveness = "no-capture" | "waiting" | "stalled" | "single-frame" | "updating";

/**
 * Milliseconds, and inclusive: a frame exactly this old still counts as fresh.
 */
const FRESH_MS = 4000;

/**
 * The order of the checks is the rule. Without a session an old frame must not count, and without
 * a frame there is no age to judge. Staleness comes before the counter, so a stream that stopped
 * after one frame reads "stalled" and not "single-frame".
 */
export function previewLiveness(
  captureActive: boolean,
  frame: CapturePreviewFrame | undefined,
  framesReceived: number,
  status: CaptureStatus | undefined,
  now: number,
): PreviewLiveness {
  if (!captureActive) return "no-capture";
  if (!frame) return "waiting";
  if (status?.stalled || now - frame.capturedAt > FRESH_MS) return "stalled";
  return framesReceived < 2 ? "single-frame" : "updating";
}

/**
 * For "waiting" and "no-capture" the copy also fills the placeholder, so it must make sense
 * without a picture.
 */
export const LIVENESS_COPY: Record<PreviewLiveness, { label: string; detail: string }> = {
  "no-capture": {
    label: "No live preview",
    detail: "Start capture on a source to receive preview frames from the helper.",
  },
  waiting: {
    label: "Waiting for the first frame",
    detail: "Capture is running but the helper has not delivered a preview frame yet.",
  },
  "single-frame": {
    label: "One frame received — not confirmed working",
    detail: "A second, newer frame is required before this source counts as updating.",
  },
  updating: {
    label: "Preview is updating",
    detail: "Consecutive frames are arriving from the selected window.",
  },
  stalled: {
    label: "Preview has stalled",
    detail: "No new frame has arrived recently. The window may be minimised or the stream faulted.",
  },
};

export function relativeAge(timestamp: number | undefined, now: number): string {
  if (timestamp === undefined || !Number.isFinite(timestamp)) return "never";
  const age = now - timestamp;
  // A frame stamped slightly ahead of the caller's `now` gives a negative age, which is worded
  // instead of being shown as "-5ms".
  if (age < 0) return "just now";
  if (age < 1000) return `${Math.trunc(age)}ms ago`;
  if (age < 60_000) return `${(age / 1000).toFixed(1)}s ago`;
  // Rounded as a whole first, so that a minute never has 60 seconds.
  const seconds = Math.round(age / 1000);
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s ago`;
}

export function clockTime(timestamp: number | undefined): string {
  if (timestamp === undefined || !Number.isFinite(timestamp)) return "—";
  const date = new Date(timestamp);
  // The locale's time stops at seconds, so the milliseconds are added by hand and padded: 7 ms
  // becomes ".007". "h23" keeps midnight at 00 and leaves out am and pm.
  const time = date.toLocaleTimeString(undefined, { hourCycle: "h23" });
  return `${time}.${String(date.getMilliseconds()).padStart(3, "0")}`;
}

/**
 * Binary megabytes: 1,572,864 bytes read "1.5 MB".
 */
const megabytes = (bytes: number): string => `${(bytes / 1_048_576).toFixed(1)} MB`;

export interface CameraMeta {
  label: string;
  detail: string;
  tone: "good" | "warn" | "muted";
}

/** While the camera only `waitsForTrade`, nothing that it sees is kept. */
export function describeCameraMeta(
  webcam: WebcamStatus | undefined,
  captureActive: boolean,
  waitsForTrade = false,
): CameraMeta {
  // A webcam status without a running session is not reported, whatever it says.
  if (!captureActive || !webcam) return { label: "—", detail: "camera state unknown", tone: "muted" };
  const { status, message, bytesWritten = 0, width, height } = webcam;
  switch (status) {
    case "disabled":
      return { label: "Off", detail: "camera setting is off", tone: "muted" };
    case "stopped":
      return { label: "Stopped", detail: "the camera recording has ended", tone: "muted" };
    case "recording": {
      const device = webcam.deviceLabel ?? "camera";
      // Recording with no bytes written means that the camera is still opening. While waiting for
      // a trade, zero bytes are normal and must not be shown as a warning.
      if (bytesWritten <= 0 && !waitsForTrade)
        return { label: "Starting…", detail: `${device} · opening`, tone: "warn" };
      // Parts that do not apply are undefined and drop out before the join, so no empty separators
      // remain. The size needs both sides to be known and above zero.
      const facts = [
        device,
        width && height ? `${width}×${height}` : undefined,
        waitsForTrade ? "waits for a trade" : megabytes(bytesWritten),
        webcam.audio === "recording" ? undefined : "no sound",
      ];
      return {
        label: waitsForTrade ? "Ready" : "Recording",
        detail: facts.filter(Boolean).join(" · "),
        tone: "good",
      };
    }
    // Any status not handled above is treated as a camera that should record but does not; its own
    // message, when present, is preferred to the bare status name.
    default:
      return {
        label: status === "denied" ? "Blocked" : "Not recording",
        detail: message ?? `camera ${status}`,
        tone: "warn",
      };
  }
}

/** Places a box read by the helper, whose y axis points upwards, over the picture. */
export function visionBoxToCss(candidate: ChartTextCandidate) {
  // Values are fractions of the picture. `clamp` alone would not do for NaN, so anything not
  // finite becomes 0 first.
  const side = (value: number) => (Number.isFinite(value) ? clamp(value, 0, 1) : 0);
  const percent = (fraction: number) => `${(fraction * 100).toFixed(3)}%`;
  // The limited height is used for both `top` and `height`, so the two describe the same box. CSS
  // needs the upper edge measured from above, which is 1 − (y + height): y 0.5 with height 0.25
  // gives a top of 25%.
  const height = side(candidate.height);
  return {
    left: percent(side(candidate.x)),
    top: percent(1 - (side(candidate.y) + height)),
    width: percent(side(candidate.width)),
    height: percent(height),
  };
}
