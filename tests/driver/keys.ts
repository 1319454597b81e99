/** How the keyboard names keys, for the ones that are no plain character. */
const NAMED_KEYS: Record<string, { code: string; keyCode: number; text?: string }> = {
  Enter: { code: "Enter", keyCode: 13, text: "\r" },
  Tab: { code: "Tab", keyCode: 9 },
  Escape: { code: "Escape", keyCode: 27 },
  Backspace: { code: "Backspace", keyCode: 8 },
  Delete: { code: "Delete", keyCode: 46 },
  Space: { code: "Space", keyCode: 32, text: " " },
  ArrowLeft: { code: "ArrowLeft", keyCode: 37 },
  ArrowUp: { code: "ArrowUp", keyCode: 38 },
  ArrowRight: { code: "ArrowRight", keyCode: 39 },
  ArrowDown: { code: "ArrowDown", keyCode: 40 },
  PageUp: { code: "PageUp", keyCode: 33 },
  PageDown: { code: "PageDown", keyCode: 34 },
  End: { code: "End", keyCode: 35 },
  Home: { code: "Home", keyCode: 36 },
};
/**
 * One bit for each modifier, so that a set of them fits one number: "Control+Shift+Z" gives 2 | 8
 * = 10.
 */
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

export interface KeyStroke {
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  modifiers: number;
  text?: string;
  /** Editing shortcuts that Chromium leaves to the desktop's own key bindings. */
  commands?: string[];
}

/** Reads "Control+Shift+Z", "Enter" or "a". */
export function keyStroke(description: string): KeyStroke {
  // A lone "+" would split into two empty strings, so it is taken as the key itself. Otherwise the
  // last part is the key and those before it are modifiers; an unknown one adds 0.
  const parts = description === "+" ? ["+"] : description.split("+");
  const name = parts.pop() ?? "";
  const modifiers = parts.reduce((sum, part) => sum | (MODIFIERS[part] ?? 0), 0);
  // Shift may still type text, but a stroke with Alt, Control or Meta carries none: 8 & ~8 is 0,
  // while 10 & ~8 leaves 2.
  const plain = (modifiers & ~(MODIFIERS.Shift ?? 0)) === 0;
  const named = NAMED_KEYS[name];
  if (named) {
    const { code, keyCode, text } = named;
    const key = name === "Space" ? " " : name;
    return { key, code, windowsVirtualKeyCode: keyCode, modifiers, text: plain ? text : undefined };
  }
  const upper = name.toUpperCase();
  // "a" and "A" both give KeyA and 65, and "7" gives Digit7 and 55. Any other character gets an
  // empty code and 0, and is carried by its key and text.
  const code = /^[A-Z]$/.test(upper) ? `Key${upper}` : /^[0-9]$/.test(name) ? `Digit${name}` : "";
  return {
    key: name,
    code,
    windowsVirtualKeyCode: code ? upper.charCodeAt(0) : 0,
    modifiers,
    text: plain ? name : undefined,
    commands: modifiers === MODIFIERS.Control && upper === "A" ? ["selectAll"] : undefined,
  };
}
