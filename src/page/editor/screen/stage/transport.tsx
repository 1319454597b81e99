import { Pause, Play } from "lucide-react";
import { useStore } from "zustand";
import { EM_DASH } from "#model/tradeFigures.ts";
import { IconButton } from "../../../ui/index.ts";
import { playheadCue } from "../../model/playhead.ts";
import { describePlan, formatTimecode, segmentViews } from "../../model/view.ts";
import { describeProxyWait } from "../../preview/segmentProxies.ts";
import {
  useEdit,
  useEditor,
  useOutputSeconds,
  usePlayable,
  usePlayback,
  usePlayheadPercent,
} from "../context.ts";
import { scrub } from "../scrub.ts";
import { useNothingToPlay } from "./useNothingToPlay.ts";

/** The player's controls. They lie over the lower edge of the stage. */
export function Transport() {
  const editor = useEditor();
  const segments = useEdit((state) => state.segments);
  const playing = usePlayback((state) => state.playing);
  const playable = usePlayable();
  const { detail } = useNothingToPlay();
  const total = useOutputSeconds();
  const boundaries = segmentViews(segments).slice(1);
  return (
    <div className="ce-transport">
      <div className="ce-rail" data-axis onPointerDown={(press) => scrub(press, editor)}>
        <RailFill />
        <svg viewBox="0 0 100 1" preserveAspectRatio="none" aria-hidden="true">
          <path d={boundaries.map(({ startPercent }) => `M${startPercent} 0v1`).join("")} />
        </svg>
      </div>
      <div className="ce-transport-row">
        <IconButton
          label={playing ? "Pause" : "Play"}
          variant="secondary"
          size="small"
          round
          disabledReason={playable ? undefined : detail}
          onClick={() => editor.playback.toggle()}
        >
          {playing ? <Pause fill="currentColor" /> : <Play fill="currentColor" />}
        </IconButton>
        <span className="ce-time">
          <PlayheadTime /> / {formatTimecode(total)}
        </span>
        <SpeedPill />
        <span className="ce-space" />
        <SourceTime />
      </div>
    </div>
  );
}

/** Under the stage: what the cut makes of the recording. */
export function PlanSummary() {
  const segments = useEdit((state) => state.segments);
  const sourceDurationSeconds = useEdit((state) => state.sourceDurationSeconds);
  return <p className="ce-summary vl-truncate">{describePlan({ segments, sourceDurationSeconds })}</p>;
}

function RailFill() {
  const percent = usePlayheadPercent();
  return (
    <>
      <span className="ce-rail-fill" style={{ scale: `${percent / 100} 1` }} />
      <span className="ce-rail-knob" style={{ translate: `${percent}%` }} />
    </>
  );
}

export function PlayheadTime() {
  return <b>{useEdit((state) => formatTimecode(state.playheadOutputSeconds))}</b>;
}

function SourceTime() {
  const timecode = useEdit((state) => formatTimecode(playheadCue(state)?.sourceSeconds));
  return <span className="ce-time">source {timecode}</span>;
}

function SpeedPill() {
  const { playback, proxies } = useEditor();
  const speed = useEdit((state) => playheadCue(state)?.segment)?.speed;
  const { queue } = useStore(proxies.store);
  const { source } = playback;
  const rate = source?.awaited ? source.rate : speed;
  return (
    <span
      className="ce-speed-pill"
      title={
        source?.awaited &&
        "The player cannot go this fast, so the preview is running slower than the export will. The export itself is unaffected."
      }
    >
      <b>{rate === undefined ? EM_DASH : `${rate}x`}</b>
      {describeProxyWait(queue, source, speed)}
    </span>
  );
}
