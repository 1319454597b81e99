/*
 * Fills one HTML template for two panel pages and returns each as a string. The shared styles
 * precede the page's own, so a page rule wins over an equally specific shared one. The source's
 * name is escaped before it enters the markup, and passing it through a function keeps a `$&` in
 * the name literal.
 */
import { escapeHtml } from "#core/common/index.ts";
import tokens from "#model/tokens.css?raw";
import overlayStyle from "./pages/overlay.css?raw";
import overlayBody from "./pages/overlay.html?raw";
import overlayScript from "./pages/overlay.ts?script";
import panelStyle from "./pages/panel.css?raw";
import regionStyle from "./pages/region.css?raw";
import regionBody from "./pages/region.html?raw";
import regionScript from "./pages/region.ts?script";
import tourBody from "./pages/tourCard.html?raw";

/** The panels' pages, each in one self-contained document that can load nothing. */

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'";

interface Page {
  title: string;
  /**
   * Lands in a double-quoted attribute, so it may contain single quotes only.
   */
  policy: string;
  style: string;
  body: string;
  script: string;
}

/**
 * `</` in the script becomes `<\/`: the same text inside a JavaScript string, but the HTML parser
 * no longer sees an early end of the script element.
 */
const panelDocument = ({ title, policy, style, body, script }: Page): string => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<title>${title}</title>
<style>${tokens}${panelStyle}${style}</style>
</head>
<body>
${body}
${tourBody}
<script>${script.replaceAll("</", "<\\/")}</script>
</body>
</html>`;

export const overlayDocument = (): string =>
  panelDocument({
    title: "Velmora Status",
    policy: POLICY,
    style: overlayStyle,
    body: overlayBody,
    script: overlayScript,
  });

/** `still` is the data address of a picture to frame where the source cannot be seen through the window. */
export const regionDocument = (sourceName: string, still?: string): string =>
  panelDocument({
    title: "Velmora capture region",
    style: still ? `${regionStyle}html{background:url("${still}") 0 0 / 100% 100%}` : regionStyle,
    policy: still ? `${POLICY}; img-src data:` : POLICY,
    body: regionBody.replace("{source}", () => escapeHtml(sourceName)),
    script: regionScript,
  });
