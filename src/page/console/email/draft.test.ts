import type { JSONContent } from "@tiptap/react";
import { expect, test } from "vitest";
import { validateDocument } from "./documentIssues.ts";
import { draftToDocument, emptyDraft, emptySectionDraft, moveSection, type SectionDraft } from "./draft.ts";

const node = (type: string, ...content: JSONContent[]): JSONContent => ({ type, content });
const text = (text: string, ...marks: string[]): JSONContent => ({
  type: "text",
  text,
  marks: marks.map((type) => ({ type })),
});
const link = (text: string, href: string): JSONContent => ({
  type: "text",
  text,
  marks: [{ type: "link", attrs: { href } }],
});
const line = (...content: JSONContent[]) => node("paragraph", ...content);
const item = (...content: JSONContent[]) => node("listItem", ...content);
const body = (...content: JSONContent[]) => ({ body: node("doc", ...content) });

const documentOf = (section: Partial<SectionDraft>) =>
  draftToDocument({
    ...emptyDraft(),
    subject: " News ",
    preheader: " ",
    sections: [{ ...emptySectionDraft(), ...section }],
  });

test.each([
  [
    "a paragraph's ends are trimmed",
    line(text("  Hello ")),
    { type: "paragraph", runs: [{ text: "Hello" }] },
  ],
  [
    "neighbours of one style join",
    line(text("a "), text("b", "bold"), text("c", "bold", "strike"), text("d", "italic")),
    { type: "paragraph", runs: [{ text: "a " }, { text: "bc", bold: true }, { text: "d", italic: true }] },
  ],
  [
    "breaks and control characters become blanks",
    line(text("one"), { type: "hardBreak" }, text("two\tthree")),
    { type: "paragraph", runs: [{ text: "one two three" }] },
  ],
  [
    "a blank link is none",
    line(text("a"), link("b", " "), link("c", " https://x.example ")),
    { type: "paragraph", runs: [{ text: "ab" }, { text: "c", link: "https://x.example" }] },
  ],
  [
    "a heading loses its marks",
    node("heading", text("Big ", "bold"), text("news")),
    { type: "heading", text: "Big news" },
  ],
  [
    "an empty bullet is left out",
    node("bulletList", item(line(text("a"))), item(line()), item(line(text("b")))),
    { type: "bullets", items: [[{ text: "a" }], [{ text: "b" }]] },
  ],
  [
    "the lines of a quote stay apart",
    node("blockquote", line(text("It just "), text("works.", "bold")), line(text("Daily."))),
    { type: "quote", runs: [{ text: "It just " }, { text: "works.", bold: true }, { text: " Daily." }] },
  ],
  [
    "a bullet holds those inside it",
    node(
      "bulletList",
      item(line(text("Plans")), line(text("new")), node("bulletList", item(line(text("Pro"))))),
    ),
    { type: "bullets", items: [[{ text: "Plans new Pro" }]] },
  ],
])("%s", (_, written, block) => {
  expect(documentOf(body(written, line(), { type: "horizontalRule" })).sections[0]!.blocks).toStrictEqual([
    block,
  ]);
});

test("the notice and the button follow the body, and blank fields are left out", () => {
  const section = {
    ...body(line(text("Hi"))),
    heading: " ",
    notice: " Heads up ",
    buttonLabel: "Go ",
    buttonUrl: " mailto:a@b.c",
  };
  const document = documentOf(section);
  expect(document).toStrictEqual({
    subject: "News",
    essential: false,
    sections: [
      {
        blocks: [
          { type: "paragraph", runs: [{ text: "Hi" }] },
          { type: "notice", runs: [{ text: "Heads up" }] },
          { type: "button", label: "Go", url: "mailto:a@b.c" },
        ],
      },
    ],
  });
  expect(validateDocument(document)).toEqual([]);
});

const WRONG_LINK = "Links must be an https address or a mailto address.";

test.each([
  [{}, "Section 1 blocks", "This section has nothing in it."],
  [{ buttonLabel: "Read more" }, "Section 1, block 1, button link", "A button needs an https link."],
  [{ notice: "!", buttonUrl: "https://x" }, "Section 1, block 2, button label", "A button needs a label."],
  [{ buttonLabel: "Go", buttonUrl: "http://x" }, "Section 1, block 1, button link", WRONG_LINK],
  [body(line(link("a", "ftp://x"))), "Section 1, block 1, link", WRONG_LINK],
  [
    body(node("bulletList", item(text("a")), item(link("b", "ftp://x")))),
    "Section 1, block 1, bullet 2, link",
    WRONG_LINK,
  ],
  [
    body(node("bulletList", ...Array(31).fill(item(text("a"))))),
    "Section 1, block 1 bullets",
    "At most 30 bullets fit here.",
  ],
  [{ notice: "a".repeat(5001) }, "Section 1, block 1 text", "At most 5,000 characters fit here."],
  [
    body(...Array(40).fill(line(link("a".repeat(1500), "https://x")))),
    "Sections",
    "A message can hold 50000 characters.",
  ],
])("problem %#", (section, path, message) => {
  expect(validateDocument(documentOf(section))).toMatchObject([{ path, message }]);
});

test("a section changes places with its neighbour, and stays at either end", () => {
  const [first, second] = [emptySectionDraft(), emptySectionDraft()];
  expect(moveSection([first, second], 1, -1)).toEqual([second, first]);
  expect(moveSection([first, second], 0, -1)).toEqual([first, second]);
  expect(moveSection([first, second], 1, 1)).toEqual([first, second]);
});
