/*
 * Draws the top bar: the engine's status, the tutorial replay, the settings button and one session
 * button. Status and session state both come from the store's `boot`, and there is no bar until
 * that holds an engine. While a capture is active the session button stops it; otherwise it opens
 * the source picker, so a press on "Start session" does not itself begin recording.
 */
import { Circle, SlidersHorizontal, Square } from "lucide-react";
import type { NativeEngineStatus } from "#contract/capture.ts";
import { TutorialReplayButton } from "../guides/tours/index.ts";
import { isCaptureActive, platformLabelOf, useVelmoraStore } from "../store/index.ts";
import { Button, classes, IconButton, Tooltip } from "../ui/index.ts";
import "./topbar.css";

/**
 * Other health values have no entry and fall back to the pulsing dot in the status below.
 */
const ENGINE_DOTS: Partial<Record<NativeEngineStatus["health"], string>> = {
  ready: "vl-dot--ready",
  error: "vl-dot--error",
};

export function Topbar() {
  const engine = useVelmoraStore((state) => state.boot?.nativeEngine);
  const platform = useVelmoraStore(platformLabelOf);
  const active = useVelmoraStore((state) => isCaptureActive(state.boot));
  const { setSourcePickerOpen, stopCapture, closeEditor, setView } = useVelmoraStore.getState();
  // Has to stay below the hooks, which React needs in the same order on each render.
  if (!engine) return null;

  const label = engineLabel(engine, platform);
  return (
    <header className="topbar">
      <div className="topbar-drag" />
      <Tooltip text={label} names>
        <div className="engine-status" role="status">
          <span className={classes("vl-dot", ENGINE_DOTS[engine.health] ?? "vl-dot--active vl-dot--pulse")} />
          <span className="vl-truncate">{label}</span>
        </div>
      </Tooltip>
      <div className="topbar-actions">
        <TutorialReplayButton />
        <IconButton
          label="Open settings"
          onClick={() => {
            // `Workspace` shows an open clip in front of the current view, so the editor is closed
            // before the settings are chosen.
            closeEditor();
            setView("settings");
          }}
        >
          <SlidersHorizontal />
        </IconButton>
        {active ? (
          <Button variant="danger" icon={<Square fill="currentColor" />} onClick={stopCapture}>
            End session
          </Button>
        ) : (
          <Button
            variant="primary"
            icon={<Circle fill="currentColor" />}
            data-tour="overview-start"
            onClick={() => setSourcePickerOpen(true)}
          >
            Start session
          </Button>
        )}
      </div>
    </header>
  );
}

/**
 * The engine's own message counts only when it is not ready. With the platform "macOS", ready
 * gives "macOS engine ready" even if a message is present, and an error without a message gives
 * "macOS engine error".
 */
function engineLabel({ health, message }: Pick<NativeEngineStatus, "health" | "message">, platform: string) {
  return health === "ready" || !message ? `${platform} engine ${health}` : message;
}
