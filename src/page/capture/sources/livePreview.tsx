/*
 * Shows the newest preview frame with a badge, a row of figures and, on request, the boxes that
 * the chart scan read. Frame, counter and capture status come from the store, and
 * `previewLiveness` combines them with a ticking clock into one verdict. That verdict picks the
 * badge tone, the copy and the placeholder icon. A frame that is held stays on screen even when
 * the verdict is "stalled" or "no-capture", so the badge and not the picture tells whether it is
 * current.
 */
import { Circle, Monitor, TriangleAlert } from "lucide-react";
import type { ChartObservation } from "#contract/capture.ts";
import { isCaptureActive, useVelmoraStore } from "../../store/index.ts";
import { Badge, type BadgeTone, classes, useNow } from "../../ui/index.ts";
import {
  clockTime,
  describeCameraMeta,
  LIVENESS_COPY,
  type PreviewLiveness,
  previewLiveness,
  relativeAge,
  visionBoxToCss,
} from "./livePreviewModel.ts";
import "./livePreview.css";

export interface LivePreviewProps {
  showOcrOverlay?: boolean;
  compact?: boolean;
}

/**
 * Keyed by the whole union, so a new liveness state does not compile until it has a tone. A single
 * frame gets "info" and not "success", since one frame does not prove a moving stream.
 */
const BADGE_TONES: Record<PreviewLiveness, BadgeTone> = {
  updating: "success",
  "single-frame": "info",
  "no-capture": "neutral",
  waiting: "warning",
  stalled: "warning",
};

/** The latest frame of the running capture, and whether frames are really arriving. */
export function LivePreview({ showOcrOverlay, compact }: LivePreviewProps) {
  // The frame's box takes the largest size that fits its container without distortion. For a
  // 1600×900 frame in a container of 800×300 the width is min(800, 177.8% of 300), about 533,
  // which makes the height 300. Without a frame the liveness can only be "no-capture" or
  // "waiting", so the placeholder needs no more than two icons.
  const frame = useVelmoraStore((state) => state.previewFrame);
  const framesReceived = useVelmoraStore((state) => state.previewFramesReceived);
  const status = useVelmoraStore((state) => state.boot?.capture);
  const captureActive = useVelmoraStore((state) => isCaptureActive(state.boot));
  // Before `boot` arrives the comparison is with undefined and gives false, so the camera is not
  // described as waiting for a trade.
  const recordsOnTrade = useVelmoraStore((state) => state.boot?.settings.recordMode === "on-trade");
  const observation = status?.chartWatcher.lastObservation;
  // A stall is the absence of new frames, which need not change anything in the store. The clock
  // is what lets a frame grow too old, and its age count up, while nothing arrives.
  const now = useNow(400);
  // The verdict and the "Last frame" figure use the same `now`, so the age shown is the age that
  // was judged.
  const liveness = previewLiveness(captureActive, frame, framesReceived, status, now);
  const { label, detail } = LIVENESS_COPY[liveness];
  // Buffering means waiting for a trade only in the "on-trade" record mode; in other modes the
  // same phase leaves the camera text unchanged.
  const camera = describeCameraMeta(
    status?.webcam,
    captureActive,
    recordsOnTrade && status?.phase === "buffering",
  );

  return (
    <div className={classes("live-preview", compact && "live-preview--compact")}>
      <div className="live-picture">
        {frame ? (
          <div
            className="live-frame"
            style={{
              aspectRatio: frame.width / frame.height,
              width: `min(100cqw, ${(100 * frame.width) / frame.height}cqh)`,
            }}
          >
            <img
              src={frame.dataUrl}
              alt={`Latest captured frame of ${status?.sourceName ?? frame.sourceId}`}
            />
            {showOcrOverlay && observation && <OcrOverlay observation={observation} />}
          </div>
        ) : (
          <div className="live-placeholder">
            {liveness === "no-capture" ? <Monitor aria-hidden /> : <TriangleAlert aria-hidden />}
            <strong>{label}</strong>
            <span>{detail}</span>
          </div>
        )}
        <span className="live-badge">
          <Badge solid tone={BADGE_TONES[liveness]}>
            <Circle size={8} fill="currentColor" aria-hidden /> {label}
          </Badge>
        </span>
      </div>
      <dl className="live-figures vl-num">
        <Figure
          caption="Last frame"
          value={relativeAge(frame?.capturedAt, now)}
          detail={frame ? clockTime(frame.capturedAt) : "no frame received"}
        />
        <Figure
          caption="Measured FPS"
          value={status?.measuredFps?.toFixed(1)}
          detail={status?.fps ? `requested ${status.fps} fps` : "requested fps unknown"}
        />
        <Figure
          caption="Preview frames"
          value={framesReceived}
          detail={frame ? `#${frame.frameIndex} · ${frame.width}×${frame.height}` : "none yet"}
        />
        <Figure caption="Camera" value={camera.label} detail={camera.detail} tone={camera.tone} />
        <Figure
          caption="Frames captured"
          value={status?.framesCaptured}
          detail={status?.framesDropped === undefined ? "drops unknown" : `${status.framesDropped} dropped`}
        />
      </dl>
      {liveness !== "updating" && <p className="vl-muted">{detail}</p>}
    </div>
  );
}

interface FigureProps {
  caption: string;
  value: string | number | undefined;
  detail: string;
  tone?: "good" | "warn" | "muted";
}

/**
 * The dash replaces undefined alone, so a count of 0 is shown as 0. The detail is repeated in
 * `title` because its line is truncated.
 */
const Figure = ({ caption, value = "—", detail, tone }: FigureProps) => (
  <div className={classes("live-figure", tone && `live-figure--${tone}`)}>
    <dt>{caption}</dt>
    <dd>{value}</dd>
    <dd className="live-figure-detail vl-truncate" title={detail}>
      {detail}
    </dd>
  </div>
);

/** What the latest scan of the chart read, and what it made of it. */
function OcrOverlay({ observation }: { observation: ChartObservation }) {
  // Must sit inside the frame's box: `visionBoxToCss` returns percentages, which match the picture
  // only when the parent has exactly the picture's size.
  return (
    <div className="live-ocr" aria-hidden>
      {observation.candidates?.map((candidate, index) => {
        // A candidate counts as accepted when it carries no rejection reason; there is no separate
        // flag.
        const { text, rejectionReason: reason } = candidate;
        return (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: the boxes of a scan have no other identity
            key={index}
            className={classes("live-box", reason && "live-box--rejected")}
            title={reason ? `${text} — rejected: ${reason}` : `${text} — accepted`}
            style={visionBoxToCss(candidate)}
          >
            <span>{text}</span>
          </span>
        );
      })}
    </div>
  );
}
