const STYLE_SHEET = /<style[\s>].*?<\/style\s*>/gis;
const START_TAG = /<[a-z](?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;

/**
 * Word processors say bold and italic in style attributes, which the content policy refuses as soon as they are
 * parsed; some wrap all that is copied in a `<b>` whose style says "normal". This says the same in elements.
 */
export function withoutStyles(html: string): string {
  const renamed = html
    .replace(STYLE_SHEET, "")
    .replace(START_TAG, (tag) => tag.replace(/\sstyle\s*=/gi, " data-style="));
  const pasted = new DOMParser().parseFromString(renamed, "text/html");
  const { style } = pasted.createElement("span");

  for (const element of pasted.querySelectorAll<HTMLElement>("[data-style]")) {
    style.cssText = element.dataset.style ?? "";
    const wrapContent = (tag: string) => {
      const wrapper = pasted.createElement(tag);
      wrapper.append(...element.childNodes);
      element.append(wrapper);
    };
    const isBold = /^(bold|[6-9]00)/.test(style.fontWeight);
    if (isBold) wrapContent("strong");
    if (style.fontStyle === "italic") wrapContent("em");
    if (element.localName === "b" && style.fontWeight && !isBold) element.replaceWith(...element.childNodes);
  }
  return pasted.body.innerHTML;
}
