/*
 * Builds whole HTML pages from tagged templates. The tag passes each placed value through place,
 * which escapes plain values but takes an already built piece as it is, so pieces can nest without
 * being escaped twice. sendPage sets a title and one such piece into the shared frame and sends
 * the resulting text.
 */
import type { FastifyReply } from "fastify";
import { escapeHtml } from "#core/common/index.ts";

class Markup {
  constructor(readonly text: string) {}
}

/** Markup in which every placed value shows letter for letter, unless it is markup itself; lists are joined. */
export const html = (parts: TemplateStringsArray, ...values: unknown[]): Markup =>
  new Markup(String.raw(parts, ...values.map(place)));

/**
 * Undefined, null and false vanish, which lets a template write a condition followed by && and a
 * piece. Zero still shows as 0.
 */
function place(value: unknown): string {
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(place).join("");
  if (value === undefined || value === null || value === false) return "";
  return escapeHtml(String(value));
}

/**
 * Built with the tag so that the quotes in the alert selector reach the style element unescaped.
 */
const STYLE = html`
  :root { color-scheme: dark; font: 15px/1.5 Inter, system-ui, sans-serif; background: #0d0e11; color: #f2f3f5 }
  main { max-width: 420px; margin: 10vh auto; padding: 32px; border: 1px solid #272a31; border-radius: 16px; background: #15171c }
  h1 { margin: 4px 0 8px; font-size: 24px }
  p, label, small { color: #a3a8b3 }
  a { color: #8ab8ff }
  label { display: grid; gap: 4px; margin: 14px 0 }
  input, button { padding: 10px 14px; border: 1px solid #343842; border-radius: 8px; background: #0d0e11; color: #f2f3f5; font: inherit }
  button { margin: 8px 8px 0 0; font-weight: 600; cursor: pointer }
  button:first-of-type { border-color: transparent; background: #d92d24 }
  img, video { max-width: 100%; border-radius: 12px }
  [role="alert"] { color: #ff8a80 }
`;

export const sendPage = (reply: FastifyReply, title: string, content: Markup): FastifyReply =>
  reply.type("text/html; charset=utf-8").send(
    html`<!doctype html><html lang="en"><meta name="viewport" content="width=device-width">
      <title>${title} · Velmora</title><style>${STYLE}</style>
      <main><small>VELMORA</small><h1>${title}</h1>${content}</main></html>`.text,
  );

/**
 * Without a sentence the result is empty markup, so a page can place it unconditionally.
 */
export const complaint = (sentence?: string): Markup =>
  html`${sentence && html`<p role="alert">${sentence}</p>`}`;
