import type { CSSProperties } from "react";
import { useScreen } from "../context.ts";

const AUTO_EDIT_PHASE_LINES = { market: "Reading the market…", planning: "Planning…" };
const BARS = [0, 1, 2, 3, 4, 5];
const BLOCKS = [0, 1, 2, 3];

const staggered = (steps: number[]) =>
  steps.map((step) => <i key={step} style={{ "--step": step } as CSSProperties} />);
const takeFocus = (overlay: HTMLDivElement | null) => overlay?.focus({ preventScroll: true });

/** Covers the editor, and takes its presses and keys, while the core plans. */
export function AutoEditOverlay() {
  const run = useScreen((state) => state.autoEditRun);
  if (!run) return null;
  return (
    <div
      ref={takeFocus}
      className="ce-overlay"
      role="status"
      aria-busy
      tabIndex={-1}
      onKeyDown={(event) => event.key === "Tab" && event.preventDefault()}
    >
      <div className="ce-loader-bars" aria-hidden>
        {staggered(BARS)}
      </div>
      <div className="ce-loader-rail" aria-hidden>
        {staggered(BLOCKS)}
      </div>
      <strong>Generating edits…</strong>
      <p className="vl-muted">{run.phase && AUTO_EDIT_PHASE_LINES[run.phase]}</p>
    </div>
  );
}
