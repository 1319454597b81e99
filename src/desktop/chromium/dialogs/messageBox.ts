/*
 * Builds the HTML of a message box and shows it in a small window on top of the others.
 * `showMessageBox` opens the window, listens for an answer, loads the page from `messageBoxPage`
 * and fits the height to the text. The page sends back the index of the pressed button in
 * `options.buttons`; that index, or a fallback if the window closes first, becomes the response.
 */
import type { Bounds, MessageBoxAnswer, MessageBoxOptions, WindowOptions } from "../../shell.ts";
import type { ChromiumWindow } from "../chromiumWindow.ts";

export const MESSAGE_BOX_WIDTH = 460;
/** Replaced by the text's real height once the box has been laid out. */
export const MESSAGE_BOX_HEIGHT = 190;

const MARKS: Record<MessageBoxOptions["type"], [glyph: string, color: string]> = {
  info: ["i", "#8fa6ff"],
  question: ["?", "#8fa6ff"],
  warning: ["!", "#ffb340"],
  error: ["!", "#ff453a"],
};

const STYLE = `
  :root { color-scheme: dark; font: 14px/1.5 system-ui, "Inter", "DejaVu Sans", sans-serif; }
  * { box-sizing: border-box; }
  body { margin: 0; background: #17181c; color: #f3f3f5; display: grid; min-height: 100vh; align-content: space-between; }
  main { display: grid; grid-template-columns: 36px 1fr; gap: 16px; padding: 24px 24px 8px; }
  .mark { width: 36px; height: 36px; border-radius: 10px; display: grid; place-items: center; font-weight: 700;
    font-size: 18px; color: var(--mark); background: color-mix(in srgb, var(--mark) 16%, transparent); }
  h1 { margin: 6px 0 0; font-size: 15px; line-height: 1.45; font-weight: 600; overflow-wrap: anywhere; }
  p { margin: 8px 0 0; color: #a9abb4; white-space: pre-line; overflow-wrap: anywhere; }
  footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; padding: 16px 24px 20px; }
  button { font: inherit; font-weight: 550; color: #f3f3f5; background: #2a2c33; border: 1px solid #3a3c45;
    border-radius: 8px; padding: 7px 16px; min-width: 76px; }
  button:hover { background: #343640; }
  button.main { background: #ff453a; border-color: #ff453a; color: #fff; }
  button.main:hover { background: #ff5a50; }
  button:focus-visible { outline: 2px solid #ff8d85; outline-offset: 2px; }
`;

function escapeText(text: string): string {
  // Numeric references serve both element text and quoted attributes: `<` becomes `&#60;`.
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/**
 * The page of a message box. `answer` is the source of a function, which the page calls with the number of the pressed
 * button. Escape answers as `cancelId` says.
 */
export function messageBoxPage(options: MessageBoxOptions, answer: string): string {
  const [glyph, color] = MARKS[options.type];
  const main = options.defaultId ?? 0;
  // Each button gets its index before the footer reverses the order. With ["Delete", "Cancel"],
  // Cancel stands left and Delete at the right edge, yet Delete still answers 0.
  const buttons = options.buttons.map((label, id) => {
    const chosen = id === main ? ' class="main" autofocus' : "";
    return `<button type="button" value="${id}"${chosen}>${escapeText(label)}</button>`;
  });
  // Title, message, detail and labels are escaped, but `answer` goes into the script as it is, so
  // it has to be a valid function expression from the calling code, not text to display.
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escapeText(options.title)}</title>
<style>:root { --mark: ${color} } ${STYLE}</style>
<main role="alertdialog" aria-labelledby="message"><div class="mark" aria-hidden="true">${glyph}</div>
<div><h1 id="message">${escapeText(options.message)}</h1>${options.detail ? `<p>${escapeText(options.detail)}</p>` : ""}</div></main>
<footer>${buttons.reverse().join("")}</footer>
<script>
  const answer = ${answer};
  addEventListener("click", ({ target }) => { if (target.closest("button")) answer(Number(target.closest("button").value)); });
  addEventListener("keydown", ({ key }) => { if (key === "Escape") answer(${options.cancelId ?? main}); });
</script></html>`;
}

/** Shows the box in the middle of `around` and waits for a button. */
export async function showMessageBox(
  options: MessageBoxOptions,
  around: Bounds,
  open: (options: WindowOptions) => ChromiumWindow,
): Promise<MessageBoxAnswer> {
  // Centred across, but with only a third of the spare height above it: over an area of 1920 by
  // 1080 at 0,0 the box opens at x 730 and y 297.
  const box = open({
    title: options.title,
    width: MESSAGE_BOX_WIDTH,
    height: MESSAGE_BOX_HEIGHT,
    x: Math.round(around.x + (around.width - MESSAGE_BOX_WIDTH) / 2),
    y: Math.round(around.y + (around.height - MESSAGE_BOX_HEIGHT) / 3),
    show: true,
    alwaysOnTop: true,
    bridge: { velmoraBox: { answer: { send: "answer" } } },
  });
  // Both listeners are in place before the page loads, so an early answer or close is not lost.
  // The first one to resolve counts; a "closed" event after the answer changes nothing. Closing
  // the window gives the same number as Escape.
  const response = new Promise<number>((resolve) => {
    box.receive("answer", (id) => resolve(Number(id)));
    box.on("closed", () => resolve(options.cancelId ?? options.defaultId ?? 0));
  });
  await box.loadDocument(messageBoxPage(options, "velmoraBox.answer"));
  // If fitting fails, the box keeps its provisional height and can still be answered.
  await box.fitHeight().catch(() => {});
  const answer = { response: await response };
  box.destroy();
  return answer;
}
