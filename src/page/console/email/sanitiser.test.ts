/*
 * Checks the sanitiser through its public function, with the HTML parser included. `outline`
 * flattens the resulting tree into one short string, so that a case is just markup and what
 * remains of it. The last group feeds in very long input, to show that neither stack nor time runs
 * out.
 */
import { expect, test } from "vitest";
import { type SafeNode, sanitizeEmailHtml } from "./sanitiser.ts";

/** What is kept, in short: p[color=red](text). */
function outline(nodes: SafeNode[]): string {
  const parts = nodes.map((node) => {
    if (typeof node === "string") return node;
    // Attributes come before styles, whatever their order in the markup.
    const facts = [...Object.entries(node.attributes), ...node.style].map(
      ([name, value]) => `[${name}=${value}]`,
    );
    return `${node.tag}${facts.join("")}(${outline(node.children)})`;
  });
  return parts.join("");
}

// The parser repairs markup first, which is why a lone `td` gains `tbody` and `tr`. The font name
// of 121 characters is one over the limit for a style value.
test.each([
  ["<p onclick=x style='COLOR: Red; position: fixed; margin'>Hi</p>", "p[color=Red](Hi)"],
  ["<div><script>steal('</div>')</script><img src=x><form>a<b>b</b></form>Text</div>", "div(Text)"],
  ["<article><b>Bold</b></article>", "b(Bold)"],
  ["<a href=' https://x.example ' ping=y target=_self>a</a>", "a[href=https://x.example](a)"],
  ["<a href='javascript:x'>a</a><a href='http://x'>b</a><a href='https:// x'>c</a><a>d</a>", "abcd"],
  ["<a href='&#106;avascript:x' href=https://x>a</a>", "a"],
  ["<table background=x><td colspan=3 width=200>", "table(tbody(tr(td[colspan=3]())))"],
  [`<p style="font-family: ${"a".repeat(121)}; background: URL (x); color: \\72 ed">`, "p()"],
  [`<p style='background: -webkit-image-set("x.png" 1x)'>`, "p()"],
  [
    "<p style='color: red; background: #fff; color: blue; background: url(x)'>",
    "p[color=red][background=#fff][color=blue]()",
  ],
  ["a &AMP; b &#x41;&#66; &copy; &constructor;", "a & b AB © &constructor;"],
  ["<p>one<p>two</span></P >three", "p(one)p(two)three"],
  ["<title>a<b>c</b></TITLE>d<!-- <p> -->e<!doctype html><?xml?>", "de"],
  ["a<style>never closed<p>b", "a"],
  ["a<!-- never closed", "a"],
])("%s", (html, kept) => expect(outline(sanitizeEmailHtml(html))).toBe(kept));

test.each([
  [30_000, "<div>"],
  [200_000, "</b>"],
  [200_000, "&#"],
  [100_000, "</b><a>"],
])("%i times %s neither fails nor hangs", (times, piece) => {
  // `outline` is recursive as well, so 30,000 nested elements would exhaust its stack if the tree
  // were not kept shallow.
  expect(outline(sanitizeEmailHtml(`${piece.repeat(times)}end`))).toContain("end");
});
