/**
 * Reads e-mail markup into a plain tree. The browser's own parser is of no use here: under the page's content
 * policy it reports every style attribute as a violation. No markup makes this fail.
 */

export type EmailNode = { kind: "text"; text: string } | EmailElement;

interface EmailElement {
  kind: "element";
  tag: string;
  attributes: Map<string, string>;
  children: EmailNode[];
}

/**
 * These never go on the stack of open elements, so the text after a `<br>` becomes its neighbour
 * and not its child.
 */
const VOID_TAGS = new Set("br hr img meta link base input source col area embed param track wbr".split(" "));
/**
 * A "<" inside these starts no element. Their content is skipped altogether, and the element stays
 * in the tree without children.
 */
const RAW_TEXT_TAGS = new Set(["script", "style", "title", "textarea"]);

/** What is nested deeper stands beside its parent, so that nothing that walks the tree runs out of stack. */
const MAX_DEPTH = 100;

const ENTITIES = new Map(
  Object.entries({
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    nbsp: "\u00a0",
    mdash: "\u2014",
    ndash: "\u2013",
    hellip: "\u2026",
    rsquo: "\u2019",
    lsquo: "\u2018",
    ldquo: "\u201c",
    rdquo: "\u201d",
  }),
);

/**
 * The groups are the name, then the value in double quotes, in single quotes or bare. A name alone
 * also matches and leaves all three value groups undefined.
 */
const ATTRIBUTE = /([a-z_:][\w.:-]*)\s*(?:=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'`=<>]+)))?/gi;

/**
 * Goes from one "<" to the next, adding the text between as it stands, while `open` holds the
 * chain of elements not yet closed, outermost first.
 */
export function parseEmailHtml(html: string): EmailNode[] {
  const top: EmailNode[] = [];
  const open: EmailElement[] = [];
  // Looks at the stack anew on each call, so a node lands in the innermost element open at that
  // moment, or at the top if none is.
  const add = (node: EmailNode) => (open.at(-1)?.children ?? top).push(node);
  const addText = (text: string) => text && add({ kind: "text", text: decodeEntities(text) });

  /** Reads the markup that begins at `start`, and tells where to go on. */
  function readMarkup(start: number): number {
    // The search begins after the four opening characters, so that `<!-->` does not close itself.
    // A comment that never ends swallows the rest.
    if (html.startsWith("<!--", start)) return indexAfter(html, "-->", start + 4);
    if (html[start + 1] === "!" || html[start + 1] === "?") return indexAfter(html, ">", start);
    const end = findTagEnd(html, start);
    const inside = end === undefined ? "" : html.slice(start + 1, end - 1).trim();
    if (end !== undefined && inside.startsWith("/")) {
      const name = inside.slice(1).trim().toLowerCase();
      // An end tag closes the innermost element of its name and whatever is still open within it:
      // with div and b open, `</div>` closes both. One that matches nothing is ignored.
      const depth = open.findLastIndex((element) => element.tag === name);
      if (depth >= 0) open.length = depth;
      return end;
    }
    const tag = /^[a-z][a-z\d:-]*/i.exec(inside)?.[0].toLowerCase();
    // What is no tag stays as text: `<3>` is kept as written, and a "<" that is never closed makes
    // the whole rest text.
    if (end === undefined || tag === undefined) {
      addText(html.slice(start, end));
      return end ?? html.length;
    }
    const element: EmailElement = {
      kind: "element",
      tag,
      attributes: readAttributes(inside.slice(tag.length)),
      children: [],
    };
    add(element);
    if (RAW_TEXT_TAGS.has(tag)) return endOfRawText(html, tag, end);
    // At the depth limit the element is still added but not opened, so what follows becomes its
    // neighbour.
    if (!VOID_TAGS.has(tag) && !inside.endsWith("/") && open.length < MAX_DEPTH) open.push(element);
    return end;
  }

  let position = 0;
  // `readMarkup` returns a position beyond `start` in every case, which is what lets this loop
  // end.
  for (let start = html.indexOf("<"); start >= 0; start = html.indexOf("<", position)) {
    addText(html.slice(position, start));
    position = readMarkup(start);
  }
  addText(html.slice(position));
  return top;
}

function indexAfter(html: string, wanted: string, from: number): number {
  const index = html.indexOf(wanted, from);
  return index < 0 ? html.length : index + wanted.length;
}

/** Just after the first ">" outside quotation marks. */
function findTagEnd(html: string, start: number): number | undefined {
  for (let index = start + 1; index < html.length; ) {
    const character = html[index++];
    if (character === ">") return index;
    // Jumps over a quoted value, so the ">" in `title="1 > 0"` does not end the tag. A quote that
    // is never closed leads to the end of the text, and so to undefined.
    if (character === '"' || character === "'") index = indexAfter(html, character, index);
  }
  return undefined;
}

function endOfRawText(html: string, tag: string, from: number): number {
  const endTag = new RegExp(`</${tag}`, "gi");
  // `exec` starts from `lastIndex` only because the expression has the `g` flag.
  endTag.lastIndex = from;
  const found = endTag.exec(html);
  return (found && findTagEnd(html, found.index)) ?? html.length;
}

/**
 * Values are decoded only after they are cut out, so a `&quot;` inside one cannot end it early.
 */
function readAttributes(text: string): Map<string, string> {
  return new Map(
    Array.from(text.matchAll(ATTRIBUTE), ([, name, doubleQuoted, singleQuoted, bare]) => [
      name!.toLowerCase(),
      decodeEntities(doubleQuoted ?? singleQuoted ?? bare ?? ""),
    ]),
  );
}

function decodeEntities(text: string): string {
  // A single pass: `&amp;lt;` becomes `&lt;` and is not decoded again.
  return text.replace(/&(?:#(x[\da-f]+|\d+)|([a-z]+));/gi, (written, number?: string, name?: string) => {
    if (name) return ENTITIES.get(name.toLowerCase()) ?? written;
    // The leading zero makes one conversion serve both notations: "x41" becomes "0x41", which is
    // 65, and "66" becomes "066", which is 66.
    const code = Number(`0${number}`);
    // `fromCodePoint` throws above 0x10ffff, so such references, and zero, stay as written.
    return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : written;
  });
}
