import { expect, test } from "vitest";
import { type SafeNode, sanitizeEmailHtml } from "./sanitiser.ts";

/** What is kept, in short: p[color=red](text). */
function outline(nodes: SafeNode[]): string {
  const parts = nodes.map((node) => {
    if (typeof node === "string") return node;
    const facts = Object.entries({ ...node.attributes, ...node.style }).map(
      ([name, value]) => `[${name}=${value}]`,
    );
    return `${node.tag}${facts.join("")}(${outline(node.children)})`;
  });
  return parts.join("");
}

test.each([
  ["<p onclick=x style='COLOR: Red; position: fixed; margin'>Hi</p>", "p[color=Red](Hi)"],
  ["<div><script>steal('</div>')</script><img src=x><form>a<b>b</b></form>Text</div>", "div(Text)"],
  ["<article><b>Bold</b></article>", "b(Bold)"],
  ["<a href=' https://x.example ' ping=y target=_self>a</a>", "a[href=https://x.example](a)"],
  ["<a href='javascript:x'>a</a><a href='http://x'>b</a><a href='https:// x'>c</a><a>d</a>", "abcd"],
  ["<a href=https://x href='&#106;avascript:x'>a</a>", "a"],
  ["<td colspan=3 width=200 background=x>", "td[colspan=3]()"],
  [`<p style="font-family: ${"a".repeat(121)}; background: URL (x); color: \\72 ed">`, "p()"],
  [`<p style='background: -webkit-image-set("x.png" 1x)'>`, "p()"],
  [
    "a &AMP; b &#x41;&#66; &#0; &copy; &#x110000; &constructor;",
    "a & b AB &#0; &copy; &#x110000; &constructor;",
  ],
  ["<p>one<p>two</span></P >three", "p(onep(two)three)"],
  ["<div/>x<br>y", "div()xbr()y"],
  ["<title>a<b>c</b></TITLE>d<!-- <p> -->e<!doctype html><?xml?>", "de"],
  ["<p title='a>b'>x</p>", "p(x)"],
  ["1 <2> x < y", "1 <2> x < y"],
  ["a<style>never closed<p>b", "a"],
  ["a<!-- never closed", "a"],
])("%s", (html, kept) => expect(outline(sanitizeEmailHtml(html))).toBe(kept));

test.each([
  [30_000, "<div>"],
  [200_000, "</b>"],
  [200_000, "<p a='"],
  [200_000, "&#"],
  [200_000, "<a "],
])("%i times %s neither fails nor hangs", (times, piece) => {
  expect(outline(sanitizeEmailHtml(`${piece.repeat(times)}end`))).toContain("end");
});
