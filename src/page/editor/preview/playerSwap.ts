import type { PreviewSource } from "./previewSource.ts";

/**
 * A video element shows nothing new while it seeks or loads. So the player has two: while one plays, the other waits
 * at the first frame after the next cut, and at the cut they trade places. This decides; `PreviewPlayer` obeys.
 */

export type Slot = "a" | "b";
export const otherSlot = (slot: Slot): Slot => (slot === "a" ? "b" : "a");

export interface PlayerSwapState {
  /** The visible slot. */
  active: Slot;
  showing?: PreviewSource;
  /** What the other slot holds; "due" when it is wanted now and the visible one stands still for it. */
  standby?: { source: PreviewSource; phase: "loading" | "ready" | "due" };
  playing: boolean;
}

export type PlayerEvent =
  /** Show this now. */
  | { kind: "want"; source: PreviewSource }
  /** The visible element plays on into this source without a jump. */
  | { kind: "run-on"; source: PreviewSource }
  | { kind: "preload"; source: PreviewSource }
  | { kind: "standby-ready" }
  | { kind: "intent"; playing: boolean }
  | { kind: "failed"; slot: Slot };

export type PlayerCommand = { type: "seat" | "retime"; slot: Slot; source: PreviewSource };

type Step = [PlayerSwapState, PlayerCommand?];

const SAME_SEEK_SECONDS = 0.001;

const sameCue = (left: PreviewSource | undefined, right: PreviewSource) =>
  left?.src === right.src &&
  left.rate === right.rate &&
  Math.abs(left.seek - right.seek) <= SAME_SEEK_SECONDS;

const swapped = ({ active, playing }: PlayerSwapState, showing: PreviewSource): Step => [
  { active: otherSlot(active), showing, playing },
];

const isDue = ({ standby }: PlayerSwapState) => standby?.phase === "due";

/** Whether the visible element should be running. */
export const isRolling = (state: PlayerSwapState): boolean => state.playing && !isDue(state);

export function playerSwapReducer(state: PlayerSwapState, event: PlayerEvent): Step {
  const { active, standby } = state;
  switch (event.kind) {
    case "want":
      return want(state, event.source);
    case "run-on":
      return [
        { ...state, showing: event.source },
        { type: "retime", slot: active, source: event.source },
      ];
    case "preload":
      return isDue(state) || sameCue(standby?.source, event.source)
        ? [state]
        : loadStandby(state, event.source, "loading");
    case "standby-ready":
      if (standby?.phase === "due") return swapped(state, standby.source);
      return standby?.phase === "loading" ? [{ ...state, standby: { ...standby, phase: "ready" } }] : [state];
    case "intent":
      // A video that was prepared before the pause is prepared anew: the browser puts one that waits for long to sleep.
      return [{ ...state, playing: event.playing, standby: isDue(state) ? standby : undefined }];
    case "failed":
      return [event.slot === active ? { ...state, showing: undefined } : { ...state, standby: undefined }];
  }
}

function want(state: PlayerSwapState, source: PreviewSource): Step {
  const { active, showing, standby } = state;
  if (standby && sameCue(standby.source, source))
    return standby.phase === "ready"
      ? swapped(state, source)
      : [{ ...state, standby: { source, phase: "due" } }];
  if (showing && showing.src !== source.src) return loadStandby(state, source, "due");
  return [
    { ...state, showing: source, standby: isDue(state) ? undefined : standby },
    { type: "seat", slot: active, source },
  ];
}

const loadStandby = (state: PlayerSwapState, source: PreviewSource, phase: "loading" | "due"): Step => [
  { ...state, standby: { source, phase } },
  { type: "seat", slot: otherSlot(state.active), source },
];
