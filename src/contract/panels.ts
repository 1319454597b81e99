import type { PnlUnit, Side } from "#model/clip.ts";
import type { Rect, Size } from "#model/geometry.ts";

/**
 * What the core and the pages of its two panels say to each other. A page tells the core by console lines that begin
 * with one of the prefixes; the core answers by calling the page's update function with the whole state.
 */

/** JSON follows each prefix, but for `tutorial`, which the bare action follows. */
export const OVERLAY_LINES = {
  rect: "velmora-overlay:rect:",
  drag: "velmora-overlay:drag:",
  intent: "velmora-overlay:intent:",
  tutorial: "velmora-overlay:tutorial:",
} as const;
export const REGION_LINES = {
  drag: "velmora-region:drag:",
  intent: "velmora-region:intent:",
  tutorial: "velmora-region:tutorial:",
} as const;

export const TUTORIAL_ACTIONS = ["next", "previous", "skip", "replay"] as const;
export type TutorialAction = (typeof TUTORIAL_ACTIONS)[number];

/** One step of a panel's guided tour. */
export interface TutorialModel {
  /** The id of the page element that the step is about. */
  target: string;
  title: string;
  body: string;
  /** Counted from 0. */
  step: number;
  total: number;
  /** Why the last step could not be remembered. */
  persistenceError?: string;
}

/** Prices the trader typed for the trade that is open. */
export interface TypedLevels {
  entryPrice?: number;
  takeProfitPrice?: number;
  stopLossPrice?: number;
}

export interface OverlayLevels {
  /** Amounts as text. */
  takeProfit?: string;
  stopLoss?: string;
  source: "chart" | "manual";
  canEdit: boolean;
  entryPrice?: number;
  direction?: Side;
  quantity?: number;
  instrumentLabel?: string;
  /** Whether a price of this instrument has a value in money. */
  computable?: boolean;
  pointValue?: number;
  tickSize?: number;
  currency?: PnlUnit;
  manual?: TypedLevels;
}

/** What the status pill shows. */
export interface OverlayViewModel {
  state: "saved" | "processing" | "error" | "stalled" | "in-trade" | "watching";
  title: string;
  fullTitle?: string;
  detail: string;
  tone: "neutral" | "active" | "success" | "error";
  metrics?: { quantity?: string; pnl?: string; pnlDirection?: "up" | "down" | "flat" };
  levels: OverlayLevels;
  controls: { canStop: boolean; preRollSeconds?: number; postRollSeconds?: number };
  clipId?: string;
  /** Epoch milliseconds from which the pill's clock counts, and what it measures. */
  elapsedSinceMs?: number;
  elapsedLabel?: "Capturing" | "In trade";
  tradeStartedAtMs?: number;
  /** Nothing is to be shown. */
  hidden?: true;
  /** Why the last typed levels were refused. */
  levelsNotice?: string;
}

export type OverlayGroup =
  | { id: "status"; items: ("dot" | "clock" | "title" | "quantity" | "pnl")[] }
  | { id: "levels"; items: ["tp", "sl"] }
  | { id: "controls"; items: ["stop", "gear", "collapse"] };

export interface OverlayPageUpdate extends OverlayViewModel {
  groups: OverlayGroup[];
  collapsed: boolean;
  settingsOpen: boolean;
  levelsOpen: boolean;
  tutorial: TutorialModel | null;
}

/** What the trader asks for on the pill. */
export type OverlayIntent =
  | { type: "stop" | "open-app" | "reset-position" }
  | { type: "open-settings" | "close-settings" | "open-levels" | "close-levels" }
  | { type: "set-levels"; mode: "auto" }
  | {
      type: "set-levels";
      mode: "manual";
      entryPrice: number;
      takeProfitPrice?: number;
      stopLossPrice?: number;
    }
  | { type: "set-pre-roll" | "set-post-roll"; seconds: number }
  | { type: "open-clip"; clipId?: string }
  | { type: "collapse"; collapsed: boolean };

/** Positions in page pixels, which are the points of the screen. */
export interface OverlayDrag {
  phase: "start" | "move" | "end";
  x: number;
  y: number;
}

export const CAPTURE_REGION_PRESETS = ["full", "desktop-16-9", "mobile-9-16", "square-1-1"] as const;
export type CaptureRegionPreset = (typeof CAPTURE_REGION_PRESETS)[number];

export const REGION_HANDLES = ["nw", "n", "ne", "e", "se", "s", "sw", "w"] as const;
export type RegionHandle = (typeof REGION_HANDLES)[number];
/** What a press in the region picker begins; "draw" makes a new rectangle. */
export type RegionGesture = RegionHandle | "move" | "draw";

export interface RegionPageUpdate {
  rect: Rect;
  size: Size;
  /** The part of the page that a display shows: the buttons stay within it. */
  inSight: Rect;
  preset: CaptureRegionPreset;
  presets: { id: CaptureRegionPreset; label: string }[];
  sizeLabel: string;
  ratioLabel: string;
  dragging: boolean;
  tutorial: TutorialModel | null;
}

export type RegionIntent = { type: "confirm" | "cancel" } | { type: "preset"; preset: CaptureRegionPreset };
export type RegionDrag =
  | { phase: "start"; gesture: RegionGesture; x: number; y: number }
  | { phase: "move"; x: number; y: number }
  | { phase: "end" };
