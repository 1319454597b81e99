import type { ClipTemplate } from "#model/clip.ts";

export interface TemplateDetails {
  id: ClipTemplate;
  label: string;
  eyebrow: string;
  description: string;
  format: "16:9" | "9:16" | "1:1";
}

/** The editing strategies, in the order offered: which shape an export has without a layout, and how the chart lies in it. */
export const templateDetails: readonly TemplateDetails[] = [
  {
    id: "clean",
    label: "Clean chart",
    eyebrow: "Landscape",
    description: "Shows the whole chart in a landscape frame.",
    format: "16:9",
  },
  {
    id: "vertical",
    label: "Vertical punch",
    eyebrow: "Portrait",
    description: "Shows the whole chart across a portrait frame, with black above and below it.",
    format: "9:16",
  },
  {
    id: "story",
    label: "Trade story",
    eyebrow: "Portrait, filled",
    description: "Fills a portrait frame from the chart's right edge, where its latest bars are.",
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
