/*
 * Shows the server-rendered broadcast: subject, preheader, HTML and plain text, with a button that
 * asks for a fresh rendering. The component holds no preview state of its own; loading, error and
 * staleness arrive as props, and an existing preview stays visible while loading or after a
 * failure. The HTML goes through the sanitiser into a plain tree, which is then built into DOM
 * nodes by hand inside a div that React leaves empty.
 */
import { useLayoutEffect, useRef } from "react";
import type { BroadcastPreview, Unchecked } from "#contract/account/staffAnswers.ts";
import { Button, Card } from "../../ui/index.ts";
import { recorded } from "../widgets/facts.tsx";
import { Failure } from "../widgets/panelStates.tsx";
import { type SafeNode, sanitizeEmailHtml } from "./sanitiser.ts";

interface EmailPreviewProps {
  preview: Unchecked<BroadcastPreview> | undefined;
  loading: boolean;
  error: string | null;
  canRefresh: boolean;
  /** The message has changed since. */
  stale: boolean;
  onRefresh: () => void;
}

export function EmailPreview({ preview, loading, error, canRefresh, stale, onRefresh }: EmailPreviewProps) {
  // Shown only while `canRefresh` holds; otherwise the note asks for the listed problems to be
  // fixed first.
  const hint = stale
    ? "The message has changed since this was rendered. Render it again to see the change."
    : "Rendered by the server with the real template, addressed to you.";
  return (
    <Card title="Preview" aria-label="Preview">
      <div className="console-stack">
        <div className="console-row email-action">
          <Button busy={loading} disabled={!canRefresh} onClick={onRefresh}>
            {loading ? "Rendering" : "Render preview"}
          </Button>
          <p className="console-note">
            {canRefresh ? hint : "Fix what is listed above and the preview will render."}
          </p>
        </div>
        <Failure message={error} />
        {preview ? (
          <div className="console-columns email-preview vl-selectable">
            <div>
              <h3>Subject</h3>
              <strong>{recorded(preview.subject)}</strong>
              {preview.preheader && <p className="console-note">{preview.preheader}</p>}
              <h3>As it renders</h3>
              <RenderedEmail html={preview.html ?? ""} />
            </div>
            <div>
              <h3>Plain text part</h3>
              {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard */}
              <pre className="console-text" tabIndex={0}>
                {preview.text}
              </pre>
            </div>
          </div>
        ) : (
          <p className="console-empty">{loading ? "Rendering the message." : "Nothing rendered yet."}</p>
        )}
      </div>
    </Card>
  );
}

function RenderedEmail({ html }: { html: string }) {
  const box = useRef<HTMLDivElement>(null);
  // A layout effect fills the box before the browser paints, so a new `html` does not flash an
  // empty box.
  useLayoutEffect(() => {
    // `renderEmailNodes` only appends, so without this a second rendering would stand below the
    // first.
    box.current?.replaceChildren();
    if (box.current) renderEmailNodes(sanitizeEmailHtml(html), box.current);
  }, [html]);
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keyboard
  return <div ref={box} className="email-rendered" tabIndex={0} />;
}

/** Styles are set property by property: the content policy refuses them as an attribute. */
function renderEmailNodes(nodes: SafeNode[], parent: HTMLElement): void {
  // Recursion is bounded because `readHtml` stops nesting at its maximum depth.
  for (const node of nodes) {
    if (typeof node === "string") {
      // A string given to `append` becomes a text node, so markup characters in it are shown and
      // not parsed.
      parent.append(node);
      continue;
    }
    const element = parent.appendChild(document.createElement(node.tag));
    // Written order matters: with red and then blue for `color`, blue wins. `setProperty` takes
    // the priority as a separate argument and ignores a value that contains `!important`, so that
    // ending is cut off.
    for (const [property, value] of node.style)
      element.style.setProperty(property, value.replace(/!\s*important$/i, ""));
    for (const [name, value] of Object.entries(node.attributes)) {
      // `colspan` and `rowspan` are reduced to whole numbers: "3x" is written as "3", while "0"
      // and "wide" give a falsy result and are left out, as is an empty `align`.
      const written = name.endsWith("span") ? Number.parseInt(value, 10) : value;
      if (written) element.setAttribute(name, String(written));
    }
    // Links open in a new tab, so that a click does not take the reader away from the console.
    if (element instanceof HTMLAnchorElement)
      Object.assign(element, { target: "_blank", rel: "noopener noreferrer" });
    renderEmailNodes(node.children, element);
  }
}
