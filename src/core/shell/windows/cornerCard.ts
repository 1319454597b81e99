import type { DesktopNotice } from "#contract/desktopApi.ts";
import { escapeHtml } from "#core/common/index.ts";
import tokens from "#model/tokens.css?raw";

/** The page of the corner window: one notice as a card, without any script. */

export const OPEN_LINK = "velmora-render-notice://open";
const CLOSE_LINK = "velmora-render-notice://close";

/** The card fills its window but for this margin. */
export const CARD_MARGIN = 12;
export const CARD_RADIUS = 14;

const MAX_TITLE = 120;
const MAX_MESSAGE = 420;

const LOOKS: Record<DesktopNotice["level"], { accent: string; glyph: string }> = {
  success: { accent: "#63dcb0", glyph: "✓" },
  error: { accent: "#fb8888", glyph: "!" },
  warning: { accent: "#e8be70", glyph: "↑" },
  info: { accent: "#a5b8fd", glyph: "↑" },
};

export function renderNoticeHtml(notice: Omit<DesktopNotice, "clipId"> & { open?: () => void }): string {
  const { accent, glyph } = LOOKS[notice.level] ?? LOOKS.info;
  const openLink = notice.open ? `<a class="open" href="${OPEN_LINK}">Open clip ↗</a>` : "";
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
<title>Velmora notice</title>
<style>
  ${tokens}
  html, body { height: 100%; margin: 0; background: transparent; overflow: hidden; }
  body { display: grid; padding: ${CARD_MARGIN}px; box-sizing: border-box;
    font: 14.5px/1.4 var(--vl-font); color: var(--vl-text); cursor: default; }
  .card { position: relative; display: grid; grid-template-columns: 52px 1fr; gap: 0 16px; align-content: center;
    min-height: 0; padding: 0 18px; border: 1px solid var(--vl-border-strong);
    border-radius: ${CARD_RADIUS}px; background: color-mix(in srgb, var(--vl-surface) 97%, transparent); }
  .tile { width: 52px; height: 52px; border-radius: var(--vl-radius-lg); display: grid; place-items: center;
    font-size: 22px; font-weight: 600; color: ${accent}; background: ${accent}1f; }
  h1 { margin: 0 22px 3px 0; font-size: 17px; font-weight: 600; line-height: 1.35;
    overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  .text { min-width: 0; align-self: center; }
  p { margin: 0; color: var(--vl-text-muted); overflow: hidden; overflow-wrap: anywhere;
    display: -webkit-box; -webkit-line-clamp: 4; -webkit-box-orient: vertical; }
  a { color: inherit; text-decoration: none; }
  .open { display: inline-block; margin-top: 9px; font-weight: 600; color: ${accent}; }
  .close { position: absolute; top: 8px; right: 8px; width: 24px; height: 24px; border-radius: var(--vl-radius);
    display: grid; place-items: center; font-size: 17px; color: var(--vl-text-faint); }
  .close:hover { background: var(--vl-pressed); color: var(--vl-text); }
</style>
</head>
<body>
<section class="card" role="status">
  <div class="tile" aria-hidden="true">${glyph}</div>
  <div class="text">
    <h1>${escapeHtml(notice.title.slice(0, MAX_TITLE))}</h1>
    <p>${escapeHtml(notice.message.slice(0, MAX_MESSAGE))}</p>
    ${openLink}
  </div>
  <a class="close" href="${CLOSE_LINK}" aria-label="Dismiss">×</a>
</section>
</body>
</html>`;
}
