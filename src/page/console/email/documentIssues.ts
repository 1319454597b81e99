import type { z } from "zod";
import { type BroadcastDocument, broadcastDocumentSchema } from "#contract/account/broadcast.ts";
import { formatCount } from "../formats.ts";

interface DocumentIssue {
  /** Where, in words: "Section 2, block 1, button link". */
  path: string;
  message: string;
}

const MISSING_CONTENT: [place: RegExp, sentence: string][] = [
  [/^Subject$/, "A message needs a subject."],
  [/^Sections$/, "A message needs at least one section."],
  [/ blocks$/, "This section has nothing in it."],
  [/button link$/, "A button needs an https link."],
  [/button label$/, "A button needs a label."],
];

/** What keeps a document from being sent: the first problem of each place. */
export function validateDocument(document: BroadcastDocument): DocumentIssue[] {
  const issues = new Map<string, DocumentIssue>();
  for (const issue of broadcastDocumentSchema.safeParse(document).error?.issues ?? []) {
    const path = labelForPath(issue.path);
    const message = friendlyMessage(path, issue);
    if (!issues.has(path)) issues.set(path, { path, message });
  }
  return [...issues.values()];
}

function labelForPath([field, sectionIndex, part, blockIndex, member, ...deeper]: PropertyKey[]): string {
  if (field === undefined) return "This message";
  if (field !== "sections")
    return { subject: "Subject", preheader: "Preheader" }[String(field)] ?? String(field);
  if (typeof sectionIndex !== "number") return "Sections";
  const section = `Section ${sectionIndex + 1}`;
  if (part === "heading") return `${section} heading`;
  if (part !== "blocks") return section;
  if (typeof blockIndex !== "number") return `${section} blocks`;

  const block = `${section}, block ${blockIndex + 1}`;
  const link = deeper.includes("link") ? ", link" : "";
  switch (member) {
    case "url":
      return `${block}, button link`;
    case "label":
      return `${block}, button label`;
    case "text":
    case "runs":
      return block + (link || " text");
    case "items":
      return typeof deeper[0] === "number" ? `${block}, bullet ${deeper[0] + 1}${link}` : `${block} bullets`;
    default:
      return block;
  }
}

function friendlyMessage(place: string, issue: z.core.$ZodIssue): string {
  if (issue.code === "too_small")
    return MISSING_CONTENT.find(([where]) => where.test(place))?.[1] ?? issue.message;
  if (issue.code !== "too_big") return issue.message;
  const unit =
    issue.origin === "string" ? "characters" : (/(blocks|bullets)$/.exec(place)?.[0] ?? "changes of style");
  return `At most ${formatCount(Number(issue.maximum))} ${unit} fit here.`;
}
