/*
 * Renders a broadcast for one reader, as HTML and as plain text. The sections are first flattened
 * into one list of blocks, and both renderings walk that list, so their content and order agree.
 * Text from the document or the account is escaped on its way into the HTML and stays as written
 * in the plain part.
 */
import type { BroadcastBlock, BroadcastDocument, InlineRun } from "#contract/account/broadcast.ts";
import type { BroadcastPreview } from "#contract/account/staffAnswers.ts";
import { escapeHtml } from "#core/common/index.ts";
import type { Account } from "../accounts.ts";

/** A broadcast as its HTML part and its plain-text part. */
export function renderBroadcast(document: BroadcastDocument, reader: Account): BroadcastPreview {
  const { subject, preheader, essential, sections } = document;
  const greeting = `Hi ${reader.first_name ?? "there"},`;
  // An essential message is sent whatever the reader's marketing choice, so its footer offers no
  // way to unsubscribe.
  const footer = essential
    ? `This is a service notice about your Velmora account, ${reader.email}.`
    : `Sent to ${reader.email}. Unsubscribe at https://velmora.app/unsubscribe`;
  // A section's heading becomes an ordinary heading block, which spares both renderers from
  // knowing about sections. A section without one adds just its blocks.
  const blocks = sections.flatMap(({ heading, blocks }): BroadcastBlock[] =>
    heading ? [{ type: "heading", text: heading }, ...blocks] : blocks,
  );
  return {
    subject,
    preheader,
    text: [greeting, ...blocks.map(plainText), `--\n${footer}`].join("\n\n"),
    html: `<!doctype html>
<html><head><meta charset="utf-8"><title>${escapeHtml(subject)}</title><style>body { margin: 0 }</style></head><body>
<table style="width: 100%; background-color: #f3f3f5; padding: 24px 12px; font-family: Helvetica, Arial, sans-serif"><tr><td align="center">
<div style="max-width: 560px; padding: 28px; border-radius: 10px; background-color: #ffffff; color: #1c1d21; font-size: 15px; line-height: 1.55; text-align: left">
<p style="margin: 0 0 20px; color: #c9342b; font-size: 18px; font-weight: 700">Velmora</p>
<p>${escapeHtml(greeting)}</p>
${blocks.map(markup).join("\n")}
</div>
<p style="color: #62666e; font-size: 12px">${escapeHtml(footer)}</p>
</td></tr></table></body></html>`,
  };
}

/**
 * A new block type needs a case here, and one in plainText too unless it carries runs like a
 * paragraph.
 */
function markup(block: BroadcastBlock): string {
  switch (block.type) {
    case "heading":
      return `<h2 style="margin: 24px 0 8px; font-size: 19px">${escapeHtml(block.text)}</h2>`;
    case "paragraph":
      return `<p>${runsMarkup(block.runs)}</p>`;
    case "bullets":
      return `<ul>${block.items.map((runs) => `<li>${runsMarkup(runs)}</li>`).join("")}</ul>`;
    case "quote":
      return `<blockquote style="margin: 16px 0; padding-left: 14px; border-left: 3px solid #d7d8dc">${runsMarkup(block.runs)}</blockquote>`;
    case "notice":
      return `<p style="padding: 12px 14px; border-radius: 6px; background-color: #fff4de">${runsMarkup(block.runs)}</p>`;
    case "button":
      return `<p style="margin: 28px 0"><a href="${escapeHtml(block.url)}" style="padding: 11px 18px; border-radius: 6px; background-color: #c9342b; color: #ffffff; font-weight: 700; text-decoration: none">${escapeHtml(block.label)}</a></p>`;
  }
}

function runsMarkup(runs: InlineRun[]): string {
  // The text is escaped before any tag is wrapped round it; the other way round, the tags
  // themselves would be escaped. A run that is bold, italic and linked ends up with the link
  // outermost and the bold innermost.
  const styled = runs.map(({ text, bold, italic, link }) => {
    let html = escapeHtml(text);
    if (bold) html = `<strong>${html}</strong>`;
    if (italic) html = `<em>${html}</em>`;
    return link ? `<a href="${escapeHtml(link)}">${html}</a>` : html;
  });
  return styled.join("");
}

/**
 * Bold and italic are dropped here, and a link's target follows its text in parentheses.
 */
function plainText(block: BroadcastBlock): string {
  const line = (runs: InlineRun[]) =>
    runs.map(({ text, link }) => (link ? `${text} (${link})` : text)).join("");
  if (block.type === "heading") return block.text.toUpperCase();
  if (block.type === "button") return `${block.label}: ${block.url}`;
  if (block.type === "bullets") return block.items.map((runs) => `- ${line(runs)}`).join("\n");
  // Paragraphs, quotes and notices arrive here. The parentheses matter: without them the line
  // would join only the empty branch, and a quote would come out as its bare mark.
  return (block.type === "quote" ? "> " : "") + line(block.runs);
}
