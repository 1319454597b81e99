import { type HtmlNode, readHtml } from "./html.ts";

/**
 * Rewrites pasted markup in the few elements that the text editor knows. Of any others, such as the cells of a table,
 * the editor would run the texts together, and the content policy refuses the styles in which word processors say bold
 * and italic.
 */

const names = (list: string) => new Set(list.split(/\s+/));

const WITHOUT_TEXT = names(`head script style title noscript template iframe object embed svg math img video
  audio canvas select textarea`);
/** Each begins a line of its own. */
const BLOCKS = names(`address article aside caption center dd details dialog dir div dl dt fieldset figcaption
  figure footer form header hgroup hr legend main nav pre section summary table tr`);
/** Elements by what they become in the editor. */
const RENAMED = new Map([
  ...["ul", "ol", "menu"].map((tag) => [tag, "ul"] as const),
  ...["h1", "h2", "h3", "h4", "h5", "h6"].map((tag) => [tag, "h2"] as const),
  ...["p", "li", "blockquote"].map((tag) => [tag, tag] as const),
]);

interface TextStyle {
  bold?: boolean;
  italic?: boolean;
  href?: string;
  /** Line ends in the markup are kept, as inside `pre`. */
  keepsLines?: boolean;
}

const LINE_END = "\u2028";

export const editorHtml = (pasted: string): string => {
  const html = write(readHtml(pasted, WITHOUT_TEXT), {});
  return html.includes(LINE_END) ? inLines("div", html) : html;
};

const write = (nodes: HtmlNode[], style: TextStyle): string =>
  nodes.map((node) => writeNode(node, style)).join("");

function writeNode(node: HtmlNode, outer: TextStyle): string {
  if (typeof node === "string") return writeText(node, outer);
  const { tag, attributes, children } = node;
  const style = new Map(node.style);
  if (tag === "br") return "<br>";
  const weight = style.get("font-weight") ?? (/^(b|strong)$/.test(tag) ? "bold" : undefined);
  const slant = style.get("font-style") ?? (/^(i|em)$/.test(tag) ? "italic" : undefined);
  const space = style.get("white-space") ?? (tag === "pre" ? "pre" : undefined);
  const inner = write(children, {
    bold: weight ? /^(bold|[6-9]00)/.test(weight) : outer.bold,
    italic: slant ? /^(italic|oblique)/.test(slant) : outer.italic,
    href: attributes.get("href") ?? outer.href,
    keepsLines: space ? /^(pre|break-spaces)/.test(space) : outer.keepsLines,
  });
  if (tag === "td" || tag === "th") return `${inner} `;
  const name =
    RENAMED.get(tag) ??
    (BLOCKS.has(tag) || /^(block|flex|grid)/.test(style.get("display") ?? "") ? "div" : undefined);
  // The editor marks what is copied from it, and by this mark pastes it exactly as it was.
  const slice = attributes.get("data-pm-slice");
  return name ? inLines(name, inner, slice ? ` data-pm-slice="${escapeText(slice)}"` : "") : inner;
}

/** Writes one element for each line. A line end at the very end begins no further line. */
const inLines = (name: string, html: string, attributes = ""): string =>
  html
    .replace(/\u2028$/, "")
    .split(LINE_END)
    .map((line) => `<${name}${attributes}>${line}</${name}>`)
    .join("");

function writeText(text: string, { keepsLines, ...look }: TextStyle): string {
  if (!keepsLines) return writeLine(text, look);
  return text
    .split("\n")
    .map((line) => writeLine(line, look))
    .join(LINE_END);
}

function writeLine(text: string, { bold, italic, href }: TextStyle): string {
  let html = escapeText(text);
  if (!text.trim()) return html;
  if (bold) html = `<strong>${html}</strong>`;
  if (italic) html = `<em>${html}</em>`;
  return href ? `<a href="${escapeText(href)}">${html}</a>` : html;
}

const escapeText = (text: string) => text.replace(/[&<"]/g, (character) => `&#${character.charCodeAt(0)};`);
