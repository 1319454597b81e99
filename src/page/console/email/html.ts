import { type DefaultTreeAdapterTypes, parse } from "parse5";

/**
 * Markup as a plain tree. The browser's own parser is of no use here: under the page's content policy it reports every
 * style as a violation.
 */

export type HtmlNode = string | HtmlElement;

interface HtmlElement {
  tag: string;
  attributes: Map<string, string>;
  /** The declarations of its style attribute, in their order. */
  style: [property: string, value: string][];
  children: HtmlNode[];
}

/** Elements nested deeper become neighbours of their parent, so that no walk through the tree runs out of stack. */
const MAX_DEPTH = 100;

/** A document's nodes, without the elements of these names and all that is inside them. */
export function readHtml(markup: string, without: ReadonlySet<string>): HtmlNode[] {
  const top: HtmlNode[] = [];
  const unread: { node: DefaultTreeAdapterTypes.Node; siblings: HtmlNode[]; depth: number }[] = [];
  const read = (parent: DefaultTreeAdapterTypes.ParentNode, siblings: HtmlNode[], depth: number) => {
    for (const node of parent.childNodes.toReversed()) unread.push({ node, siblings, depth });
  };

  read(parse(markup), top, 0);
  for (let next = unread.pop(); next; next = unread.pop()) {
    const { node, siblings, depth } = next;
    if ("value" in node) siblings.push(node.value);
    if (!("tagName" in node) || without.has(node.tagName)) continue;
    const attributes = new Map(node.attrs.map(({ name, value }) => [name, value]));
    const element: HtmlElement = {
      tag: node.tagName,
      attributes,
      style: readStyle(attributes.get("style") ?? ""),
      children: [],
    };
    siblings.push(element);
    read(node, depth < MAX_DEPTH ? element.children : siblings, depth + 1);
  }
  return top;
}

const readStyle = (text: string): HtmlElement["style"] =>
  text.split(";").map((declaration) => {
    const [property = "", ...value] = declaration.split(":");
    return [property.trim().toLowerCase(), value.join(":").trim()];
  });
