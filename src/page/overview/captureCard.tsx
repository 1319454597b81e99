/*
 * Shows the state of the capture session, with a button to start or end it and advice below.
 * Everything shown derives from the `boot` prop; the store supplies only the actions.
 * `isCaptureActive` decides together on the clock, the main button and the source line, so these
 * cannot disagree.
 */
import { ChevronRight, Play, Square } from "lucide-react";
import type { CaptureStatus } from "#contract/capture.ts";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { formatDuration } from "#model/tradeFigures.ts";
import {
  autoWatcherGuidance,
  captureStatusDotClass,
  isCaptureActive,
  phaseLabel,
  shortBufferNote,
  useVelmoraStore,
} from "../store/index.ts";
import { Button, Card, keyWords, useNow } from "../ui/index.ts";

const SHORTCUT = keyWords("Start / stop ⌘⇧R");

/** Whether a session runs, on what, for how long, and what it needs from the user. */
export function CaptureCard({ boot }: { boot: DesktopBootstrap }) {
  // `getState()` does not subscribe, which is enough for actions: the card renders again through
  // its props.
  const { setSourcePickerOpen, stopCapture, setView } = useVelmoraStore.getState();
  const { capture, settings } = boot;
  const active = isCaptureActive(boot);
  const shortBuffer = active && shortBufferNote(boot);
  const advice = guidance(boot);

  return (
    <Card className="capture-card">
      <div className="capture-state">
        <h2>
          <span className={captureStatusDotClass(capture.phase)} />
          {phaseLabel(capture.phase, settings.recordMode)}
        </h2>
        <p>{sourceLine(capture, active)}</p>
        {shortBuffer && <p className="capture-warning">{shortBuffer}</p>}
      </div>
      {active && <SessionClock startedAt={capture.startedAt} />}
      <div className="capture-actions">
        {active ? (
          <Button
            size="large"
            hint={SHORTCUT}
            icon={<Square fill="currentColor" />}
            onClick={() => stopCapture()}
          >
            End session
          </Button>
        ) : (
          <Button size="large" hint={SHORTCUT} icon={<Play />} onClick={() => setSourcePickerOpen(true)}>
            Choose window & start
          </Button>
        )}
        <Button variant="ghost" size="large" onClick={() => setView("capture")}>
          Capture setup
          <ChevronRight />
        </Button>
      </div>
      {advice && <p className="capture-guidance vl-muted">{advice}</p>}
    </Card>
  );
}

function sourceLine({ phase, message, sourceName }: CaptureStatus, active: boolean): string {
  // Comes before the check for an active session, so an error's message is never hidden behind the
  // source name.
  if (phase === "error") return message ?? "The native capture engine reported an error.";
  if (active) return sourceName ?? "Native capture is running.";
  return "No source is recording. Choose a window or display to start a session.";
}

/**
 * What to do for trades to be recorded. Nothing while the chart is being watched, and nothing when a trade that still
 * reads as open is over or lost: the advice to close it would be wrong.
 */
function guidance(boot: DesktopBootstrap): string | undefined {
  const { phase, chartWatcher } = boot.capture;
  // A stalled capture still gets advice, even though the watcher reports that it is watching.
  if (chartWatcher.phase === "watching" && phase !== "stalled") return;
  if (["error", "post-roll"].includes(phase) && chartWatcher.phase === "trade-open") return;
  return autoWatcherGuidance(boot);
}

/**
 * A component of its own, so that the ticking clock renders again without the rest of the card.
 */
function SessionClock({ startedAt }: { startedAt: string | undefined }) {
  const now = useNow(1000);
  // Milliseconds to seconds: a start 90,000 ms ago gives 90. Without `startedAt` the parse yields
  // NaN, which is handed on to `formatDuration`.
  const elapsed = (now - Date.parse(startedAt ?? "")) / 1000;
  return (
    <div className="capture-clock">
      <span className="vl-muted">Session elapsed</span>
      <strong className="vl-num">{formatDuration(elapsed)}</strong>
    </div>
  );
}
