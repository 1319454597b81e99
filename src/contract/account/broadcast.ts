/*
 * Validates an e-mail as a tree: a document holds sections, sections hold blocks, and most blocks
 * hold styled runs of text. Each level has its own limits, and a last step adds up the whole tree
 * with `broadcastTotals`. That step is needed because the local limits multiply: 12 sections of 40
 * buttons would pass them with 480 links, against the 30 allowed.
 */
import { z } from "zod";

/** The structured e-mail that the staff console composes, previews and sends. */

export const BROADCAST_LIMITS = {
  subject: 150,
  preheader: 200,
  sections: 12,
  sectionHeading: 120,
  blocks: 40,
  bullets: 30,
  buttonLabel: 60,
  blockChars: 5000,
  totalChars: 50_000,
  links: 30,
} as const;

const broadcastUrl = z
  .string()
  .min(1)
  .max(2000)
  .regex(/^(https:\/\/|mailto:)/, "Links must be an https address or a mailto address.");

// biome-ignore lint/suspicious/noControlCharactersInRegex: a tab is the one control character a run may hold
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000a-\u001f\u007f]/;

/** A stretch of text with one style. */
const inlineRunSchema = z.object({
  text: z
    .string()
    .max(BROADCAST_LIMITS.blockChars)
    .refine((text) => !CONTROL_CHARACTERS.test(text), "Text cannot contain control characters."),
  bold: z.boolean().optional(),
  italic: z.boolean().optional(),
  link: broadcastUrl.optional(),
});
export type InlineRun = z.infer<typeof inlineRunSchema>;

/**
 * The 5000 characters apply to each run, so 200 runs could reach 1,000,000; the document total is
 * what stops them.
 */
const runs = z.array(inlineRunSchema).min(1).max(200);

/**
 * A new kind of block that keeps its text outside `runs` also needs a branch in `broadcastTotals`,
 * or its text and links go uncounted.
 */
const broadcastBlockSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("paragraph"), runs }),
  z.object({ type: z.literal("heading"), text: z.string().min(1).max(BROADCAST_LIMITS.sectionHeading) }),
  z.object({ type: z.literal("bullets"), items: z.array(runs).min(1).max(BROADCAST_LIMITS.bullets) }),
  z.object({
    type: z.literal("button"),
    label: z.string().min(1).max(BROADCAST_LIMITS.buttonLabel),
    url: broadcastUrl,
  }),
  z.object({ type: z.literal("notice"), runs }),
  z.object({ type: z.literal("quote"), runs }),
]);
export type BroadcastBlock = z.infer<typeof broadcastBlockSchema>;

const broadcastSectionSchema = z.object({
  heading: z.string().max(BROADCAST_LIMITS.sectionHeading).optional(),
  blocks: z.array(broadcastBlockSchema).min(1).max(BROADCAST_LIMITS.blocks),
});

export const broadcastDocumentSchema = z
  .object({
    subject: z
      .string()
      .min(1)
      .max(BROADCAST_LIMITS.subject)
      .regex(/^[^\r\n]*$/, "A subject cannot span more than one line."),
    preheader: z.string().max(BROADCAST_LIMITS.preheader).optional(),
    /** A service notice: no unsubscribe link, and it also reaches those who declined marketing e-mail. */
    essential: z.boolean(),
    sections: z.array(broadcastSectionSchema).min(1).max(BROADCAST_LIMITS.sections),
  })
  .superRefine((document, context) => {
    // The two totals are checked independently, so one document can collect both refusals,
    // characters first.
    const { characters, links } = broadcastTotals(document);
    const refuse = (message: string) => context.addIssue({ code: "custom", path: ["sections"], message });
    if (characters > BROADCAST_LIMITS.totalChars)
      refuse(`A message can hold ${BROADCAST_LIMITS.totalChars} characters.`);
    if (links > BROADCAST_LIMITS.links) refuse(`A message can hold ${BROADCAST_LIMITS.links} links.`);
  });
export type BroadcastDocument = z.infer<typeof broadcastDocumentSchema>;

/** What counts against the document's limits; subject and preheader do not. */
export function broadcastTotals(document: Pick<BroadcastDocument, "sections">): {
  characters: number;
  links: number;
} {
  const blocks = document.sections.flatMap((section) => section.blocks);
  const allRuns = blocks.flatMap((block) => {
    // Covers paragraph, notice and quote. Bullets hold one list of runs per item and are flattened
    // by one level; headings and buttons have no runs and are counted further down.
    if ("runs" in block) return block.runs;
    return block.type === "bullets" ? block.items.flat() : [];
  });
  // Blocks without a text of their own add an empty string, which counts as zero. Link addresses
  // are left out of the sum.
  const texts = [
    ...document.sections.map((section) => section.heading ?? ""),
    ...allRuns.map((run) => run.text),
    ...blocks.map((block) =>
      block.type === "heading" ? block.text : block.type === "button" ? block.label : "",
    ),
  ];
  // Length is in UTF-16 units, so many emoji count as two. A section headed "News" with a linked
  // run "Read" and a button "Go" gives 4 + 4 + 2 = 10 characters and 2 links.
  return {
    characters: texts.reduce((sum, text) => sum + text.length, 0),
    links:
      allRuns.filter((run) => run.link).length + blocks.filter((block) => block.type === "button").length,
  };
}
