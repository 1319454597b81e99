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
  style: string;
  body: string;
  script: string;
}

const panelDocument = ({ title, style, body, script }: Page): string => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>${title}</title>
<style>${panelStyle}${style}</style>
</head>
<body>
${body}
${tourBody}
<script>${script.replaceAll("</", "<\\/")}</script>
</body>
</html>`;

export const overlayDocument = (): string =>
  panelDocument({ title: "Velmora Status", style: overlayStyle, body: overlayBody, script: overlayScript });

const CHARACTER_REFERENCES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
};
const escaped = (text: string): string =>
  text.replace(/[&<>"]/g, (character) => CHARACTER_REFERENCES[character]!);

export const regionDocument = (sourceName: string): string =>
  panelDocument({
    title: "Velmora capture region",
    style: regionStyle,
    body: regionBody.replace("{source}", () => escaped(sourceName)),
    script: regionScript,
  });
