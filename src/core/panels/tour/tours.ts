/** The guided tours of the two panels; a target is the id of an element of the panel's page. */

export interface TutorialStep {
  /**
   * Goes to the panel together with title and body, so an id renamed in the page has to be renamed
   * here too.
   */
  target: string;
  title: string;
  body: string;
}

/**
 * The order here is the order of the tour, and stored progress is an index into it. With a new
 * step put in front, an account stored at step 1 would see what used to be step 0. Five steps give
 * the indexes 0 to 4, and "next" on 4 completes the tour.
 */
export const OVERLAY_TUTORIAL: readonly TutorialStep[] = [
  {
    target: "statusGroup",
    title: "Your session at a glance",
    body: "Watching means Velmora waits for a trade. Once one is detected, this area shows the symbol, elapsed time, position size, and observed P&L. Open a saved clip from its confirmation.",
  },
  {
    target: "levels",
    title: "Take-profit and stop-loss",
    body: "TP and SL appear when a position is detected. Select a readout to review chart values or enter prices for the overlay. These controls never place or change broker orders.",
  },
  {
    target: "stop",
    title: "End the recording session",
    body: "End session stops watching and recording. If a trade is being recorded, Velmora finishes and saves its clip first. It does not close your market position.",
  },
  {
    target: "gear",
    title: "Adjust the floating controls",
    body: "Open settings to change how much is kept around a trade, return to Velmora, reset this bar’s position, or replay this tutorial.",
  },
  {
    target: "collapse",
    title: "Keep the chart clear",
    body: "Collapse reduces the bar to a small button. Select it to expand again. Drag any empty part of the bar to move it; the controls stay clickable throughout this guide.",
  },
];

/**
 * The tests of the progress rely on these being three steps with "confirm" last. Shortening a tour
 * also touches stored progress: with two steps left, a stored step 2 is out of range and dropped,
 * so even an account that had completed the tour begins again.
 */
export const REGION_TUTORIAL: readonly TutorialStep[] = [
  {
    target: "region",
    title: "Frame the chart",
    body: "The clear rectangle is what your clip shows; what lies around it is recorded, too. Drag inside to move it, drag an edge or corner to resize it, or drag the shaded area to draw a new region.",
  },
  {
    target: "presets",
    title: "Choose a starting shape",
    body: "Full window keeps the source. Desktop, Mobile, and Square create a starting frame for that format. You can still adjust the selection before confirming.",
  },
  {
    target: "confirm",
    title: "Start when the frame is ready",
    body: "Use this region, or Enter, confirms the crop and starts capture. Cancel, or Escape, leaves the session unstarted. Keep the position and live P&L labels visible for Auto detection.",
  },
];
