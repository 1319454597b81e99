import type { ClipTemplate } from "#model/clip.ts";

export interface TemplateDetails {
  id: ClipTemplate;
  label: string;
  eyebrow: string;
  description: string;
  format: "16:9" | "9:16" | "1:1";
}

/** The editing strategies, in the order offered. */
export const templateDetails: readonly TemplateDetails[] = [
  {
    id: "clean",
    label: "Clean chart",
    eyebrow: "Focused",
    description: "A crisp chart-first edit with a subtle entry, exit and P&L reveal.",
    format: "16:9",
  },
  {
    id: "vertical",
    label: "Vertical punch",
    eyebrow: "Fast-paced",
    description: "Hook-first cuts, tighter zooms and a bold result card for Reels and TikTok.",
    format: "9:16",
  },
  {
    id: "story",
    label: "Trade story",
    eyebrow: "Narrative",
    description: "Opens on the closest call, jumps to entry, then builds to the exit.",
    format: "9:16",
  },
  {
    id: "square",
    label: "Square post",
    eyebrow: "Feed-ready",
    description:
      "Crops to a square from the right edge, so the price axis and the position label stay in frame.",
    format: "1:1",
  },
];
