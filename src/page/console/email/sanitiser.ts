import { isBroadcastLink } from "./draft.ts";
import { type HtmlNode, readHtml } from "./html.ts";

/** Of the markup that the service rendered, keeps only what can run nothing and load nothing. */

export type SafeNode = string | SafeElement;

interface SafeElement {
  tag: string;
  attributes: Record<string, string>;
  /** In the order written: a later one can undo an earlier. */
  style: [property: string, value: string][];
  children: SafeNode[];
}

const names = (list: string) => new Set(list.split(/\s+/));

const EMAIL_ALLOWED_TAGS = names(`p div span br hr h1 h2 h3 h4 strong b em i u small a ul ol li blockquote
  table thead tbody tfoot tr td th center`);
/** These go with all that is inside them; any other unknown element leaves its content behind. */
const EMAIL_DROPPED_TAGS =
  names(`script style head title meta link base iframe frame frameset object embed applet
  noscript template form input select option textarea button svg math img video audio source canvas`);
const ALLOWED_ATTRIBUTES = names("colspan rowspan align valign");
const ALLOWED_STYLE_PROPERTIES = names(`color background background-color font-family font-size font-style
  font-weight letter-spacing line-height text-align text-decoration text-transform vertical-align border border-top
  border-right border-bottom border-left border-color border-radius border-collapse border-spacing margin margin-top
  margin-right margin-bottom margin-left padding padding-top padding-right padding-bottom padding-left width
  max-width min-width height opacity white-space`);

/** `image-set("…")` and its kin load a picture without the word "url". */
const UNSAFE_STYLE_VALUE = /(url|expression|image-set|image|src)\s*\(|@import|javascript:|[<\\]/i;
const MAX_STYLE_VALUE = 120;
const MAX_ATTRIBUTE_VALUE = 200;

export const sanitizeEmailHtml = (html: string): SafeNode[] =>
  readHtml(html, EMAIL_DROPPED_TAGS).flatMap(sanitize);

function sanitize(node: HtmlNode): SafeNode[] {
  if (typeof node === "string") return [node];
  const { tag } = node;
  const children = node.children.flatMap(sanitize);
  const href = node.attributes.get("href")?.trim() ?? "";
  if (!EMAIL_ALLOWED_TAGS.has(tag) || (tag === "a" && !isBroadcastLink(href))) return children;

  const attributes: Record<string, string> = tag === "a" ? { href } : {};
  for (const [name, value] of node.attributes)
    if (ALLOWED_ATTRIBUTES.has(name)) attributes[name] = value.slice(0, MAX_ATTRIBUTE_VALUE);
  const style = node.style.filter(
    ([property, value]) =>
      ALLOWED_STYLE_PROPERTIES.has(property) &&
      value !== "" &&
      value.length <= MAX_STYLE_VALUE &&
      !UNSAFE_STYLE_VALUE.test(value),
  );
  return [{ tag, attributes, style, children }];
}
