/*
 * Supplies the texts of the welcome slides in the order they are shown, and the rule that turns a
 * requested move into a slide index. The carousel picks the picture for a slide by its id and
 * sends its moves through welcomeStep.
 */
import { clamp } from "#model/clamp.ts";

export interface WelcomeSlide {
  /**
   * A new id also needs an entry in the carousel's DEMOS, or that file no longer compiles.
   */
  id: "capture" | "detection" | "editor" | "journal" | "sharing";
  eyebrow: string;
  title: string;
  description: string;
  /**
   * The two texts of a slide must differ, since the carousel uses them as React keys.
   */
  details: [string, string];
}

export const WELCOME_SLIDES: readonly WelcomeSlide[] = [
  {
    id: "capture",
    eyebrow: "YOUR TRADING WINDOW",
    title: "Your best trades deserve a replay.",
    description: "Choose a trading window, start a session, and keep the moments worth reviewing.",
    details: ["Capture a window or your display", "Bring your camera and commentary"],
  },
  {
    id: "detection",
    eyebrow: "AUTOMATIC TRADE CAPTURE",
    title: "Trade first. Clips follow.",
    description: "Velmora detects the start and end of a trade, then brings the action together in a clip.",
    details: ["Entry and exit, connected", "Your trade details alongside the recording"],
  },
  {
    id: "editor",
    eyebrow: "MAKE IT YOURS",
    title: "A great trade. Your own cut.",
    description:
      "Trim the timeline, find the moments with Auto Edit, and frame your clip for wherever you share.",
    details: ["Desktop, mobile and square formats", "Custom layouts for your own style"],
  },
  {
    id: "journal",
    eyebrow: "EVERY CLIP TELLS A STORY",
    title: "See the trader you’re becoming.",
    description:
      "Your completed clips become a trading journal. Follow your results and go from a number straight to the trade behind it.",
    details: ["Performance from your recorded clips", "Charts, a calendar and recent trades"],
  },
  {
    id: "sharing",
    eyebrow: "READY FOR YOUR AUDIENCE",
    title: "A trade worth taking. A clip worth sharing.",
    description: "Export a polished clip, post it to your Velmora profile, and share a link to the trade.",
    details: ["Choose your export quality", "Keep your best trades together"],
  },
];

/** The slide a move ends on: moves stop at the first and the last and never wrap around. */
export function welcomeStep(current: number, requested: number, slides: number): number {
  // Comes first, because without slides the upper bound below would be -1.
  if (slides <= 0) return 0;
  // Covers infinities as well as NaN: they keep the current slide instead of jumping to an end.
  if (!Number.isFinite(requested)) return current;
  // With five slides, 3.9 gives 3, 5 gives 4 and -4 gives 0.
  return clamp(Math.trunc(requested), 0, slides - 1);
}
