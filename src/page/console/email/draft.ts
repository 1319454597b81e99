import type { JSONContent } from "@tiptap/react";
import type { BroadcastBlock, BroadcastDocument, InlineRun } from "#contract/account/broadcast.ts";

/** A message as it is being written, and how it becomes the document that the service renders. */

export interface BroadcastDraft {
  subject: string;
  preheader: string;
  essential: boolean;
  sections: SectionDraft[];
}

export interface SectionDraft {
  /** Stays with the section when it moves. */
  id: string;
  heading: string;
  body: JSONContent;
  notice: string;
  buttonLabel: string;
  buttonUrl: string;
}

export const emptySectionDraft = (): SectionDraft => ({
  id: crypto.randomUUID(),
  heading: "",
  body: { type: "doc", content: [{ type: "paragraph" }] },
  notice: "",
  buttonLabel: "",
  buttonUrl: "",
});

export const emptyDraft = (): BroadcastDraft => ({
  subject: "",
  preheader: "",
  essential: false,
  sections: [emptySectionDraft()],
});

export function moveSection(sections: SectionDraft[], position: number, step: -1 | 1): SectionDraft[] {
  const [moved, neighbour] = [sections[position], sections[position + step]];
  return moved && neighbour ? sections.with(position, neighbour).with(position + step, moved) : sections;
}

/** Whether a message may link to the address. Nothing but these two kinds opens in a mail client. */
export const isBroadcastLink = (address: string): boolean => /^(https:\/\/|mailto:)\S/.test(address.trim());

export function draftToDocument({
  subject,
  preheader,
  essential,
  sections,
}: BroadcastDraft): BroadcastDocument {
  return {
    subject: subject.trim(),
    ...(preheader.trim() && { preheader: preheader.trim() }),
    essential,
    sections: sections.map(sectionFromDraft),
  };
}

function sectionFromDraft(section: SectionDraft): BroadcastDocument["sections"][number] {
  const [heading, notice] = [section.heading.trim(), section.notice.trim()];
  const [label, url] = [section.buttonLabel.trim(), section.buttonUrl.trim()];
  const blocks = (section.body.content ?? []).flatMap((node) => blockOf(node) || []);
  if (notice) blocks.push({ type: "notice", runs: [{ text: cleanText(notice) }] });
  // Half a button is kept, so that the check can name what it lacks.
  if (label || url) blocks.push({ type: "button", label, url });
  return { ...(heading && { heading }), blocks };
}

function blockOf(node: JSONContent): BroadcastBlock | false {
  if (node.type === "bulletList" || node.type === "orderedList") {
    const items = (node.content ?? []).map(runsOf).filter((runs) => runs.length > 0);
    return items.length > 0 && { type: "bullets", items };
  }
  const runs = runsOf(node);
  if (node.type === "heading") {
    const text = runs
      .map((run) => run.text)
      .join("")
      .trim();
    return text !== "" && { type: "heading", text };
  }
  return runs.length > 0 && { type: node.type === "blockquote" ? "quote" : "paragraph", runs };
}

/** The text inside a node, as one run for each stretch of the same style, without blanks at the two ends. */
function runsOf(node: JSONContent): InlineRun[] {
  const runs: InlineRun[] = [];
  for (const run of leavesOf(node)) {
    const last = runs.at(-1);
    if (last && last.bold === run.bold && last.italic === run.italic && last.link === run.link)
      last.text += run.text;
    else runs.push(run);
  }
  const [first, last] = [runs[0], runs.at(-1)];
  if (first) first.text = first.text.trimStart();
  if (last) last.text = last.text.trimEnd();
  return runs.filter((run) => run.text !== "");
}

function leavesOf(node: JSONContent): InlineRun[] {
  if (node.type === "hardBreak") return [{ text: " " }];
  if (node.text === undefined)
    return (node.content ?? []).flatMap((child, index) =>
      // Two lines of the editor must not run together into one word.
      index > 0 && child.content ? [{ text: " " }, ...leavesOf(child)] : leavesOf(child),
    );
  const mark = (type: string) => node.marks?.find((one) => one.type === type);
  const href: unknown = mark("link")?.attrs?.href;
  const link = typeof href === "string" ? href.trim() : "";
  return [
    {
      text: cleanText(node.text),
      ...(mark("bold") && { bold: true }),
      ...(mark("italic") && { italic: true }),
      ...(link && { link }),
    },
  ];
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
const cleanText = (text: string) => text.replace(/[\u0000-\u001f\u007f]/g, " ");
